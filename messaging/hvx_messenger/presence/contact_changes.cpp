#include <array>

#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/presence/contact_news.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/chats/chat_messages.h"
#include "protocol/contacts/notifications.h"
#include "protocol/packet_info.h"
#include "runtime/log/log.h"
#include "store/messages/news/recent_update.h"
#include "store/profile/event_flags.h"
#include "store/profile/profile.h"

namespace kmx::core {

using namespace yul::yul_im;

void ContactNews::receiveChangeInfoBlob(const EnvelopeIn& envelope, const ChangeInfoBlob& message,
                                        const data::Pin& from) try {
  if (!prv_fitsPacket(envelope, message, from)) return;
  GetUserOptions options(&envelope);
  options.create = false;
  options.displayName = message.displayName;
  options.feedId = message.feedId;
  if (message.clientVersion) options.clientVersion = *message.clientVersion;
  core_.users.getUser(from, options);
  owner_.contactList->processContactListRequests();
} catch (const data::not_found&) {
  YUL_LOG(4) << owner_ << ": Ignoring ChangeInfoBlob from unknown user " << from;
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't process ChangeInfoBlob from " << from << ": " << error.what();
}

// Whether it says the same of its sender as the relay and the packet do.
bool ContactNews::prv_fitsPacket(const EnvelopeIn& envelope, const ChangeInfoBlob& message,
                                 const data::Pin& from) const try {
  const auto* info = envelope.packetInfo;
  const auto id = envelope.registrationId();
  if (const data::Pin pin(message.pin); pin != from) {
    YUL_LOG(4) << owner_ << ": ChangeInfoBlob pin=" << pin
               << " does not match HVX from Pin=" << from << "; refusing to process "
               << message.name();
  } else if (id && message.registrationId && id != message.registrationId) {
    YUL_LOG(4) << owner_
               << ": Ignoring msg with mismatched regIds. Msg: " << *message.registrationId
               << ", PacketInfo: " << *info;
  } else if (info && message.clientVersion && message.clientVersion != info->clientVersion) {
    YUL_LOG(4) << owner_
               << ": Ignoring msg with mismatched versions. Msg: " << *message.clientVersion
               << ", PacketInfo: " << *info;
  } else {
    return true;
  }
  return false;
} catch (const yul::pin::invalid_pin& error) {
  YUL_LOG(4) << owner_ << ": Can't process pin field in ChangeInfoBlob from " << from << ": "
             << error.what();
  return false;
}

void ContactNews::receiveLike(const EnvelopeIn&, const Like& message,
                              const data::ContactWithPin& from) try {
  using Flags = data::ProfileEventFlags;
  const std::array change{data::RecentUpdate::likeIncoming(core_.db, message.feedId, from.user.id,
                                                           message.isLiked, data::now())};
  kmxds::sendList(core_.ui, kmxds::ListMessage::listChange, kmxds::list::recentUpdate, change);
  if (!message.isLiked) return;
  if (Flags::set(core_.db, Flags::Update, true)) core_.ui.sendGlobalFlag("hasNewUpdate", true);
  if (Flags::set(core_.db, Flags::FeedNotification, true)) {
    core_.ui.sendGlobalFlag("hasNewFeedNotification", true);
  }
} catch (const yul::db::db_error& error) {
  constexpr int uniqueConstraint = 2067;
  if (error.code == uniqueConstraint) {
    YUL_LOG(4) << owner_ << ": Ignoring Like from " << from.user << ": Like already exists";
  } else {
    YUL_LOG(2) << owner_ << ": Unable to process Like from " << from.user << ": " << error.what();
  }
}

}  // namespace kmx::core
