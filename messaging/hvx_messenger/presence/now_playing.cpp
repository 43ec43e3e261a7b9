/*
 * Keeps the track that each contact plays in his stored details and shows it in the UI. A new
 * track replaces the old one and its timer; a stop notification or the timer clears the text.
 * There is at most one timer for a user id. If the local user doesn't want music updates, the
 * sender is also asked to stop sending them, but what he sent is still handled.
 */
#include "messaging/hvx_messenger/presence/now_playing.h"

#include <algorithm>

#include "messaging/hvx_messenger/presence/notice.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/os/text.h"
#include "store/people/blocking.h"
#include "store/people/emittable_user.h"
#include "store/profile/settings.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"

namespace kmx::core {

using data::Contact;
using yul::yul_im::NotificationDataBlob;
using Type = NotificationDataBlob::Type;

NowPlaying::~NowPlaying() {
  // The scheduled tasks hold a pointer to this object, so they must not outlive it.
  for (const auto& [userId, timer] : timers_) timer->cancel();
}

bool NowPlaying::receive(const NotificationDataBlob& message, Contact& from) {
  prv_sendSwiltOff(from);
  const auto& text = message.personalMessage;
  const bool isPlaying = message.type == Type::NowPlaying;
  // A repeated track leaves here with its timer untouched, so repeats don't prolong the display.
  if (isPlaying && (!text || text == from.user.details.nowPlayingMessage)) return false;
  if (data::UserBlockedItem::exists(core_.db, from.user.uri(),
                                    data::UserBlockedItem::Type::NowPlaying) ||
      !prv_show(from.user, isPlaying ? *text : "")) {
    // Nothing is shown, yet the answer is true; prv_apply then leaves without logging that no
    // update was required.
    return true;
  }

  const auto userId = from.user.id;
  const auto old = timers_.extract(userId);
  if (old) old.mapped()->cancel();
  if (!isPlaying) {
    YUL_LOG(5) << owner_ << ": Cancel any clear now playing message timer";
    return true;
  }
  // In milliseconds. No duration counts as 300000, five minutes; 1000 is raised to 5000, and two
  // hours, 7200000, are lowered to 3600000.
  const std::chrono::milliseconds delay(
      std::clamp<std::int64_t>(message.soundTrackDuration.value_or(300'000), 5000, 3'600'000));
  YUL_LOG(5) << owner_ << (old ? ": Cancel old timer and schedule" : ": Schedule a new")
             << " clear now playing message at " << yul::os::durationText(delay);
  // The task keeps the id rather than the user, who is only a reference here;
  // prv_clearNowPlayingMessage loads him again.
  timers_[userId] = core_.loop.schedule(
      [this, userId] { yul::guarded(owner_, [&] { prv_clearNowPlayingMessage(userId); }); },
      "Clear NowPlaying message", delay);

  data::RecentUpdate::New update{
      .contactId = from.id, .type = data::RecentUpdate::Type::NowPlayingMessage, .newData = text};
  if (message.pluginInfo) update.pcid = message.pluginInfo->pcid;
  core_.uiMessenger.recentUpdates->broadcast(update);
  return true;
}

bool NowPlaying::prv_show(data::User& user, const std::string& text) {
  Contact::Changes changes{data::ContactWithPin(user)};
  changes.nowPlayingMessage = text;
  if (!Contact::update(core_.db, changes)) return false;
  data::EmittableUser::emitContactChange(core_.ui, user.uri(), changes);
  return true;
}

void NowPlaying::prv_clearNowPlayingMessage(std::int64_t userId) try {
  timers_.erase(userId);
  data::User user(core_.db, userId);
  prv_show(user, "");
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't clear now playing message for contact with userId=" << userId
             << ": " << error.what();
}

// When the user doesn't want to hear of music, the contact is asked to be silent for a while.
void NowPlaying::prv_sendSwiltOff(Contact& to) {
  try {
    if (data::Globals::get(core_.db, data::Globals::receiveMusicUpdates)) return;
  } catch (const yul::db::db_error& error) {
    // If the setting can't be read, the contact isn't silenced.
    YUL_LOG(6) << owner_ << ": Could not get receiveMusicStatus global: " << error.what()
               << "; not sending SwiltOff to " << to;
    return;
  }
  const auto now = data::now();
  // One request per period is enough. Sent at 1000 with a period of 600, it stores 1600, and the
  // next may go at 1601.
  if (to.sentMediaUpdatesBlockedExpiry >= now) {
    YUL_LOG(6) << owner_ << ": Not sending SwiltOff to " << to
               << " since we sent it within expiry window";
    return;
  }

  const auto period = std::min<std::int64_t>(owner_.options.swiltOffPeriod.count(), UINT32_MAX);
  Notice notice(core_, Type::SwiltOff, yul::yul_im::NotificationSource::Client);
  // Periods above INT32_MAX turn negative here; the receiving side casts them back to unsigned.
  notice->swiltOffExpiry = static_cast<std::int32_t>(period);
  notice.send({to.user.address()});

  Contact::Changes changes{data::ContactWithPin(to.user)};
  changes.sentMediaUpdatesBlockedExpiry = now + period;
  if (Contact::update(core_.db, changes)) {
    YUL_LOG(5) << owner_ << ": Updated " << to << " for NotificationDataBlob";
  }
}

}  // namespace kmx::core
