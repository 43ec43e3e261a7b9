#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/http/headers.h"

namespace server {

// A web server on this machine's loopback. It answers each request with what a function returns:
//
//   HttpServer server([](const auto& request) {
//     return HttpServer::Reply{.body = "you asked for " + request.target};
//   });
//   client.get(server.url("/hello"));
class HttpServer {
 public:
  struct Request {
    std::string method;
    std::string target;  // with the query
    yul::http::Headers headers;
    std::string body;
  };

  enum class Then { Continue, Close, Hang };  // the next request, or nothing more

  struct Reply {
    int status = 200;
    std::vector<std::string> headers = {};  // lines such as "Name: value"
    std::string body = {};
    std::optional<std::string> raw = {};  // sent as it stands, in place of all the above
    Then then = Then::Continue;
    std::function<void()> wait = {};  // before it is sent; other requests are served meanwhile
  };

  // Called on threads of the server, one at a time.
  using Handler = std::function<Reply(const Request&)>;

  // With a file, it speaks TLS, and writes there the certificate that makes a client trust it.
  explicit HttpServer(Handler handler, const std::string& certificateFile = {});
  ~HttpServer();

  std::string url(const std::string& target) const;
  int connections() const;  // all that were ever accepted

 private:
  class Implementation;
  const std::unique_ptr<Implementation> implementation_;
};

// The reply that asks for a login with HTTP Digest, or nothing when the request has the right one.
std::optional<HttpServer::Reply> demandDigest(const HttpServer::Request& request,
                                              const std::string& user, const std::string& password);

}  // namespace server
