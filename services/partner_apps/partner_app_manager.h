#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "runtime/os/permissions.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::http {
class Multi;
}
namespace yul::json::parser {
class Array;
}
namespace kmx::data {
class Profile;
struct ListRequest;
}  // namespace kmx::data
namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::core {

// Applications that may use this client once the user has admitted them. All of it answers the user
// interface.
class PartnerAppManager {
 public:
  struct Neighbours {
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    const data::Profile& profile;
    yul::http::Multi& http;
    kmxds::MessageSender& ui;
  };
  struct Options {
    std::string urlPrefix;
    yul::os::Permissions filePermissions;
    std::uint32_t maxResponseSize;  // bytes
    std::chrono::milliseconds responseTimeout;
    bool verifyCertificate;
  };
  using Cookie = std::optional<std::string>;

  PartnerAppManager(Neighbours neighbours, Options options);
  PartnerAppManager(const PartnerAppManager&) = delete;
  PartnerAppManager& operator=(const PartnerAppManager&) = delete;

  void partnerAppAdd(const std::string& appId, const std::string& source, const Cookie& cookie);
  void generatePartnerToken(const std::string& appId, const std::string& source,
                            const Cookie& cookie);
  void checkPartnerToken(const std::string& appId, const std::string& token,
                         const std::string& source, const Cookie& cookie);
  void listElements(const data::ListRequest& request, const yul::json::parser::Array& elements);

 private:
  const Neighbours core_;
  const Options options_;
};

}  // namespace kmx::core
