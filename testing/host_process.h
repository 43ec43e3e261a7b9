#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "runtime/io/descriptor.h"
#include "testing/child.h"

namespace testing_support {

// The core in a process of its own, behind a host program that talks line by line. The environment
// variable KMX_HOST names the command of another one than this build's own.
class HostProcess {
 public:
  using Environment = std::map<std::string, std::string>;
  using Deadline = std::chrono::steady_clock::time_point;

  explicit HostProcess(const std::filesystem::path& home, const Environment& environment = {},
                       const std::vector<std::string>& arguments = {});
  ~HostProcess();

  void say(const std::string& line);
  // Nothing when the time is up, or the process has ended and said no more.
  std::optional<std::string> nextLine(Deadline deadline);
  // Reads on until a line has this text, and returns that line; empty when none comes.
  std::string hear(const std::string& text);
  int wait();  // closes its input; returns its exit status
  void kill();
  pid_t pid() const { return child_->pid(); }
  // What it logged so far, before and after the log moved to files.
  std::string log() const { return log(home_); }
  static std::string log(const std::filesystem::path& home);

 private:
  void prv_listen();

  const std::filesystem::path home_;
  yul::io::SocketDescriptor socket_;  // its standard input and output
  std::optional<Child> child_;
  std::mutex mutex_;
  std::condition_variable heard_;
  std::deque<std::string> lines_;
  bool ended_ = false;
  std::thread listener_;  // a core that isn't listened to stands still
};

}  // namespace testing_support
