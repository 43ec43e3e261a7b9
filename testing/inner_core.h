#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "programs/cpp_host/host.h"
#include "programs/server/server.h"
#include "testing/ready_home.h"
#include "testing/temp_dir.h"

namespace testing_support {

// A whole core on a thread of this process, Ann's, for fuzz targets. All that its screen is shown
// must be JSON.
class InnerCore {
 public:
  explicit InnerCore(const server::Settings::File& settings = {},
                     const std::vector<ReadyHome::Contact>& contacts = {});
  ~InnerCore();

  void start();
  void say(const std::string& json);  // to the core's own engine
  // Does something, and waits until the screen is shown a message with that text; ends the program
  // when it never comes.
  void await(const std::string& text, const std::function<void()>& cause);

 private:
  const TempDir folder_;

 public:
  const server::Account user{"2a000001", 1001, "eco-a", "Ann"};
  server::Server server{folder_.path()};

 private:
  void prv_show(const std::string& json) noexcept;

  std::optional<programs::Host> host_;
  std::thread thread_;
  std::mutex mutex_;
  std::condition_variable shown_;
  std::string awaited_;
  bool hasCome_ = false;
};

}  // namespace testing_support
