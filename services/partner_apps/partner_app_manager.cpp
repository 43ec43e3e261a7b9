#include "services/partner_apps/partner_app_manager.h"

#include <array>
#include <span>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/platform_code.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/os/text.h"
#include "runtime/text/uri.h"
#include "services/web.h"
#include "store/apps/partner_app.h"
#include "store/files.h"
#include "store/master_db.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

namespace parser = yul::json::parser;
using data::PartnerApp;
using data::succeeds;
using kmxds::ListMessage;
using kmxds::list::partnerApp;

constexpr char logName[] = "kmx::core::PartnerAppManager";
constexpr char addResponse[] = "partnerAppAddResponse";
constexpr std::size_t maxOutstanding = 10;

}  // namespace

PartnerAppManager::PartnerAppManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options_(std::move(options)),
      pause_("partnerApp", 10, std::chrono::seconds(300)) {
  const auto& config = core_.db.config();
  data::files::createDirectory(config.partnerAppDirectory, config.partnerAppDirectoryMode);
  data::files::removeUnreferenced(core_.db, "PartnerApps", "PartnerAppId",
                                  config.partnerAppDirectory);
}

void PartnerAppManager::prv_answer(const Asker& asker, const char* name, const char* key,
                                   const auto& value) {
  std::string message;
  yul::json::Object(message).addObject(name).add(key, value).addOptional("cookie", asker.cookie);
  core_.ui.sendMessage(message, name, asker.destination);
}

// ---- Adding an application

void PartnerAppManager::partnerAppAdd(const std::string& appId, const std::string& source,
                                      const Cookie& cookie) {
  if (additions_.contains(appId)) {
    YUL_LOG(5) << logName << ": Won't start concurrent request for appId=" << appId;
  } else if (!prv_requestDetails(appId)) {
    YUL_LOG(2) << logName << ": Failed to send HTTP request for appId=" << appId;
    return prv_answer({source, cookie}, addResponse, "result", "GeneralError");
  }
  additions_.emplace(appId, Asker{source, cookie});
}

bool PartnerAppManager::prv_requestDetails(const std::string& appId) {
  if (!prv_hasCapacity()) {
    YUL_LOG(4) << logName << ": Skipping request to fetch details for appId=" << appId
               << ". There are too many HTTP requests outstanding or recent failures";
    return false;
  }
  using yul::string::uri::encode;
  const std::string& country = core_.profile.countryCode();
  const std::string url = web::withSlash(options_.urlPrefix) + "virtualgoods/" +
                          web::pathSegment(appId) + "?lang=" + encode(core_.profile->locale) +
                          "&platform=" + platformServiceName(currentPlatform) +
                          (country.empty() ? "" : "&country=" + encode(country));
  if (prv_get(url, std::bind_front(&PartnerAppManager::prv_onDetails, this, appId))) return true;
  YUL_LOG(2) << logName << ": Can't send request to get partner details to "
             << yul::http::loggedUrl(url);
  return false;
}

void PartnerAppManager::prv_onDetails(const std::string& appId, const Response& response) {
  std::vector<Asker> askers;
  while (auto entry = additions_.extract(appId)) askers.push_back(std::move(entry.mapped()));
  const auto app = prv_succeeded(response, "app details", appId) ? prv_store(appId, response.entity)
                                                                 : std::nullopt;
  if (app) sendList(core_.ui, ListMessage::listAdd, partnerApp, std::span(&*app, 1));
  const bool isGone = response.status == 404;
  const char* const result = app ? "Success" : isGone ? "NoSuchPartnerApp" : "GeneralError";
  for (const Asker& asker : askers) prv_answer(asker, addResponse, "result", result);
  if (app) prv_requestIcon(*app);
  if (isGone && PartnerApp::remove(core_.db, appId)) {
    sendList(core_.ui, ListMessage::listRemove, partnerApp,
             std::array{kmxds::Emittable("id", appId)});
  }
}

std::optional<PartnerApp> PartnerAppManager::prv_store(const std::string& appId,
                                                       const std::string& details) {
  const auto logUnstored = [&](const std::exception& error) {
    YUL_LOG(2) << logName << ": Failed to insert or replace PartnerApp[" << appId
               << "]: " << error.what();
  };
  try {
    const parser::Object reply(details);
    PartnerApp::New app;
    app.appId = reply.get("id").asString();
    app.displayName = reply.get("name").asString();
    app.description = reply.get("description").asString();
    app.installUrl = reply.get("installationUrl").asString();
    app.invokeUrl = reply.get("invocationUrl").asString();
    app.iconUrl = reply.get("iconUrl").asString();
    return PartnerApp::store(core_.db, app);
  } catch (const parser::exception& error) {
    YUL_LOG(2) << logName << ": Can't process JSON response: " << error.what()
               << "; response=" << details.size() << " bytes";
  } catch (const yul::db::db_error& error) {
    logUnstored(error);
  } catch (const std::filesystem::filesystem_error& error) {
    logUnstored(error);
  }
  return {};
}

