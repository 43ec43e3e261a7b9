#include "messaging/hvx_messenger/presence/contact_avatars.h"

#include "ports/analytics/counter.h"
#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/notifications.h"
#include "runtime/log/log.h"
#include "services/profile_service/bus_client.h"
#include "store/people/contact.h"
#include "transfer/avatars/avatar_manager.h"
#include "ui_service/ui_messenger/account/profile_requests.h"

namespace kmx::core {

using namespace yul::yul_im;

void ContactAvatars::receive(const NotificationDataBlob& message, const data::User& from) {
  const auto& flag = message.displayImageFlag;
  const bool isFromUser =
      message.source.value_or(NotificationSource::User) == NotificationSource::User;
  if (!flag) {
    YUL_LOG(4) << owner_
               << ": NotificationDataBlob missing required field displayImageFlag for type="
               << message.type;
  } else if (flag == DisplayImageFlag::None) {
    if (!from.contactId || !from.regId) return;
    core_.counter.notificationReceived();
    core_.bus.dropAvatarDownload(*from.regId);
    core_.uiMessenger.profile->updateContactAvatar(*from.regId, "", "", "", {}, {});
  } else if (flag != DisplayImageFlag::Avatar) {
    YUL_LOG(4) << owner_ << ": Undefined value=" << static_cast<std::int32_t>(*flag)
               << " for displayImageFlag found in NotificationDataBlob for avatar notification";
  } else if (message.type == NotificationDataBlob::Type::Avatar) {
    prv_updateContactAvatar(from, isFromUser, message.displayImageHash);
  } else if (const auto cloud = core_.avatars.selectCloudAvatars(message.cloudAvatarList);
             !cloud.smallUrl.empty()) {
    prv_updateContactAvatar(from, isFromUser, cloud.smallHash, cloud.smallUrl,
                            cloud.largeUrl.empty() ? Text() : cloud.largeUrl);
  } else {
    YUL_LOG(3) << owner_ << ": No suitable cloud avatar url found in update notification for "
               << from << "; ignoring avatar update";
  }
}

void ContactAvatars::prv_updateContactAvatar(const data::User& user, bool isFromUser,
                                             const Text& hash, const Text& smallUrl,
                                             const Text& largeUrl) try {
  constexpr auto received = ": Received avatar update NotificationDataBlob for ";
  const data::Contact contact(core_.db, user);
  core_.counter.notificationReceived();
  const bool isPending = smallUrl && smallUrl == contact.smallAvatarUrl;
  if (!isPending && user.regId) core_.bus.dropAvatarDownload(*user.regId);
  if (hash == contact.user.details.avatarHash) {
    YUL_LOG(5) << owner_ << received << contact
               << " with image hash that matches the existing one; ignoring";
  } else if (isPending) {
    YUL_LOG(5) << owner_ << received << contact
               << " with the same download URL where the download is pending completion; ignoring";
  } else if (data::Contact::markAvatarDirty(core_.db, contact.id, isFromUser, smallUrl, largeUrl)) {
    core_.bus.doAvatarRequests();
  }
} catch (const data::not_found& error) {
  YUL_LOG(4) << owner_ << ": Ignoring avatar update NotificationDataBlob for " << user << ": "
             << error.what();
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to process avatar update NotificationDataBlob for " << user
             << ": " << error.what();
}

void ContactAvatars::receiveDisplayImageUpdate(const EnvelopeIn&, const DisplayImageUpdate& message,
                                               const yul::hvx::Endpoint&) try {
  if (message.requestId) {  // we never ask
    YUL_LOG(4) << owner_
               << ": Received DisplayImageUpdate with unrecognized requestId=" << message.requestId
               << "; ignoring";
    return;
  }
  if (message.resultCode != ResultCode::Ok) {
    YUL_LOG(4) << owner_ << ": DisplayImageUpdate failure resultCode=" << message.resultCode
               << " for registrationId=" << message.contactRegId;
    return;
  }
  core_.counter.notificationReceived();
  const auto contact = data::Contact::byRegistrationId(core_.db, message.contactRegId);
  if (!data::Contact::markAvatarDirty(core_.db, contact.id, true, {}, {})) return;
  core_.bus.dropAvatarDownload(message.contactRegId);
  core_.uiMessenger.profile->updateContactAvatar(
      message.contactRegId, message.displayImageContentType.value_or(""),
      message.displayImageContent.value_or(""), message.displayImageHash.value_or(""), {}, {});
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_
             << ": Failed to process DisplayImageUpdate for registrationId=" << message.contactRegId
             << ": " << error.what();
}

}  // namespace kmx::core
