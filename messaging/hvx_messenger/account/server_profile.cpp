#include "messaging/hvx_messenger/account/server_profile.h"

#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "ports/device/sdk_receiver.h"
#include "protocol/contacts/contact_list.h"
#include "runtime/log/log.h"
#include "store/files.h"
#include "store/people/emittable_user.h"
#include "transfer/avatars/avatar_manager.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;
using Bit = UserProfileRequest::Fields;
using Values = data::Profile::Values;
using Changes = data::Profile::Changes;

using ValueState = data::ServerValueState;

// What the server keeps, and how far each value has come.
struct Field {
  Bit::type bit;
  std::string Values::*value;
  std::optional<std::string> UserProfile::*sent;
  ValueState::type Values::*state;
  std::optional<ValueState::type> Changes::*newState;
};
constexpr Field fields[] = {
    {Bit::DisplayName, &Values::displayName, &UserProfile::displayName,
     &Values::isDisplayNameSynced, &Changes::isDisplayNameSynced},
    {Bit::PersonalMessage, &Values::personalMessage, &UserProfile::personalMessage,
     &Values::isPersonalMessageSynced, &Changes::isPersonalMessageSynced},
    {Bit::RegistrationPassword, &Values::registrationPassword, &UserProfile::registrationPassword,
     &Values::isRegistrationPasswordSynced, &Changes::isRegistrationPasswordSynced},
    {Bit::OsVersion, &Values::osVersion, &UserProfile::osVersion, &Values::isOsVersionSynced,
     &Changes::isOsVersionSynced},
    {Bit::ClientBundle, &Values::clientBundle, &UserProfile::clientBundle,
     &Values::isClientBundleSynced, &Changes::isClientBundleSynced},
};

const Values& valuesOf(const data::Profile& profile) { return *profile.operator->(); }

}  // namespace

SetupFailure ServerProfile::sendUserProfileGetRequest() {
  const auto& profile = valuesOf(core_.profile);
  if (!profile.registrationId) {
    YUL_LOG(2) << owner_ << ": Can't send UserProfileGetRequest without a registrationId";
    return {};
  }
  const UserProfileRequest request(
      *profile.registrationId, profile.encryptedRegistrationKey,
      Bit::DisplayName | Bit::PersonalMessage | Bit::RegistrationPassword | Bit::Avatar,
      UpdateAction::Get, owner_.requests->nextId(),
      static_cast<std::int32_t>(profile.clientCapabilities), nullptr, nullptr);
  if (owner_.requests->ensureSent(request, false)) return {};
  return SetupError::TemporaryServerError;
}

void ServerProfile::sendUserProfileUpdateRequest() {
  const auto& profile = valuesOf(core_.profile);
  if (!profile.registrationId) {
    YUL_LOG(2) << owner_ << ": Can't send UserProfileUpdateRequest without a registrationId";
    return;
  }
  std::unique_ptr<UserProfile> values(new UserProfile({}, {}, {}, {}, {}, {}, {}, {}, {}, {}));
  std::int32_t mask = 0;
  Changes changes;
  for (const auto& field : fields) {
    if (profile.*field.state == ValueState::Synced) continue;
    mask |= field.bit;
    (*values).*field.sent = profile.*field.value;
    changes.*field.newState = ValueState::OnItsWay;
  }
  if (!mask && profile.isClientCapabilitiesSynced) return;

  const UserProfileRequest request(*profile.registrationId, profile.encryptedRegistrationKey, mask,
                                   UpdateAction::Update, owner_.requests->nextId(),
                                   static_cast<std::int32_t>(profile.clientCapabilities),
                                   std::move(values), nullptr);
  if (owner_.requests->sendYulImServerRequest(request, false) > OutstandingRequests::Result::Queued)
    return;
  sentCapabilities_ = profile.clientCapabilities;
  core_.profile.update(changes);
}

void ServerProfile::receiveUserProfileResponse(const EnvelopeIn&,
                                               const UserProfileResponse& message,
                                               const yul::hvx::Endpoint&) {
  if (message.resultCode != ResultCode::Ok) {
    YUL_LOG(4) << owner_ << ": Received UserProfileResponse " << message.action
               << " failure resultCode=" << message.resultCode;
    owner_.setup->fail(SetupError::TemporaryServerError, message.resultCode);
  } else if (message.action == UpdateAction::Get) {
    prv_restore(message.profile.get());
  } else if (message.action == UpdateAction::Update) {
    prv_confirm(message.fields);
  } else {
    YUL_LOG(4) << owner_
               << ": Received UserProfileResponse with unsupported action=" << message.action
               << "; ignoring";
  }
}

