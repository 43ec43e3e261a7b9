#include "services/profile_service/own_avatar.h"

#include <sstream>

#include "protocol/enumerations.h"
#include "runtime/http/logged_url.h"
#include "runtime/json/writer.h"
#include "runtime/text/printed.h"
#include "store/files.h"
#include "store/id_generator.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"
#include "transfer/avatars/avatar_manager.h"

namespace kmx::core::bus {
namespace {

using Changes = data::Profile::Changes;

using enum data::AvatarState::type;

struct ServiceProperties {
  bool enabled;
  Changes operations = {};
};

ServiceProperties readProperties(const parser::Object& reply) {
  ServiceProperties properties{reply.get("serviceEnabled").asBool()};
  if (!properties.enabled) return properties;
  Changes& changes = properties.operations;
  for (const parser::Node element : reply.get("operations").asArray()) {
    const auto operation = element.asObject();
    const std::string type = operation.get("type").asString();
    if (type != "add" && type != "delete") continue;
    const auto method = yul::string::printed(operation.get("httpmethod").as<Method::type>());
    std::string headers;
    for (const auto& [name, value] : operation.get("headers").asObject()) {
      headers += std::string(name) + ": " + value.asString() + '\n';
    }
    if (type == "add") changes.avatarUploadUrl = operation.get("url").asString();
    (type == "add" ? changes.avatarUploadMethod : changes.avatarDeleteMethod) = method;
    (type == "add" ? changes.avatarUploadHeaders : changes.avatarDeleteHeaders) = headers;
  }
  return properties;
}

// To the avatar service, in the way that the profile has stored.
Request serviceRequest(const std::string& url, const std::string& method,
                       const std::string& headers, const char* counter) {
  Request request{.url = url,
                  .kind = Kind::OwnAvatar,
                  .counter = counter,
                  .token = Token::Required,
                  .headers = {"accept: application/json"}};
  std::istringstream(method) >> request.method;
  std::istringstream lines(headers);
  for (std::string line; std::getline(lines, line);) {
    if (!line.empty()) request.headers.push_back(line);
  }
  return request;
}

void addPins(yul::json::Object& notice, const char* key, const std::vector<data::Contact>& contacts,
             bool withCloud) {
  auto pins = notice.addArray(key);
  for (const data::Contact& contact : contacts) {
    const bool able = contact.user.capabilities & yul::yul_im::Capabilities::AvatarInCloudSupported;
    if (contact.user.pin && able == withCloud) pins.add(contact.user.pin->text());
  }
}

}  // namespace

void OwnAvatar::step() {
  const auto& profile = core_.profile;
  if (profile->avatarState == DownloadNeeded) {
    prv_downloadAvatar();
  } else if (!profile->avatarUploadUrl || !profile->avatarUploadMethod ||
             !profile->avatarUploadHeaders || !profile->avatarDeleteMethod ||
             !profile->avatarDeleteHeaders) {
    prv_getAvatarServiceInfo();
  } else if (requests_.isOutstanding(Kind::OwnAvatar)) {
    YUL_LOG(5) << logName << ": Not syncing profile avatar because a sync is in progress";
  } else if (profile->avatarState == UploadNeeded) {
    prv_syncProfileAvatar();
  } else if (!profile->avatarDeleteUrl) {
    prv_migrateAvatarToCloud();
  }
}

// ---- To a device that an account has moved to

void OwnAvatar::prv_downloadAvatar() {
  YUL_LOG(5) << logName << ": Requesting profile avatar download "
             << yul::http::loggedUrl(core_.profile->avatarUrl);
  requests_.sendRequest({.url = core_.profile->avatarUrl,
                         .kind = Kind::OwnAvatar,
                         .counter = "bus.getAvatar",
                         .token = Token::Required},
                        [this](const Response& response) { prv_onAvatar(response); });
}

void OwnAvatar::prv_onAvatar(const Response& response) {
  // A picture that the user has chosen in the meantime is the newer one.
  if (core_.profile->avatarState != DownloadNeeded) return owner_.doAvatarRequests();
  const bool isNone = response.status == 204;
  const auto outcome = isNone ? Outcome::PermanentFailure : requests_.checkResponse(response);
  if (outcome == Outcome::TemporaryFailure) return;
  if (outcome == Outcome::Success) {
    const std::string& image = response.entity;
    if (core_.avatars.isAvatarSizeAllowed(image.size())) {
      const std::string hash = data::avatar::hashAvatar(core_.crypto, image);
      if (core_.onProfileAvatar(response.headers.get("Content-Type"), image, hash)) {
        return owner_.doAvatarRequests();
      }
      YUL_LOG(2) << logName
                 << ": Can't update profile avatar with downloaded avatar; will retry later";
      return;
    }
    YUL_LOG(2) << logName << ": Profile avatar " << response << " is too large";
  }
  if (!core_.onProfileAvatar({}, {}, {})) {
    YUL_LOG(2) << logName << ": Can't update profile avatar to empty; will retry later";
  } else if (!isNone) {
    YUL_LOG(3) << logName << ": Profile avatar could not be downloaded " << response
               << "; avatar will not be restored";
  }
}

// ---- How to reach the avatar service

void OwnAvatar::prv_getAvatarServiceInfo() {
  requests_.sendRequest({.url = requests_.makeUserProfileUrl("/avatar/serviceproperties"),
                         .kind = Kind::OwnAvatar,
                         .counter = "bus.getAvatarServiceInfo"},
                        [this](const Response& response) { prv_onServiceInfo(response); });
}

void OwnAvatar::prv_onServiceInfo(const Response& response) {
  if (!prv_checkAvatarServiceResponse(response)) return;
  const auto properties = readReply(response, readProperties);
  if (!properties) return;
  const Changes& operations = properties->operations;
  if (!properties->enabled) {
    if (!prv_forgetService(false)) return;
    YUL_LOG(5) << logName << ": Received serviceEnabled=false in " << response
               << "; cloud avatar service disabled";
  } else if (!operations.avatarUploadMethod || !operations.avatarDeleteMethod) {
    YUL_LOG(4) << logName << ": JSON missing operations type"
               << (operations.avatarUploadMethod ? "" : " add")
               << (operations.avatarDeleteMethod ? "" : " delete");
  } else if (core_.profile.update(operations)) {
    YUL_LOG(5) << logName << ": Received serviceEnabled=true in " << response
               << "; cloud avatar service enabled";
    owner_.doAvatarRequests();
  } else {
    YUL_LOG(2) << logName << ": Couldn't save Avatar Service fields to profile; will retry later";
  }
}

// After a refusal the next pass begins anew, with the service's properties.
bool OwnAvatar::prv_checkAvatarServiceResponse(const Response& response, bool forgetDeleteUrl) {
  const auto outcome = requests_.checkResponse(response);
  if (outcome == Outcome::PermanentFailure) {
    prv_forgetService(forgetDeleteUrl);
    pendingInfo_.reset();
  }
  return outcome == Outcome::Success;
}

bool OwnAvatar::prv_forgetService(bool forgetDeleteUrl) {
  Changes changes;
  for (auto* const field :
       {&changes.avatarUploadUrl, &changes.avatarUploadMethod, &changes.avatarUploadHeaders,
        &changes.avatarDeleteMethod, &changes.avatarDeleteHeaders}) {
    field->emplace();
  }
  if (forgetDeleteUrl) changes.avatarDeleteUrl.emplace();
  if (core_.profile.update(changes)) return true;
  YUL_LOG(2) << logName << ": Couldn't clear Avatar Service fields in profile; will retry later";
  return false;
}

// ---- Uploading

void OwnAvatar::prv_syncProfileAvatar() {
  if (pendingInfo_) return prv_uploadAvatarInfo();
  auto image = prv_beginSync();
  if (!image) return;
  if (!image->empty()) return prv_uploadAvatar(std::move(*image), true);
  core_.profile->avatarDeleteUrl ? prv_deleteAvatar() : prv_deleteAvatarInfo();
}

// An avatar that is older than the avatar service; the contacts have it already.
void OwnAvatar::prv_migrateAvatarToCloud() {
  auto image = prv_beginSync();
  if (!image || image->empty()) return;
  YUL_LOG(5) << logName << ": Migrating avatar to the cloud";
  prv_uploadAvatar(std::move(*image), false);
}

std::optional<std::string> OwnAvatar::prv_beginSync() {
  std::string image;
  const std::string& hash = core_.profile->avatarHash;
  if (!hash.empty() && !core_.avatars.loadLocalAvatar(hash, image)) return {};
  syncingHash_ = hash;
  return image;
}

void OwnAvatar::prv_uploadAvatar(std::string image, bool notifyContacts) {
  const auto& profile = core_.profile;
  YUL_LOG(5) << logName << ": Requesting profile avatar upload "
             << yul::http::loggedUrl(*profile->avatarUploadUrl);
  Request request = serviceRequest(*profile->avatarUploadUrl, *profile->avatarUploadMethod,
                                   *profile->avatarUploadHeaders, "crv.uploadAvatar");
  request.body = std::move(image);
  requests_.sendRequest(std::move(request), [this, notifyContacts](const Response& response) {
    if (!prv_checkAvatarServiceResponse(response)) return;
    pendingInfo_ = {response.entity, notifyContacts};
    prv_uploadAvatarInfo();
  });
}

void OwnAvatar::prv_uploadAvatarInfo() {
  prv_sendNotice({.method = Method::PUT,
                  .url = requests_.makeUserProfileUrl("/avatarinfo"),
                  .kind = Kind::OwnAvatar,
                  .counter = "bus.uploadAvatar"},
                 &*pendingInfo_, &OwnAvatar::prv_onAvatarInfoUploaded);
}

void OwnAvatar::prv_onAvatarInfoUploaded(const Response& response) {
  if (!prv_checkAvatarServiceResponse(response)) return;
  const bool hasChanged = prv_changedSince("upload");
  const auto url = readReply(
      response, [](const parser::Object& reply) { return reply.get("deleteUrl").asString(); });
  if (!url && !hasChanged) return;
  Changes changes;
  if (url) changes.avatarDeleteUrl.emplace(url);  // by which a picture goes that has no user now
  if (!hasChanged) changes.avatarState = InSync;
  if (!core_.profile.update(changes)) {
    YUL_LOG(2) << logName << ": Couldn't save profile avatarDeleteUrl; "
               << "will be unable to delete the avatar from the cloud";
    return;
  }
  if (!hasChanged) YUL_LOG(5) << logName << ": Profile avatar is now synced";
  pendingInfo_.reset();
  owner_.doAvatarRequests();
}

// ---- Removing

void OwnAvatar::prv_deleteAvatar() {
  const auto& profile = core_.profile;
  YUL_LOG(5) << logName << ": Requesting profile avatar delete "
             << yul::http::loggedUrl(*profile->avatarDeleteUrl);
  requests_.sendRequest(
      serviceRequest(*profile->avatarDeleteUrl, *profile->avatarDeleteMethod,
                     *profile->avatarDeleteHeaders, "bus.deleteAvatar"),
      [this](const Response& response) {
        if (!prv_checkAvatarServiceResponse(response, true)) return;
        Changes changes;
        changes.avatarDeleteUrl.emplace();
        if (core_.profile.update(changes)) return prv_deleteAvatarInfo();
        YUL_LOG(2) << logName << ": Couldn't clear profile avatar delete URL; will retry later";
      });
}

void OwnAvatar::prv_deleteAvatarInfo() {
  prv_sendNotice({.method = Method::DELETE,
                  .url = requests_.makeUserProfileUrl("/avatar"),
                  .kind = Kind::OwnAvatar},
                 nullptr, &OwnAvatar::prv_onAvatarInfoDeleted);
}

void OwnAvatar::prv_onAvatarInfoDeleted(const Response& response) {
  if (response.status != 204 && !prv_checkAvatarServiceResponse(response)) return;
  if (!prv_changedSince("delete")) {
    Changes changes;
    changes.avatarState = InSync;
    if (!core_.profile.update(changes)) {
      YUL_LOG(2) << logName << ": Couldn't mark profile avatar as synced; will retry later";
      return;
    }
    YUL_LOG(5) << logName << ": Profile avatar is now synced";
  }
  owner_.doAvatarRequests();
}

// ---- Both

// Tells the profile service of an upload or, without one, of the removal, and whom to notify.
void OwnAvatar::prv_sendNotice(Request request, const AvatarInfo* upload,
                               void (OwnAvatar::*onResponse)(const Response&)) {
  if (!request.url) return;
  const std::uint32_t requestId = core_.ids.next();
  const bool notifyContacts = !upload || upload->notifyContacts;
  std::vector<data::Contact> contacts;
  if (notifyContacts && !data::Contact::loadAll(core_.db, contacts)) return;
  std::string notice;
  {
    yul::json::Object object(notice);
    object.add("srcPin", core_.profile.pin().text())
        .addNumber("registrationId", *core_.profile->registrationId)
        .addNumber("requestId", requestId);
    if (notifyContacts) {
      addPins(object, "legacyPinList", contacts, false);
      addPins(object, "cloudSupportedDestPinList", contacts, true);
    }
  }
  if (upload) {
    yul::json::Object(request.body)
        .addRaw("cloudAvatarData", upload->reply)
        .addRaw("avatarNotifyData", notice);
  } else {
    request.body = notice;
  }
  if (requests_.sendRequest(request, std::bind_front(onResponse, this))) {
    YUL_LOG(5) << logName << ": Sent " << request.method << ' '
               << yul::http::loggedUrl(*request.url) << " with requestId=" << requestId;
  }
}

bool OwnAvatar::prv_changedSince(const char* operation) {
  if (core_.profile->avatarHash == syncingHash_) return false;
  YUL_LOG(5) << logName << ": Profile avatar will be updated again because it changed since the "
             << operation << " started";
  return true;
}

}  // namespace kmx::core::bus
