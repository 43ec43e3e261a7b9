#include <algorithm>

#include "runtime/http/logged_url.h"
#include "runtime/json/writer.h"
#include "services/profile_service/requests.h"

// What an account can have: a vanity PIN, and sticker packs.
namespace kmx::core {
namespace {

using namespace bus;
using SetResult = BusClient::SetVanityPinResult;
using Refusal = std::pair<SetResult::type, BusClient::OptionalText>;
using Pack = data::StickerPack::BusData;

std::string bodyWith(const std::string& vanityPin) {
  std::string body;
  yul::json::Object(body).add("vanityPin", vanityPin);
  return body;
}

std::string readVanityPin(const parser::Object& reply) { return reply.get("vanityPin").asString(); }

Refusal readRefusal(const parser::Object& reply) {
  const std::string reason = reply.get("reasonCode").asString();
  if (reason == "Updated") return {SetResult::Updated, readVanityPin(reply)};
  for (const auto result : {SetResult::Invalid, SetResult::Reserved, SetResult::Used}) {
    if (reason == data::nameOf(result)) return {result, {}};
  }
  YUL_LOG(4) << logName
             << ": Request to set vanity PIN was refused for unsupported reason=" << reason
             << "; assuming temporary failure";
  return {SetResult::TemporaryFailure, {}};
}

std::optional<std::vector<Pack>> readPacks(const Response& response) try {
  std::vector<Pack> packs;
  for (const parser::Node element : parser::Array(response.entity)) {
    try {
      const auto pack = element.asObject();
      Pack read{pack.get("id").asString(), {}, {}};
      read.licenseType = pack.get("licenseType").asString();
      read.platform = pack.get("platform").asString();
      packs.push_back(std::move(read));
    } catch (const parser::exception& error) {
      YUL_LOG(4) << logName << ": Failed to parse owned sticker pack from BUS: " << error.what();
    }
  }
  std::ranges::sort(packs, {}, &Pack::id);
  return packs;
} catch (const parser::exception& error) {
  YUL_LOG(2) << logName << ": Failed to parse BUS response entity=" << web::entityOf(response)
             << " for owned sticker packs: " << error.what();
  return std::nullopt;
}

}  // namespace

bool BusClient::getVanityPin(std::function<void(bool, const OptionalText&)> callback) {
  const auto url = requests_->makeUserProfileUrl("/vanitypins");
  if (!url) return false;
  YUL_LOG(5) << logName << ": Sending request to get vanity PIN " << yul::http::loggedUrl(*url);
  const auto onResponse = [this, callback = std::move(callback)](const Response& response) {
    if (response.status == 204) return callback(true, {});
    if (!requests_->accepts(response)) return callback(false, {});
    YUL_LOG(5) << logName << ": Received successful response to get vanity PIN";
    const auto vanityPin =
        readReply(response, readVanityPin, "Unable to extract found vanity PIN; error parsing");
    callback(vanityPin.has_value(), vanityPin);
  };
  return requests_->sendRequest({.url = url, .kind = Kind::GetVanityPin}, onResponse);
}

bool BusClient::setVanityPin(const Text& vanityPin,
                             std::function<void(SetResult::type, const OptionalText&)> callback) {
  const auto url = requests_->makeUserProfileUrl("/vanitypins");
  if (!url) return false;
  YUL_LOG(5) << logName << ": Sending request to set vanity PIN " << yul::http::loggedUrl(*url);
  const auto onResponse = [this, callback = std::move(callback)](const Response& response) {
    if (requests_->accepts(response)) {
      YUL_LOG(5) << logName << ": Received successful response to set vanity PIN";
      return callback(SetResult::Success, {});
    }
    constexpr char failure[] = "Unable to extract reasonCode and/or vanity PIN; error parsing";
    const auto refusal =
        response.status == 403 ? readReply(response, readRefusal, failure) : std::nullopt;
    std::apply(callback, refusal.value_or(Refusal(SetResult::TemporaryFailure, {})));
  };
  return requests_->sendRequest(
      {.method = Method::POST, .url = url, .body = bodyWith(vanityPin), .kind = Kind::SetVanityPin},
      onResponse);
}

bool BusClient::resolveVanityPin(
    const Text& vanityPin,
    std::function<void(bool, std::optional<std::int64_t>, const std::optional<data::Pin>&)>
        callback) {
  const std::string url = requests_->url("user/profiles/device/info");
  YUL_LOG(5) << logName << ": Requesting user by vanity PIN " << yul::http::loggedUrl(url);
  const auto onResponse = [this, callback = std::move(callback)](const Response& response) {
    if (response.status == 204) return callback(true, {}, {});
    const auto read = [](const parser::Object& reply) {
      return std::pair(reply.get("registrationId").asInt64(), reply.get("pin").as<data::Pin>());
    };
    constexpr char failure[] = "Unable to extract found vanity PIN user details; error parsing";
    const auto user =
        requests_->accepts(response) ? readReply(response, read, failure) : std::nullopt;
    user ? callback(true, user->first, user->second) : callback(false, {}, {});
  };
  return requests_->sendRequest({.method = Method::POST, .url = url, .body = bodyWith(vanityPin)},
                                onResponse);
}

void BusClient::requestStickerPacks(std::function<void(const std::vector<Pack>&)> callback) {
  const auto url = requests_->makeUserProfileUrl("/stickers");
  if (!url) return;
  YUL_LOG(5) << logName << ": Requesting sticker packs " << yul::http::loggedUrl(*url);
  const auto onResponse = [this, callback = std::move(callback)](const Response& response) {
    if (response.status == 204) return callback({});
    if (!requests_->accepts(response)) {
      YUL_LOG(4) << logName << ": Failed to retrieve owned sticker packs from BUS: " << response;
      return;
    }
    if (const auto packs = readPacks(response)) callback(*packs);
  };
  requests_->sendRequest({.url = url, .kind = Kind::StickerPacks, .counter = "bus.getStickerPacks"},
                         onResponse);
}

}  // namespace kmx::core