// What the user has entered meanwhile is newer, and goes to the server.
void ServerProfile::prv_restore(const UserProfile* stored) {
  Changes changes{{.isProfileSetup = true}};
  const auto& profile = core_.profile;
  if (stored) {
    if (stored->displayName && profile->displayName.empty()) {
      changes.setDisplayName(*stored->displayName, profile.pin());
    }
    if (stored->personalMessage && profile->personalMessage.empty()) {
      changes.setPersonalMessage(*stored->personalMessage, std::nullopt, data::now());
    }
    changes.registrationPassword = stored->registrationPassword;
  }
  const bool hasImage = profile->avatarHash.empty() && prv_restoreAvatar(stored, changes);
  if (!prv_store(changes)) return;
  data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  if (hasImage) core_.sdk.profileAvatarChanged(core_.profile->avatarHash);
  owner_.setup->doServerRequests();
}

// True when the image itself has come; one in the cloud is the profile service's to fetch.
bool ServerProfile::prv_restoreAvatar(const UserProfile* stored, Changes& changes) {
  if (!stored || stored->displayImageFlag != DisplayImageFlag::Avatar) {
    YUL_LOG(5) << owner_ << ": Server indicated there is no profile avatar";
    return false;
  }
  if (stored->cloudAvatarDeleteUrl) {
    YUL_LOG(5) << owner_ << ": Server indicated profile avatar exists in cloud";
    const auto chosen = core_.avatars.selectCloudAvatars(stored->cloudAvatarList);
    const auto& url = chosen.largeUrl.empty() ? chosen.smallUrl : chosen.largeUrl;
    if (url.empty()) {
      YUL_LOG(2) << owner_
                 << ": Couldn't update Profile with cloud avatar info in response to "
                    "UserProfileResponse; Profile avatar will not be restored";
      return false;
    }
    changes.avatarDeleteUrl = stored->cloudAvatarDeleteUrl;
    changes.avatarUrl = url;
    changes.avatarState = data::AvatarState::DownloadNeeded;
    return false;
  }

  changes.avatarState = data::AvatarState::InSync;
  const auto& image = stored->displayImageContent;
  if (!image) {
    YUL_LOG(5) << owner_
               << ": Server indicated there is a profile avatar but gave no DisplayImageContent or "
                  "cloud avatar fields; assuming no avatar";
    return false;
  }
  changes.avatarType = stored->displayImageContentType;
  if (image->empty()) {
    YUL_LOG(5) << owner_ << ": Server indicated there is no profile avatar using legacy mechanism";
    return false;
  }
  YUL_LOG(5) << owner_ << ": Server returned profile avatar directly";
  changes.avatarHash = data::avatar::hashAvatar(core_.crypto, *image);
  if (!core_.avatars.setLocalAvatar(*changes.avatarHash, *image)) {
    YUL_LOG(3) << owner_
               << ": Couldn't set profile avatar included in UserProfileResponse; ignoring "
                  "restoring avatar";
    changes.avatarHash = changes.avatarType = "";
  }
  return true;
}

// What has changed again while the update was on its way isn't confirmed by it, and goes now.
void ServerProfile::prv_confirm(std::int32_t mask) {
  const auto& profile = valuesOf(core_.profile);
  bool isOvertaken = profile.clientCapabilities != sentCapabilities_;
  Changes changes{{.isClientCapabilitiesSynced = !isOvertaken}};
  for (const auto& field : fields) {
    const auto state = profile.*field.state;
    if (state == ValueState::OnItsWay && (mask & field.bit))
      changes.*field.newState = ValueState::Synced;
    isOvertaken |= state != ValueState::OnItsWay && state != ValueState::Synced;
  }
  if (prv_store(changes) && isOvertaken) sendUserProfileUpdateRequest();
}

bool ServerProfile::prv_store(const Changes& changes) {
  if (core_.profile.update(changes)) return true;
  YUL_LOG(2) << owner_ << ": Couldn't update Profile in response to UserProfileResponse";
  owner_.setup->fail(SetupError::TemporaryServerError);
  return false;
}

}  // namespace kmx::core
