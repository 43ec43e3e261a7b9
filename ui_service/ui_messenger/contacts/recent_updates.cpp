#include "ui_service/ui_messenger/contacts/recent_updates.h"

#include <array>

#include "ports/relay/yul_im_sender.h"
#include "protocol/chats/chat_messages.h"
#include "store/apps/app.h"
#include "store/people/blocking.h"
#include "store/people/contact.h"
#include "store/profile/event_flags.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using data::ProfileEventFlags;
using data::RecentUpdate;

namespace {

bool isBlocked(db::MasterDb& db, const data::UserUri& user, const RecentUpdate::New& update) {
  using Block = data::UserBlockedItem::Type;
  const auto has = [&](Block::type block, std::optional<std::int64_t> pcid = {}) {
    return data::UserBlockedItem::exists(db, user, block, pcid);
  };
  if (update.pcid && (data::App::isRecentUpdatesBlocked(db, *update.pcid) ||
                      has(Block::RecentUpdateApp, update.pcid))) {
    return true;
  }
  switch (update.type) {
    case RecentUpdate::Type::DisplayName:
      return has(Block::RecentUpdateDisplayName);
    case RecentUpdate::Type::PersonalMessage:
      return has(Block::RecentUpdatePersonalMessage);
    case RecentUpdate::Type::NowPlayingMessage:
      return has(Block::NowPlaying);
    case RecentUpdate::Type::Avatar:
      return has(Block::RecentUpdateAvatar);
    case RecentUpdate::Type::Protected:
      return has(Block::All);
    default:
      return false;
  }
}

struct ReadMark {
  void toJson(data::JsonWriter& element) const { element.add("id", id).add("read", true); }

  std::int64_t id;
};

}  // namespace

void RecentUpdates::broadcast(const RecentUpdate::New& update) try {
  if (suppressions_) {
    YUL_LOG(7) << owner_ << ": Not broadcasting recent update to KMXDS clients for contactId="
               << update.contactId.value_or(0) << " because updates are globally suppressed";
    return;
  }
  auto& db = core_.db;
  const auto user =
      update.contactId ? data::Contact::byId(db, *update.contactId).user.uri() : data::UserUri(0);
  if (isBlocked(db, user, update)) {
    YUL_LOG(6) << owner_ << ": Not broadcasting recent update type=" << update.type
               << " to KMXDS clients for User URI=" << user << " because updates are blocked";
    return;
  }
  sendList(core_.ui, ListMessage::listAdd, list::recentUpdate,
           std::array{RecentUpdate(db, update)});
  if (update.contactId && ProfileEventFlags::set(db, ProfileEventFlags::Update, true)) {
    core_.ui.sendGlobalFlag("hasNewUpdate", true);
  }
} catch (const DbError& error) {
  YUL_LOG(3) << owner_
             << ": Encountered database error while adding recent update: " << error.what();
}

void RecentUpdates::clearHasNewUpdate() try {
  if (!ProfileEventFlags::get(core_.db, ProfileEventFlags::FeedNotification) &&
      ProfileEventFlags::clearIfNone(core_.db, ProfileEventFlags::Update)) {
    core_.ui.sendGlobalFlag("hasNewUpdate", false);
  }
} catch (const DbError& error) {
  YUL_LOG(3) << owner_ << ": Unable to clear hasNewUpdate flag: " << error.what();
}

void RecentUpdates::markRecentUpdatesRead(const UiRequest& request) {
  std::vector<std::int64_t> ids;
  if (!RecentUpdate::markReadUpTo(core_.db, data::idMember(request.body), ids)) return;
  std::vector<ReadMark> marks;
  for (const auto id : ids) marks.push_back({id});
  sendList(core_.ui, ListMessage::listChange, list::recentUpdate, marks);
}

void RecentUpdates::clearRecentUpdates(const UiRequest& request) {
  std::vector<RecentUpdate> rest;
  if (RecentUpdate::removeUpTo(core_.db, request.body.get("id").asInt64()) &&
      RecentUpdate::loadAll(core_.db, rest)) {
    sendList(core_.ui, ListMessage::listAll, list::recentUpdate, rest);
  }
}

void RecentUpdates::updateFeedLike(const UiRequest& request) try {
  const auto id = data::idMember(request.body);
  const bool isLiked = request.body.get("isLiked").asBool();
  const auto change = RecentUpdate::likeOutgoing(core_.db, id, isLiked);
  data::User author(core_.db, change.userId);
  sendList(core_.ui, ListMessage::listChange, list::recentUpdate, std::array{change});
  core_.sender.send(yul::yul_im::Like(change.feedId, isLiked),
                    data::UserWithPin(author).user.address());
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to send Feed Like: " << error.what();
}

}  // namespace kmx::core
