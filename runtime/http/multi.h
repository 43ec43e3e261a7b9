#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>

#include "runtime/http/request.h"
#include "runtime/io/event.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace yul::http {

class Curl;
namespace detail {
class Easy;
}

// The HTTP client: sends any number of requests at once, over connections that it keeps, and calls
// back on the loop's thread. What a callback throws is logged and dropped.
class Multi {
 public:
  struct Settings {
    uint32_t maxConnects = 10;  // the connections that are kept
    // For requests whose options leave them empty.
    std::string caPath = {};
    std::string caInfo = {};
    std::string cipherList = {};
  };

  Multi(Curl& curl, io::AsyncLoop& loop, const Settings& settings);  // throws init_error
  ~Multi();                                                          // aborts what is under way
  Multi(const Multi&) = delete;
  Multi& operator=(const Multi&) = delete;

  // Sends a request that needs no owner. The completion is called once, also when the transfer
  // fails; never when the client ends first, nor when this returns false, with the reason logged.
  bool sendRequest(FunctionRequest::Completion completion, const std::string& url,
                   const RequestOptions& options = {});

  bool isIdle() const { return transfers_.empty(); }
  const Curl& curl() const { return curl_; }  // for a Share

 private:
  friend class Request;
  std::shared_ptr<Response> add(std::weak_ptr<Request> request, const std::string& url,
                                const RequestOptions& options);
  struct Callbacks;
  struct Cleanup {
    void operator()(void* handle) const;
  };
  void prv_monitor(void* transfer, int socket, int what);
  void prv_setTimer(long milliseconds);
  void prv_act(int socket, io::Event::type events);
  void prv_complete(detail::Easy& transfer, int result);
  void prv_remove(detail::Easy& transfer);

  Curl& curl_;
  io::AsyncLoop& loop_;
  const Settings settings_;
  bool destroying_ = false;
  std::unique_ptr<void, Cleanup> handle_;
  std::shared_ptr<io::TimerTask> timer_;
  std::list<std::unique_ptr<detail::Easy>> transfers_;  // the newest first
};

}  // namespace yul::http
