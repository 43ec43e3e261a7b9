#pragma once

#include <openssl/ssl.h>

#include <filesystem>
#include <memory>

namespace server {

struct FreeTls {
  void operator()(SSL_CTX* context) const { SSL_CTX_free(context); }
  void operator()(SSL* connection) const { SSL_free(connection); }
};

// The server side of TLS with a new key and a certificate for 127.0.0.1, which it signs itself and
// writes to the file.
std::unique_ptr<SSL_CTX, FreeTls> makeTlsServer(const std::filesystem::path& certificateFile);

}  // namespace server
