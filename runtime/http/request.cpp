/*
 * Ties a request to its transfer: construction hands it to the client, and destruction ends self_,
 * by which the transfer can tell that nobody waits.
 */
#include "runtime/http/request.h"

#include <ostream>
#include <utility>

#include "runtime/http/errors.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/log/log.h"

namespace yul::http {

// self_ is declared before response_, so it exists when add() takes a weak pointer to it.
Request::Request(Multi& multi, const std::string& url, const RequestOptions& options)
    : self_(this, [](Request*) {}),
      method_(options.method),
      url_(loggedUrl(url)),
      showUrl_(options.showUrl),
      response_(multi.add(self_, url, options)) {
  YUL_LOG(5) << *this << ": Constructed";
  if (!showUrl_) YUL_LOG(6) << *this << ": for " << url_;
}

Request::~Request() { YUL_LOG(6) << *this << ": Destroying"; }

std::ostream& operator<<(std::ostream& out, const Request& request) {
  out << "yul::http::Request[" << &request << ' ' << request.method_;
  if (request.showUrl_) out << ' ' << request.url_;
  return out << ']';
}

// The check sits in the base's argument, so an empty function throws before anything is sent;
// completion is moved from later.
FunctionRequest::FunctionRequest(Multi& multi, Completion completion, const std::string& url,
                                 const RequestOptions& options)
    : Request(multi, url,
              completion ? options : throw init_error("completion function can't be empty")),
      completion_(std::move(completion)) {}

// The function may destroy this request, and with it what it captured.
void FunctionRequest::completed() { std::exchange(completion_, {})(response()); }

}  // namespace yul::http
