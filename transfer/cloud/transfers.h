#pragma once

#include "runtime/http/logged_url.h"
#include "runtime/io/clock.h"
#include "runtime/io/timer_task.h"
#include "runtime/os/unlinker.h"
#include "transfer/cloud/cloud_transfer_manager.h"

// What is under way to and from the store; only for the sources of this folder.
namespace kmx::core {

struct CloudTransferManager::Transfer {
  explicit Transfer(std::uint64_t size) : size(size) {}
  ~Transfer();

  void startTimer(const CloudTransferManager& manager, std::function<void()> onTimeout);
  bool shouldReport(std::uint64_t count);  // in steps of two percent

  // The network has stopped it. What begins anew waits ever longer, from the second time on that it
  // has cost data.
  void stop(bool beginsAnew);
  bool isDue() const { return !inProgress && yul::io::Clock::now() >= dueTime_; }

  const std::uint64_t size;  // 0 when it isn't known
  bool inProgress = false;   // a request is running
  bool hasMoved = false;     // in that request

 private:
  yul::io::Clock::time_point dueTime_;
  int breaks_ = 0;
  std::shared_ptr<yul::io::TimerTask> cleanupTimer_;
  std::uint64_t lastReported_ = 0;
};

struct CloudTransferManager::Upload : Transfer {
  Upload(std::unique_ptr<yul::os::File> source, std::uint64_t size)
      : Transfer(size), source(std::move(source)) {}

  friend std::ostream& operator<<(std::ostream& out, const Upload& upload) {
    return out << "kmx::core::CloudTransferManager::Upload[size=" << upload.size
               << " inProgress=" << upload.inProgress << ']';
  }

  const std::unique_ptr<yul::os::File> source;  // stays open: its path may be gone at a retry
  std::vector<Recipient> recipients;
};

struct CloudTransferManager::Download : Transfer {
  Download(Wanted wanted, const std::string& path)
      : Transfer(wanted.size), wanted(std::move(wanted)), file(path) {}

  friend std::ostream& operator<<(std::ostream& out, const Download& download) {
    return out << "kmx::core::CloudTransferManager::Download[url="
               << yul::http::loggedUrl(download.wanted.url) << " path=" << download.file.path()
               << ']';
  }

  const Wanted wanted;
  yul::os::Unlinker file;
  std::uint64_t start = 0;  // where the part begins that the request asks for
  bool goesOn = false;      // what has come is the beginning of the file
  bool mayAskForParts = true;
};

}  // namespace kmx::core
