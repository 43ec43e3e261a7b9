/*
 * Holds one conversation's row in memory and derives from it what the user interface and the
 * expiry timer need. Setters change only the row held here, while recalculateNextExpiry also
 * writes its result to the database. Times that messages stay are kept in milliseconds and mapped
 * to a fixed scale of named steps when shown or chosen. The static functions at the end work
 * without an object: they turn table names into conversation names and give a new conversation its
 * random label, from which its tag and URI are built.
 */
#include "groups/core/conversations/group_conversation.h"

#include <algorithm>

#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/conversations/typing_manager.h"
#include "groups/storage/database_manager.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/os/random.h"

namespace kgx::data {

namespace {

constexpr char logName[] = "KGX::data::GroupConversation";

constexpr std::uint64_t day = 86400000;
struct Step {
  std::string_view name;
  std::uint64_t ttl;
};
// A step's index is its KeepMessagesFor value, and its name is the text exchanged in JSON. The
// entries must stay in ascending order of ttl, because stepOf does a binary search on them.
constexpr Step scale[] = {{"1 day", day},        {"2 days", 2 * day},   {"3 days", 3 * day},
                          {"1 week", 7 * day},   {"2 weeks", 14 * day}, {"3 weeks", 21 * day},
                          {"1 month", 30 * day}, {"Forever", forever}};

// The longest that isn't longer, or the first.
std::size_t stepOf(std::uint64_t ttl) {
  // Ten days: the first longer step is "2 weeks" at index 4, so the result is 3, "1 week". For
  // half a day the first longer step is index 0, and the maximum turns -1 into 0, "1 day".
  return std::max(std::ranges::upper_bound(scale, ttl, {}, &Step::ttl) - 1 - scale,
                  std::ptrdiff_t{0});
}

void writeTyping(JsonWriter& element, const std::vector<std::string>& members) {
  auto list = element.addArray("groupConversationStartedTyping");
  for (const auto& uri : members) list.add(uri);
}

}  // namespace

std::optional<GroupConversation::KeepMessagesFor>
GroupConversation::convertProtocolStringToKeepMessagesFor(const std::string& name) {
  // Names must match exactly; unlike stepOf, nothing is rounded to a neighbouring step.
  const auto found = std::ranges::find(scale, name, &Step::name);
  if (found == std::end(scale)) return std::nullopt;
  const KeepMessagesFor step = found - scale;
  YUL_LOG(6) << logName << "::convertProtocolStringToKeepMessagesFor: "
             << "Converting " << name << " to " << step;
  return step;
}

// Fields left unset are omitted, so the receiver can tell "unchanged" from a new value. A typing
// list that is set but empty is still written, which says that nobody is typing now.
void GroupConversation::Update::toJson(JsonWriter& element) const {
  element.add("uri", uri).add("groupUri", groupUri);
  element.addOptional("canDelete", canDelete).addOptional("isUpdated", isUpdated);
  if (ttl) element.add("keepMessagesFor", scale[stepOf(*ttl)].name);
  if (typing) writeTyping(element, *typing);
}

GroupConversation::GroupConversation(database::DatabaseManager& db, core::TypingManager& typing,
                                     const core::Profile& profile, database::ConversationData row,
                                     bool isProtected, bool canDelete)
    : db_(&db),
      typing_(&typing),
      profile_(&profile),
      row_(std::move(row)),
      isProtected_(isProtected),
      canDelete_(canDelete) {
  // ttl() dereferences the optional without a check, so it must be filled here. Only a missing
  // value is replaced; a stored 0 stays 0.
  if (!row_.ttl) row_.ttl = database::ConversationData::standardTtl;
}

void GroupConversation::toJson(JsonWriter& element) const {
  const std::string uri = this->uri();
  // Text, time and id are shown together or not at all: a missing text or a time of 0 leaves all
  // three empty.
  const bool hasLatest = row_.latestMessage && row_.latestMessageTime.value_or(0);
  element.add("protectedMessageExpiryIsActive", isProtected_ && profile_->protectedMessageExpiry)
      .add("keepMessagesFor", scale[ttlIndex()].name)
      .add("generalDiscussion", isGeneralDiscussion())
      .add("uri", uri)
      .add("groupUri", utils::makeGroupUri(groupId()))
      .add("name", name())
      .add("canDelete", canDelete_)
      .add("isUpdated", db_->getNotification(uri, groupId()))
      .addQuoted("numMessages", row_.availableMessageCount.value_or(0))
      .addQuoted("latestChatId", row_.latestOrderId.value_or(0))
      .add("latestMessage", hasLatest ? *row_.latestMessage : "")
      .add("latestTimestamp", hasLatest ? utils::toSecondsString(*row_.latestMessageTime) : "")
      .add("latestMessageId", hasLatest ? row_.latestMessageId.value_or("") : "");
  writeTyping(element, typing_->getImtList(groupId(), uri));
}

GroupConversation::KeepMessagesFor GroupConversation::ttlIndex() const { return stepOf(ttl()); }

// The step is used directly as an index, so callers must pass one from 0 to 7, as ttlIndex and the
// conversion from a name return.
void GroupConversation::setTtlIndex(KeepMessagesFor step) { setTtl(scale[step].ttl); }

// The profile's value is in seconds and, when it is set and not 0, replaces the conversation's own
// ttl whether that is longer or shorter: 3600 gives 3600000 ms. Otherwise the own ttl applies,
// capped at forever so that comparisons with that constant work.
std::uint64_t GroupConversation::effectiveTtl() const {
  const std::uint64_t seconds = isProtected_ ? profile_->protectedMessageExpiry.value_or(0) : 0;
  return seconds ? seconds * 1000 : std::min(ttl(), forever);
}

void GroupConversation::recalculateNextExpiry() {
  // The value in memory changes even if the write below fails; the timer, however, goes by the
  // database.
  row_.nextExpiry = prv_calculateNextExpiry();
  if (db_->updateConversationNextExpiry(groupId(), name(), *row_.nextExpiry)) return;
  YUL_LOG(2) << logName
             << "::recalculateNextExpiry: Failed to update value in database for groupId="
             << groupId();
}

std::uint64_t GroupConversation::prv_calculateNextExpiry() const {
  constexpr char operation[] = "::calculateNextExpiry: ";
  const std::uint64_t ttl = effectiveTtl();
  // Single records can carry an expiry of their own, which counts only in protected groups.
  const std::uint64_t own =
      isProtected_ ? db_->getNextChatRecordExpiry(id()).value_or(forever) : forever;
  // When neither limit applies, the query for the oldest message is spared.
  if (ttl == forever && own == forever) return forever;
  const auto oldest = db_->getEarliestChatTimestamp(id());
  if (!oldest) {
    YUL_LOG(5) << logName << operation << "No records found, returning ForeverTtl.";
    return forever;
  }
  // The sum is taken only if it stays below forever, so it can't overflow. An oldest message at
  // 1000 with a ttl of 86400000 is due at 86401000, unless some record's own expiry is earlier. A
  // ttl of forever makes the difference 0, and then the own expiry alone decides.
  const std::uint64_t next = std::min(*oldest < forever - ttl ? *oldest + ttl : forever, own);
  YUL_LOG(5) << logName << operation << "Calculated expiry=" << next
             << " for groupId=" << groupId();
  YUL_LOG(6) << logName << operation << "Calculated expiry=" << next << " for groupId=" << groupId()
             << " convName=" << name();
  return next;
}

std::uint64_t GroupConversation::refreshMessageCount() {
  return row_.availableMessageCount.emplace(db_->getAvailableChatRecordCount(id()));
}

void GroupConversation::setLatestMessage(std::string text, std::uint64_t time, std::string key) {
  row_.latestMessage = std::move(text);
  row_.latestMessageTime = time;
  row_.latestMessageId = std::move(key);
  // A time of 0 stands for no message, which gets order id 0 without a query.
  row_.latestOrderId = time ? db_->getLatestChatRecordId(id(), true, false) : 0;
}

std::string GroupConversation::stripContextPrefix(const std::string& table) {
  // At most one prefix is removed, the first in this list that fits.
  for (const std::string_view prefix :
       {tables::messages, tables::messagesMetadata, tables::contexts}) {
    if (table.starts_with(prefix)) return table.substr(prefix.size());
  }
  return table;
}

std::optional<std::string> GroupConversation::createUniqueLabel(database::DatabaseManager& db,
                                                                std::uint32_t groupId,
                                                                const std::string& name) {
  constexpr char operation[] = "::createUniqueLabel: ";
  constexpr int attempts = 10;
  if (db.hasConversation(groupId, name)) {
    YUL_LOG(6) << logName << operation << "unique label already exists for groupId=" << groupId
               << ", convName=" << name;
    return {};
  }
  // Both bounds are inclusive, so labels run from 0 to 2147483647.
  std::uniform_int_distribution<std::uint32_t> draw(0, 0x7fffffff);
  for (int attempt = 0; attempt < attempts; ++attempt) {
    const std::string label = utils::toString(draw(yul::random::generator()));
    // A label in use and a failed insert each cost one attempt, so the loop ends after ten even if
    // the database keeps refusing.
    if (db.hasConversationUniqueLabel(label)) continue;
    if (db.addConversation(groupId, name, label)) return label;
    YUL_LOG(2) << logName << operation << "Error adding new uniqueLabel to database";
  }
  YUL_LOG(2) << logName << operation << "Could not create a unique label in " << attempts
             << " attempts";
  return {};
}

std::string GroupConversation::constructConversationTag(database::DatabaseManager& db,
                                                        std::uint32_t groupId,
                                                        const std::string& name) {
  // Existing rows must be looked up first, because createUniqueLabel returns nothing for a
  // conversation that already has one.
  if (auto tag = utils::constructConversationTag(groupId, name, db.makeGetter()); !tag.empty())
    return tag;
  if (const auto label = createUniqueLabel(db, groupId, name))
    return utils::makeConversationTag(groupId, *label);
  YUL_LOG(2) << logName << "::constructConversationTag: "
             << "Could not create conversationId for groupId=" << groupId;
  return {};
}

}  // namespace kgx::data
