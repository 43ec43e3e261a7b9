/*
 * Polls the server for news about the shop front and the attachment menu, and expires the stored
 * documents when there is some. startUpdateCheck() passes the time of the last request to
 * updateCheck_, prv_sendUpdateCheck() sends the question and schedules the next one, and
 * prv_onUpdateCheckResponse() writes the answer to state_ and may schedule again with a new
 * interval. The request parameters must be set before polling can start. The time of the last
 * request and the interval are kept in state_, which all three steps read or update.
 */
#include <charconv>

#include "ports/ui/message_sender.h"
#include "runtime/http/logged_url.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "services/goods/content.h"
#include "services/web.h"
#include "store/profile/event_flags.h"

// Asks now and then whether the documents have changed before they expire.
namespace kmx::core::goods {
namespace {

namespace parser = yul::json::parser;
using Seconds = PollTimer::Seconds;

// What one answer says. A document can have changed without being new, so the two are kept apart:
// the first expires the stored copy, the second also raises the flag for the shop.
struct News {
  data::VirtualGoodsUpdates::Changes changes;
  bool isNewInShop = false;
};

std::string hoursMinutesSeconds(Seconds duration) {
  // Hours don't wrap at a day: 3725 seconds give 1, 2 and 5, and 90000 seconds give 25, 0 and 0.
  const std::chrono::hh_mm_ss time(duration);
  return yul::string::printed(time.hours().count(), ':', time.minutes().count(), ':',
                              time.seconds().count());
}

// As much as can be read.
News readNews(const Response& response) {
  // Lives outside the try block, so that what was read before a parse error is still returned. If
  // "shop" is read and the next element is broken, the shop front still expires.
  News news;
  try {
    bool sawShop = false, sawMenu = false;
    for (const auto element : parser::Object(response.entity).get("contentChange").asArray()) {
      const auto document = element.asObject();
      const std::string id = document.get("id").asString();
      const bool isNew = document.get("newContent").asBool();
      const bool isChanged = document.get("changedContent").asBool();
      const bool isShop = id == "shop";
      if (!isShop && id != "attachmentMenu") {
        YUL_LOG(4) << logName << ": Ignoring unknown content element id=" << id;
        continue;
      }
      (isShop ? sawShop : sawMenu) = true;
      if (!isNew && !isChanged) continue;
      (isShop ? news.changes.expireShopFront : news.changes.expireAttachments) = true;
      // Reached when the content is new or changed, so a shop that has merely changed expires
      // without counting as new.
      if (isShop) news.isNewInShop = isNew;
      YUL_LOG(5) << logName << ": Server indicated there is updated "
                 << (isShop ? "ShopFront" : "Attachments") << " content available";
    }
    if (!sawShop || !sawMenu) {
      YUL_LOG(4) << logName << ": Received unexpected content updated response; missing 'shop' "
                 << "and/or 'attachmentMenu' elements from contentChange JSON \n"
                 << web::entityOf(response);
    }
  } catch (const parser::exception& error) {
    YUL_LOG(4) << logName << ": Ignoring error parsing content updated " << response
               << " entity as JSON: " << error.what();
  }
  return news;
}

}  // namespace

void Content::startUpdateCheck() {
  if (parameters_.empty()) {
    YUL_LOG(7) << logName << ": Can't start polling for content updates; "
               << "required URL request parameters have not been set";
    return;
  }
  updateCheck_.pollWhenDue(state_.lastRequestTime(), Seconds(state_.minCheckInterval()));
}

void Content::prv_sendUpdateCheck() {
  const std::string url = urlPrefix_ + "contentChange?" + parameters_ +
                          prv_timestampItem("&shop=", state_.shopFront()) +
                          prv_timestampItem("&attachmentMenu=", state_.attachments());
  if (!pro_get(url, std::bind_front(&Content::prv_onUpdateCheckResponse, this))) {
    YUL_LOG(2) << logName << ": Unable to send content update check; Can't send GET "
               << yul::http::loggedUrl(url) << "; will retry later";
    return;
  }
  // The time of sending is stored, not that of the answer, so a check that gets no answer counts
  // too. If it can't be stored, the check is still under way and the next one is scheduled.
  if (!state_.update({.lastRequestTime = data::now()})) {
    YUL_LOG(3) << logName << ": Unable to record time content update check was sent; ignoring";
  }
  // Scheduled now and not on the answer, so that polling goes on when the answer is missing or
  // unsuccessful.
  updateCheck_.schedule(Seconds(state_.minCheckInterval()));
}

void Content::prv_onUpdateCheckResponse(const Response& response) {
  if (response.status != 200) {
    YUL_LOG(4) << logName << ": Ignoring unsuccessful " << response << " for content update check";
    return;
  }
  auto [changes, isNewInShop] = readNews(response);
  const Seconds interval = prv_intervalIn(response);
  // Set only when the interval differs from the stored one, which the end of this function uses to
  // decide whether to schedule again.
  if (interval.count() != state_.minCheckInterval()) changes.minCheckInterval = interval.count();
  // Must succeed before the flag is set and the user interface told; otherwise the shop would be
  // shown as new while its old copy hadn't expired.
  if (!state_.update(changes)) {
    YUL_LOG(3) << logName << ": Unable to apply updates controlling the content update check; "
               << "will re-try on next scheduled check";
    return;
  }
  using Flags = data::ProfileEventFlags;
  if (isNewInShop && Flags::set(core_.db, Flags::ShopFront, true)) {
    core_.ui.sendGlobalFlag("hasNewShopFront", true);
  }
  // The next check was already scheduled with the old interval when this one was sent. The
  // parameters are tested again because time has passed since then.
  if (changes.minCheckInterval && !parameters_.empty()) updateCheck_.schedule(interval);
}

Seconds Content::prv_intervalIn(const Response& response) const {
  const std::string text = response.headers.get("X-KMX-Goods-Refresh");
  if (text.empty()) {
    YUL_LOG(4) << logName
               << ": No content update check interval specified; using configured maximum of "
               << hoursMinutesSeconds(options_.maxUpdateCheckInterval) << " H:M:S";
    return options_.maxUpdateCheckInterval;
  }
  // Gets a value only if from_chars() succeeds, so it is read after that test.
  std::int32_t minutes;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, minutes);
  // The whole text must be a number: "90" passes 5400 seconds to admit(), while "90m", " 90" or a
  // number too big for 32 bits leaves the stored interval in force.
  if (error == std::errc() && rest == end) return updateCheck_.admit(Seconds(minutes) * 60);
  YUL_LOG(3) << logName << ": Ignoring invalid content update check interval; "
             << "received X-KMX-Goods-Refresh header value=" << text;
  return Seconds(state_.minCheckInterval());
}

}  // namespace kmx::core::goods
