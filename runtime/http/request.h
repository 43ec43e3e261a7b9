#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <string>

#include "runtime/http/request_options.h"
#include "runtime/http/response.h"

namespace yul::http {

class Multi;
namespace detail {
class Easy;
}

// A request under way, from its construction on. Destroying it cancels it; that is allowed at any
// time, also in its own callbacks.
class Request {
 public:
  virtual ~Request();
  Request(const Request&) = delete;
  Request& operator=(const Request&) = delete;

  Response& response() const { return *response_; }

 protected:
  // Throws init_error when the request can't be sent.
  Request(Multi& multi, const std::string& url, const RequestOptions& options);

 private:
  friend class detail::Easy;
  friend std::ostream& operator<<(std::ostream& out, const Request& request);

  virtual void completed() = 0;  // once, whether or not it succeeded: see the response
  virtual void aborted() {}      // instead, when the client ends first

  const std::shared_ptr<Request> self_;  // doesn't own; its end tells the transfer
  const Method::type method_;
  const std::string url_;  // as the log shows it
  const bool showUrl_;
  const std::shared_ptr<Response> response_;
};

// Calls a function when it is completed.
class FunctionRequest : public Request {
 public:
  using Completion = std::function<void(Response&)>;

  FunctionRequest(Multi& multi, Completion completion, const std::string& url,
                  const RequestOptions& options);

 protected:
  void completed() override;

 private:
  Completion completion_;
};

}  // namespace yul::http
