#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "runtime/os/permissions.h"
#include "services/partner_apps/pause_after_failures.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::http {
class Multi;
struct Response;
}  // namespace yul::http
namespace yul::json::parser {
class Array;
}
namespace kmx::data {
class Profile;
struct ListRequest;
struct PartnerApp;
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
  using Response = yul::http::Response;
  struct Asker {
    std::string destination;
    Cookie cookie;
  };

  bool prv_requestDetails(const std::string& appId);
  void prv_onDetails(const std::string& appId, const Response& response);
  std::optional<data::PartnerApp> prv_store(const std::string& appId, const std::string& details);
  void prv_requestIcon(const data::PartnerApp& app);
  void prv_onIcon(const std::string& appId, const Response& response);

  bool prv_hasCapacity() const;
  bool prv_get(const std::string& url, std::function<void(const Response&)> handler);
  bool prv_succeeded(const Response& response, const char* what, const std::string& appId);
  void prv_answer(const Asker& asker, const char* name, const char* key, const auto& value);

  const Neighbours core_;
  const Options options_;
  PauseAfterFailures pause_;
  std::multimap<std::string, Asker> additions_;  // by the application whose details they wait for
  std::set<std::string> iconDownloads_;
};

}  // namespace kmx::core
