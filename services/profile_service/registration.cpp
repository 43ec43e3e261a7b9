#include <algorithm>

#include "protocol/platform_code.h"
#include "runtime/http/logged_url.h"
#include "runtime/json/writer.h"
#include "runtime/text/base64.h"
#include "security/kp_crypto.h"
#include "services/profile_service/requests.h"
#include "store/profile/profile.h"

// The requests that set an account up and keep it usable.
namespace kmx::core {
namespace {

using namespace bus;
namespace base64 = yul::string::base64;
using yul::qaid::Status;

enum class RegistrationStatus { Created, Restored, Switched, SwitchRequired };

struct Registration {
  RegistrationStatus status;
  data::Pin pin;
  data::Profile::Changes changes = {};
};

std::optional<std::string> encodedUserId(const BusClient::Neighbours& core) {
  try {
    std::string digest, id;
    core.crypto.sha1(core.profile->ecoId.value_or(""), digest);
    if (base64::encode(base64::url, id, digest)) return id;
    YUL_LOG(2) << logName << ": Failed to encode userId";
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << logName << ": Failed to encode userId: " << error.what();
  }
  return {};
}

RegistrationStatus statusNamed(const std::string& name) {
  if (name == "Created") return RegistrationStatus::Created;
  if (name == "Restored") return RegistrationStatus::Restored;
  if (name == "Switched") return RegistrationStatus::Switched;
  if (name == "SwitchRequired") return RegistrationStatus::SwitchRequired;
  throw parser::exception("Unknown accountStatus");
}

std::string decoded(const parser::Object& reply, const char* key) {
  std::string bytes;
  if (base64::decode(base64::standard, bytes, reply.get(key).asString())) return bytes;
  YUL_LOG(2) << logName << ": Failed to decode registration result";
  throw parser::exception(std::string("No Base64 in ") + key);
}

Registration readRegistration(const parser::Object& reply) {
  Registration result{statusNamed(reply.get("accountStatus").asString()),
                      reply.get("pin").as<data::Pin>()};
  YUL_LOG(5) << logName << ": Registration response " << static_cast<int>(result.status);
  auto& changes = result.changes;
  if (result.status != RegistrationStatus::Created) {
    if (const auto name = reply.getOptionalString("displayName")) {
      changes.setDisplayName(*name, result.pin);
    }
  }
  if (result.status == RegistrationStatus::SwitchRequired) {
    changes.storedPin = result.pin;
    return result;
  }
  changes.keyNegoEncryptionKey = decoded(reply, "sessionKey");
  changes.encryptedRegistrationKey = decoded(reply, "encryptedRegistrationKey");
  changes.registrationPassword = decoded(reply, "registrationPassword");
  changes.registrationId = reply.get("registrationId").asInt64();
  changes.isRegistered = changes.userInitiatedSetup = changes.isRegistrationResult = true;
  if (result.status != RegistrationStatus::Created) {
    if (const auto message = reply.getOptionalString("personalMessage")) {
      changes.setPersonalMessage(*message, {}, data::now());
    }
  }
  return result;
}

void record(const BusClient::Neighbours& core, const Registration& registration) {
  if (registration.changes.isRegistrationResult && !core.profile.setLocalPin(registration.pin)) {
    YUL_LOG(2) << logName << ": Could not record successful registration result";
    return core.onSetupResult(SetupError::PermanentServerError);
  }
  if (!core.profile.update(registration.changes)) {
    YUL_LOG(1) << logName << ": Could not record registration result; wiping KMX data";
    return core.profile.wipeData();
  }
  data::succeeds(logName, ": Failed to record setup type: ", [&] {
    const bool isNew = registration.status == RegistrationStatus::Created;
    data::Globals::set(core.db, data::Globals::setupAccount,
                       isNew ? data::SetupAccount::New : data::SetupAccount::Existing);
  });
  core.onSetupResult({});
}

struct PinList {
  std::chrono::seconds checkPeriod;
  parser::Array pins;
};

PinList readPins(const parser::Object& reply) {
  constexpr std::int64_t day = 86400;
  const std::int64_t period = reply.get("checkPeriod").asInt64();
  if (period < day) YUL_LOG(4) << logName << ": Ignoring server's checkPeriod value " << period;
  return {std::chrono::seconds(std::max(period, day)), reply.get("result").asArray()};
}

void answerTokenRequest(const Response& response, const yul::qaid::TokenCallback& callback) {
  if (response.status != 200) {
    YUL_LOG(4) << logName << ": Received failure " << response;
    return callback(response.isLater() ? Status::TemporaryFailure : Status::PermanentFailure, {},
                    {}, {});
  }
  const auto read = [](const parser::Object& reply) {
    const std::int64_t now = data::nowInMilliseconds();
    const std::int64_t expiry = std::max(reply.get("expirationTime").asInt64(), now);
    return std::tuple(reply.get("kmxToken").asString(), reply.get("secret").asString(),
                      std::chrono::milliseconds(expiry - now));
  };
  const auto answer = readReply(response, read, "Can't parse the KMX token in", 2);
  if (!answer) return callback(Status::TemporaryFailure, {}, {}, {});
  const auto& [token, secret, validity] = *answer;
  callback(Status::Ok, token, secret, validity);
}

}  // namespace

void BusClient::registrationRequest(bool switchDevice) {
  const auto userId = encodedUserId(core_);
  if (!userId) return core_.onSetupResult(SetupError::TemporaryServerError);
  const auto& profile = core_.profile;
  const std::string query = "?userId=" + *userId + "&endpointId=" + options_.endpointId +
                            "&platform=" + platformServiceName(currentPlatform) +
                            "&osVersion=" + profile->osVersion +
                            "&clientVersion=" + std::to_string(profile.clientVersion()) +
                            "&clientBundle=" + profile->clientBundle +
                            "&capabilities=" + std::to_string(profile->clientCapabilities) +
                            (switchDevice ? "&switch=true" : "");
  const auto onResponse = [this](const Response& response) {
    const auto registration =
        requests_->accepts(response)
            ? readReply(response, readRegistration, "Can't parse the registration in", 2)
            : std::nullopt;
    if (!registration) return core_.onSetupResult(SetupError::TemporaryServerError);
    record(core_, *registration);
  };
  requests_->sendRequest({.method = Method::POST,
                          .url = requests_->url("user/registration" + query),
                          .kind = Kind::Registration,
                          .counter = "bus.register"},
                         onResponse);
  if (!requests_->isOutstanding(Kind::Registration)) {
    core_.onSetupResult(SetupError::TemporaryServerError);
  }
}

bool BusClient::requestPin(
    const std::vector<std::int64_t>& registrationIds,
    std::function<void(const parser::Array*, std::optional<std::chrono::seconds>)> callback) {
  std::string body;
  {
    yul::json::Array ids(body);
    for (const std::int64_t id : registrationIds) ids.addQuoted(id);
  }
  return requests_->sendRequest(
      {.method = Method::POST, .url = requests_->url("user/profiles/pins"), .body = body},
      [this, callback = std::move(callback)](const Response& response) {
        const auto list =
            requests_->accepts(response) ? readReply(response, readPins) : std::nullopt;
        list ? callback(&list->pins, list->checkPeriod) : callback(nullptr, {});
      });
}

bool BusClient::kmxTokenRequest(const Text& authorizationCode, yul::qaid::TokenCallback callback) {
  const auto userId = encodedUserId(core_);
  if (!userId) return false;
  const std::string url = requests_->url("token?userId=" + *userId);
  YUL_LOG(5) << logName << ": Sending KMX token request " << yul::http::loggedUrl(url);
  std::string body;
  yul::json::Object(body)
      .add("authorizationCode", authorizationCode)
      .add("userId", core_.profile->ecoId.value_or(""));
  return requests_->sendRequest({.method = Method::POST,
                                 .url = url,
                                 .body = body,
                                 .kind = Kind::ServiceToken,
                                 .counter = "bus.kmxToken",
                                 .token = Token::None,
                                 .headers = jsonHeaders()},
                                [callback = std::move(callback)](const Response& response) {
                                  answerTokenRequest(response, callback);
                                });
}

}  // namespace kmx::core