// ---- Icons

void PartnerAppManager::listElements(const data::ListRequest& request,
                                     const parser::Array& elements) {
  std::vector<PartnerApp> apps;
  for (const parser::Node element : elements) {
    std::string appId;
    try {
      appId = element.asObject().get("appId").asString();
      apps.push_back(PartnerApp::load(core_.db, appId));
      prv_requestIcon(apps.back());
    } catch (const parser::exception& error) {
      YUL_LOG(3) << logName
                 << ": Failed to interpret JSON array element as Object: " << error.what()
                 << "; ignoring JSON array element=" << element.path()
                 << " from array=" << elements.size() << " elements";
    } catch (const data::not_found&) {
      YUL_LOG(5) << logName << ": PartnerAppId " << appId << " not found";
    }
  }
  sendList(core_.ui, ListMessage::listElements, partnerApp, apps,
           {.destination = request.source, .cookie = request.cookie});
}

// Unless it is stored already.
void PartnerAppManager::prv_requestIcon(const PartnerApp& app) {
  if (!app.iconUrl) return;
  if (!prv_hasCapacity()) {
    YUL_LOG(4) << logName << ": Skipping details request appId=" << app.appId
               << "; too many outstanding";
  } else if (iconDownloads_.contains(app.appId)) {
    YUL_LOG(5) << logName << ": Skipping details request for appId=" << app.appId
               << "; already one outstanding";
  } else if (prv_get(*app.iconUrl,
                     std::bind_front(&PartnerAppManager::prv_onIcon, this, app.appId))) {
    iconDownloads_.insert(app.appId);
  } else {
    YUL_LOG(2) << logName << ": Can't send request to get icon to "
               << yul::http::loggedUrl(*app.iconUrl);
  }
}

void PartnerAppManager::prv_onIcon(const std::string& appId, const Response& response) {
  iconDownloads_.erase(appId);
  PartnerApp app;
  if (!prv_succeeded(response, "icon", appId) ||
      !succeeds(logName, ": Failed to look up PartnerApp[" + appId + "]: ", [&] {
        app = PartnerApp::load(core_.db, appId);
      })) {
    return;
  }
  if (web::saveFile(app.imagePath, response.entity, options_.filePermissions) !=
      web::Saved::Whole) {
    const int reason = errno;
    YUL_LOG(2) << logName << ": Can't write " << response.entity.size() << " byte image to "
               << yul::os::quotedPath(app.imagePath) << ": " << yul::os::errorText(reason);
    return;
  }
  PartnerApp::clearIconUrl(core_.db, appId);
  sendList(core_.ui, ListMessage::listElements, partnerApp, std::span(&app, 1));
}

// ---- Tokens

void PartnerAppManager::generatePartnerToken(const std::string& appId, const std::string& source,
                                             const Cookie& cookie) {
  succeeds(logName, ": Failed to create PartnerAppToken: ", [&] {
    prv_answer({source, cookie}, "generatePartnerTokenResponse", "token",
               data::PartnerAppToken::create(core_.db, core_.crypto, appId, data::now()));
  });
}

void PartnerAppManager::checkPartnerToken(const std::string& appId, const std::string& token,
                                          const std::string& source, const Cookie& cookie) {
  bool valid = false;
  try {
    valid = data::PartnerAppToken::check(core_.db, appId, token);
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << logName << ": Failed to check token: " << error.what()
               << "; responding as invalid";
  }
  prv_answer({source, cookie}, "checkPartnerTokenResponse", "valid", valid);
}

// ---- The goods service

bool PartnerAppManager::prv_hasCapacity() const {
  return pause_.allowed(PauseAfterFailures::Clock::now()) &&
         iconDownloads_.size() + additions_.size() < maxOutstanding;
}

bool PartnerAppManager::prv_get(const std::string& url,
                                std::function<void(const Response&)> handler) {
  auto options = web::requestOptions(core_.profile.userAgent(), options_.responseTimeout,
                                     options_.maxResponseSize);
  options.verifyTls = options_.verifyCertificate;
  return core_.http.sendRequest(std::move(handler), url, options);
}

bool PartnerAppManager::prv_succeeded(const Response& response, const char* what,
                                      const std::string& appId) {
  if (response.isGood()) {
    pause_.reset();
    return true;
  }
  YUL_LOG(2) << logName << ": Failed to fetch " << what << " for appId=" << appId
             << " Response status=" << response.status;
  if (response.status) YUL_LOG(2) << logName << ": Response=" << web::entityOf(response);
  pause_.recordFailure(PauseAfterFailures::Clock::now());
  return false;
}

}  // namespace kmx::core
