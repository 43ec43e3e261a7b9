#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "runtime/os/permissions.h"

namespace yul::http {
struct RequestOptions;
struct Response;
}  // namespace yul::http

namespace kgx::corvina {

// HTTP with the file store, which holds the groups' pictures in full size. Each operation ends in
// one completion, never within the call; none comes while the user is blocked.
class Connection {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    yul::http::Multi& http;
    const core::Profile& profile;
    const yul::crypto::KpCrypto& crypto;
  };
  struct Options {
    std::filesystem::path temporaryFile;  // of a download
    yul::os::Permissions fileMode;
    bool verifyPeer;
    std::chrono::seconds timeout;
    std::string caPath;
    std::string userAgent;
    std::string cipherList;
  };

  Connection(Neighbours neighbours, Options options);
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  // The status is the store's, 0 without an answer, 403 for a failed login, or 400 for what can't
  // succeed and 500 for what may next time on this side. The result is empty unless it is 200.
  struct Caller {
    std::uint32_t requestId;    // for the log
    std::weak_ptr<void> owner;  // once it is gone, an answer only completes, without result
    std::function<void(std::uint32_t status, const std::string& result)> complete;
  };
  struct Access {
    std::string url;
    std::string authHeader;  // the whole line
  };
  // What the key of one picture is made of.
  struct Secret {
    Pin sender;
    std::uint64_t timestamp;
    std::string groupName;                // the unique one
    std::optional<std::string> groupKey;  // of a protected group
  };

  // The result is the file's id: the store's, and for an encrypted one ":" and its length.
  void requestUpload(const Caller& caller, const Access& access, const Secret& secret,
                     const std::filesystem::path& file, const std::string& md5);
  // The file is replaced in one step, or not at all.
  void requestDownload(const Caller& caller, const Access& access, const Secret& secret,
                       const std::filesystem::path& file, const std::string& fileId);
  void registerId(const Caller& caller, const Access& access);
  void getAuthToken(const Caller& caller, const Access& access);  // for one use
  // Asks that service where to look up the device's mobile country code, which is the result.
  void getMccUrl(const Caller& caller, const std::string& serviceUrl);

  std::string computeMd5Hash(const std::filesystem::path& file) const;  // bytes; empty: unable to

  const Options options;

 private:
  using Handler = std::function<void(yul::http::Response&)>;

  bool prv_mayBegin(const Caller& caller, const char* operation) const;
  yul::http::RequestOptions prv_options() const;
  yul::http::RequestOptions prv_storeOptions(const Access& access, const char* contentType) const;
  void prv_send(const Caller& caller, const char* answer, const std::string& url,
                const yul::http::RequestOptions& request, Handler onSuccess);
  void prv_refuse(const Caller& caller);
  void prv_lookupMcc(const Caller& caller, const std::string& url);
  std::string prv_crypt(const Secret& secret, const std::string& bytes) const;
  std::uint32_t prv_save(const std::filesystem::path& file, const std::string& bytes) const;

  const Neighbours core_;
};

}  // namespace kgx::corvina
