#pragma once

#include <chrono>
#include <filesystem>
#include <string>

#include "groups/forward.h"
#include "runtime/os/permissions.h"

namespace kgx::corvina {

// HTTP with the file store, which holds the groups' pictures in full size.
class Connection {
 public:
  struct Neighbours {
    yul::http::Multi& http;
    const core::Profile& profile;
    const yul::crypto::KpCrypto& crypto;
    core::PersistedPictureTransferManager& transfers;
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

  const Options options;

 private:
  [[maybe_unused]] const Neighbours core_;
};

}  // namespace kgx::corvina
