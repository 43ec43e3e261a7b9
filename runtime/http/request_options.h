#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace yul::os {
class BasicDescriptor;
}

namespace yul::http {

struct Method {
  enum type : uint32_t { GET, POST, PUT, DELETE };
};
std::ostream& operator<<(std::ostream& out, Method::type method);
std::istream& operator>>(std::istream& in, Method::type& method);  // fails for other words

struct Authentication {
  enum type : uint32_t { None, Basic, Digest };
};

// In bytes; 0 for what isn't known.
struct ProgressInfo {
  uint64_t downloadTotal = 0;
  uint64_t downloadNow = 0;
  uint64_t uploadTotal = 0;
  uint64_t uploadNow = 0;

  bool operator==(const ProgressInfo&) const = default;
};

// All that a request can ask for. Sending it takes the members marked "taken" out, also from const
// options: fill them again before you use the options for another request.
struct RequestOptions {
  int64_t timeout = 300000;                  // milliseconds for the whole transfer
  int32_t silenceTimeout = 120;              // seconds without a byte, which end a GET
  mutable std::vector<std::string> headers;  // lines such as "Name: value"; taken
  // Such lines that stay behind when a redirect leads to another server; taken.
  mutable std::vector<std::string> credentials;
  mutable std::string entity;  // the body; taken
  Method::type method = Method::GET;
  int32_t maxRedirects = 10;  // 0: the redirect itself is the answer
  Authentication::type authentication = Authentication::None;
  std::string user;
  std::string password;
  // Trusted certificates, as a directory or a file, and the TLS ciphers; empty for the client's.
  std::string caPath;
  std::string caInfo;
  std::string cipherList;
  std::shared_ptr<void> share;  // the handle of a Share
  // An open file whose rest is the body, and one that gets the answer's body: a part (206) at its
  // position, all of it (200) from its beginning on, and nothing of any other. Taken, and closed
  // when the transfer ends.
  mutable std::shared_ptr<os::BasicDescriptor> entityFile;
  mutable std::shared_ptr<os::BasicDescriptor> responseFile;
  uint32_t maxResponseSize = 0;  // in bytes, with limitResponseSize
  bool limitResponseSize = false;
  bool collectHeaders = false;    // keep those of the answer
  bool unrestrictedAuth = false;  // redirects may carry the credentials to other hosts
  bool verifyTls = true;          // the server's certificate and name
  bool transferEncoding = false;  // ask for compression on the way
  bool acceptEncoding = false;    // ask for compressed content
  bool postOn301 = false;         // stay with POST after such a redirect
  bool postOn302 = false;
  bool showUrl = true;             // in the log, whenever the request is named
  bool logHeaders = true;          // their names; all at level 7
  bool logRequestEntity = false;   // its size
  bool logResponseEntity = false;  // its size
  bool recordEffectiveUrl = false;
  // Called whenever an amount changed; false ends the transfer. Not called once the request is
  // gone.
  std::function<bool(const ProgressInfo&)> progress;

  // An empty value keeps libcurl from sending the header of that name.
  void addHeader(const std::string& name, const std::string& value);
  void addCredential(const std::string& name, const std::string& value);
  void addHeaders(const std::map<std::string, std::string>& headers);
};

}  // namespace yul::http
