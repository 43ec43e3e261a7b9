/*
 * Restores one chat within one transaction, which the constructor opens and finish commits.
 * takeMember collects what describes the chat until the list of users arrives; then the
 * conversation is found or created, and participants_ maps the ids in the backup to its
 * participants. takeMessage needs that conversation and drops messages without it. finish moves
 * the restored messages before the older ones, stores how far the run has come, commits and tells
 * the user interface. A chat destroyed before the commit leaves the database as it was.
 */
#include <algorithm>
#include <span>

#include "channels/store/channel_invitation.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/io/clock.h"
#include "services/backup/kept_messages.h"
#include "services/backup/restoring.h"
#include "store/messages/texts/call_event.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/text_message_context.h"
#include "store/profile/settings.h"
#include "store/query.h"

namespace kmx::core::backup {
namespace {

using data::Conversation;
using data::Participant;
using data::TextMessage;
using data::User;
using Type = TextMessage::Type;

Type::type typeOf(const parser::Object& message) {
  const parser::Value name = message.get("type").asValue();
  return name.text() == "ConfInvited" ? Type::ConfUserJoined : name.as<Type::type>();  // once so
}

data::Location::Fields placeOf(const parser::Object& message) {
  data::Location::Fields place;
  place.latitude = message.get("latitude").asString();
  place.longitude = message.get("longitude").asString();
  place.altitude = message.getOptionalString("altitude");
  place.accuracy = message.getOptionalString("accuracy");
  place.name = message.getOptionalString("name");
  place.street = message.getOptionalString("street");
  place.city = message.getOptionalString("city");
  place.state = message.getOptionalString("geostate");
  place.country = message.getOptionalString("country");
  place.postalCode = message.getOptionalString("postalCode");
  return place;
}

}  // namespace

RestoredChat::RestoredChat(Run& run, const RestoredUsers& users)
    : to_(run), users_(users), transaction_(to_.db) {}

// ---- The conversation and its participants

void RestoredChat::takeMember(const std::string& key, const parser::Node& value) {
  // Once the conversation is there, what describes it is settled: a later "subject" or "team" has
  // no effect, so "users" has to come after them.
  if (conversation_ || isSkipped_) return;
  const auto failure = to_.failureOf([&] {
    if (key == "externalId") externalId_ = value.asString();
    if (key == "conference") isConference_ = value.asBool();
    // An owner or invitor who wasn't restored counts as not given, whereas one such user in
    // "users" rejects the whole chat.
    if (key == "ownerId") owner_ = prv_user(value);
    if (key == "invitorId") invitor_ = prv_user(value);
    if (key == "subject") subject_ = value.asString();
    if (key == "team") isTeamChat_ = value.asBool();
    if (key == "users") prv_takeUsers(value.asArray());
  });
  if (!failure) return;
  YUL_LOG(3) << logName << ": Failed to restore conversation: " << *failure;
  isSkipped_ = true;
}

std::optional<User> RestoredChat::prv_user(const parser::Node& backupId) const {
  const auto id = users_.localId(backupId.asInt64());
  return id ? std::optional(User(to_.db, *id)) : std::nullopt;
}

// Collects all members before touching the conversation, so one user who wasn't restored leaves it
// as it is. Where this returns early, as for an existing conversation with a channelId,
// conversation_ stays empty, which makes takeMessage discard the messages and finish do nothing.
void RestoredChat::prv_takeUsers(const parser::Array& elements) {
  std::vector<Member> members;
  for (const parser::Node element : elements) {
    const parser::Node id = element.asObject().get("id");
    auto user = prv_user(id);
    if (!user) {
      YUL_LOG(3) << logName << ": Skipping conversation because it contains an invalid user";
      return;
    }
    members.push_back({id.asInt64(), std::move(*user), element.asObject()});
  }
  if (members.empty()) {
    YUL_LOG(3) << logName << ": Skipping conversation with no users";
  } else if (auto existing = prv_findExisting()) {
    if (existing->channelId) return;
    prv_join(*existing, members);
    prv_begin(std::move(*existing));
  } else if (auto created = prv_create(members)) {
    isCreated_ = true;
    prv_begin(std::move(*created));
  }
}

std::optional<Conversation> RestoredChat::prv_findExisting() const {
  try {
    // Thrown here so that a missing id and an id that isn't in the database take the same path:
    // both are logged and lead to prv_create.
    if (!externalId_) throw data::not_found("ExternalId not found");
    return Conversation::loadByExternalId(to_.db, *externalId_);
  } catch (const data::not_found& error) {
    YUL_LOG(7) << logName << ": Couldn't lookup existing conversation by externalId="
               << externalId_.value_or("<none>") << ": " << error.what();
    return {};
  }
}

// Who isn't in a conversation any more comes back as one who has left.
void RestoredChat::prv_join(const Conversation& conversation, const std::vector<Member>& members) {
  std::vector<Participant> present;
  if (!Participant::loadByConversation(to_.db, conversation.id, present)) {
    throw yul::db::db_error(to_.db.database().connection(),
                            "Unable to load participants for conversation");
  }
  for (const Member& member : members) {
    // Someone who is still a participant keeps the state he has now, whatever "active" says in the
    // backup.
    const auto found = std::ranges::find(present, member.user.id,
                                         [](const Participant& one) { return one.user.id; });
    const auto failure = to_.failureOf([&] {
      participants_.emplace(member.backupId,
                            found != present.end()
                                ? Participant::loadById(to_.db, found->id)
                                : Participant::addOrUpdate(to_.db, conversation, member.user,
                                                           Participant::State::Left));
    });
    if (!failure) continue;
    YUL_LOG(3) << logName << ": Cannot add userId=" << member.backupId
               << " from backup file as Left participant of existing " << conversation << ": "
               << *failure << "; none of their messages will be restored";
  }
}

std::optional<Conversation> RestoredChat::prv_create(std::vector<Member>& members) {
  if (!isConference_) {
    std::unique_ptr<Participant> party;
    // A chat of two is looked up by the other person, so only the first member counts, and the
    // call may return a chat that already has messages.
    auto chat = Conversation::getOrCreateContactChat(to_.db, members.front().user, externalId_,
                                                     party, true);
    participants_.emplace(members.front().backupId, std::move(*party));
    return chat;
  }
  // Without an external id a conference isn't restored, as createConference needs one.
  if (!externalId_) return {};
  // User 0, the owner, stands in for an invitor who is missing or wasn't restored.
  if (!invitor_) invitor_.emplace(to_.db, 0);
  Conversation::ParticipantRef invitor;
  auto conference = Conversation::createConference(to_.db, *externalId_, *invitor_,
                                                   owner_ ? &*owner_ : nullptr, invitor);
  for (const Member& member : members) {
    const auto state = member.element.get("active").asBool() ? Participant::State::Active
                                                             : Participant::State::Left;
    participants_.emplace(member.backupId,
                          Participant::addOrUpdate(to_.db, conference, member.user, state));
  }
  conference.setSubject(subject_, false);
  if (isTeamChat_) conference.setTeamChat();
  return conference;
}

void RestoredChat::prv_begin(Conversation conversation) {
  // The writer leaves the owner out of "users", yet his messages carry the user 0 and need an
  // entry here to find their sender.
  participants_.emplace(0, Participant::addOrUpdateLocalUser(to_.db, conversation));
  // Counts the owner too: with two others from the backup the size is 3, and the chat becomes a
  // conference even if "conference" was false.
  if (participants_.size() > 2) conversation.makeConference();
  // Messages up to this ordinal were there before the restore; 0 means there were none, and finish
  // then needs no reordering.
  lastOldOrdinal_ = conversation.messageCount ? conversation.messageOrdinal : 0;
  conversation_ = std::move(conversation);
}

// ---- Its messages

bool RestoredChat::takeMessage(const parser::Node& element) {
  if (!conversation_) {
    YUL_LOG(3) << logName << ": Discarding a message without conversation";
    return false;
  }
  bool expires = false;
  if (const auto failure =
          to_.failureOf([&] { expires = prv_restoreMessage(element.asObject()); })) {
    std::string type = "unknown";
    // Only for the log: when the type itself is what can't be read, it stays "unknown".
    to_.failureOf([&] { type = element.asObject().get("type").asString(); });
    YUL_LOG(2) << logName << ": Invalid message of type " << type
               << " was unsuccessful: " << *failure;
  }
  return expires;
}

bool RestoredChat::prv_restoreMessage(const parser::Object& element) {
  const auto sender = participants_.find(element.get("user").asInt64());
  if (sender == participants_.end()) {
    YUL_LOG(3) << logName << ": Discarding a message from unknown participant";
    return false;
  }
  const Type::type type = typeOf(element);
  const auto content = element.getOptionalString("content");
  TextMessage::NewFields fields{.content = content};
  fields.expiryTimestamp = element.getOptionalInt64("expiryTime");
  fields.externalId = element.getOptional<std::int32_t>("externalId");
  fields.state = element.getOptional<TextMessage::State::type>("state");
  fields.timestamp = element.get("timestamp").asInt64();
  const auto now = std::chrono::floor<std::chrono::seconds>(yul::io::WallClock::certain());
  // A message that expires in this very second is gone already: at 1000, an expiry of 1000 is
  // dropped and one of 1001 kept.
  if (fields.expiryTimestamp && *fields.expiryTimestamp <= now.count()) {
    YUL_LOG(3) << logName << ": Discarding a message which had expired at "
               << *fields.expiryTimestamp;
    return false;
  }
  // The type is tested again because it comes from the document. ChannelParticipantLeft passes
  // isKept, so it is written to a backup but dropped here.
  if (!isKept(type) || type == Type::ChannelParticipantLeft) return false;

  // What the user did to others names them as its sender.
  if (type == Type::ConfUserJoined && fields.externalId) {
    fields.state = TextMessage::State::Sent;
    fields.forceOutbound = true;
  } else if (type == Type::ConfOutgoingInviteReq) {
    fields.forceOutbound = true;
  } else if (type == Type::ConfUserLeft) {
    fields.confUserLeftReason =
        element.get("userLeftReason").as<yul::yul_im::ConfLeaveReason::type>();
  }
  // The record is stored first, since the message refers to it by id. The checks that drop a
  // message come before, so a dropped one leaves no record behind.
  fields.foreignId = prv_restoreDetails(element, type, sender->second);
  TextMessage(to_.db, *conversation_, sender->second, type, fields);
  return fields.expiryTimestamp.has_value();
}

// The id of the record that a message of this type refers to.
std::optional<std::int64_t> RestoredChat::prv_restoreDetails(const parser::Object& element,
                                                             Type::type type,
                                                             const Participant& sender) {
  using data::CallEvent;
  using Context = data::TextMessageContext;
  const bool incoming = sender.user.id != 0;
  switch (type) {
    case Type::Location:
      return data::Location::insert(to_.db, placeOf(element)).id;
    case Type::CallEvent:
      return CallEvent(to_.db, sender, element.get("eventType").as<CallEvent::EventType::type>(),
                       element.get("callType").as<CallEvent::CallType::type>(), incoming,
                       element.find("secure").has_value(), element.get("message").asString(),
                       element.getOptional<std::int32_t>("duration"), data::now())
          .id;
    case Type::ChannelInvitation:
      return data::ChannelInvitation::create(to_.db, element.get("channelExternalId").asString(),
                                             element.get("inviteExternalId").as<std::int32_t>(),
                                             element.getOptionalString("caption"), incoming)
          .id;
    case Type::TextWithContext: {
      const auto kind = element.get("contextType").as<Context::Type::type>();
      // Kinds from RealtimeLocation on carry a JSON object as their message, so it is required and
      // parsed; the lower ones have plain text that may be missing.
      return kind < Context::Type::RealtimeLocation
                 ? Context(to_.db, kind, element.getOptionalString("message")).id
                 : Context(to_.db, kind, parser::Object(element.get("message").asString())).id;
    }
    default:
      return {};
  }
}

// ---- The end

void RestoredChat::finish(std::int64_t number) {
  if (!conversation_) return;  // what was begun of it is rolled back
  // With &= one chat that fails to commit keeps isComplete false to the end, and readDocument
  // throws then.
  to_.isComplete &= data::succeeds(logName, ": Could not commit conversation:", [&] {
    // A chat without an external id is hidden before it is loaded again, so that isHidden tells so
    // below and it isn't shown.
    if (!externalId_ && !Conversation::hide(to_.db, conversation_->id)) {
      throw yul::db::db_error("can't hide it");
    }
    const auto restored = Conversation::loadById(to_.db, conversation_->id, true);
    if (lastOldOrdinal_) prv_putRestoredFirst(restored.messageOrdinal);
    // Only a run that has lost nothing may go on after the process was killed.
    data::DataBackup::update(
        to_.db, {.restoredChats = to_.isComplete ? std::optional(number) : std::nullopt});
    // The number of chats is written in the same transaction, so a killed run has left either both
    // the chat and its number or neither. The user interface is told after the commit, and so not
    // of a chat that was rolled back.
    transaction_.commit();
    if (restored.isHidden()) return;
    sendList(to_.ui, isCreated_ ? kmxds::ListMessage::listAdd : kmxds::ListMessage::listChange,
             kmxds::list::conversation, std::span(&restored, 1));
  });
}

// Ordinals must stay unique while they move, so all first go beyond the greatest.
void RestoredChat::prv_putRestoredFirst(std::uint64_t lastOrdinal) {
  const auto move = [&](std::int64_t above, std::int64_t upTo, std::int64_t by) {
    db::Query(to_.db,
              "update TextMessages set Ordinal = Ordinal + @by"
              " where ConversationId = @id and Ordinal > @above and Ordinal <= @upTo")
        .bind("@by", by)
        .bind("@id", conversation_->id)
        .bind("@above", above)
        .bind("@upTo", upTo)
        .run();
  };
  const std::int64_t all = lastOrdinal, old = lastOldOrdinal_;
  // With 3 old messages and 2 restored ones, old is 3 and all is 5. The first step turns 1 to 5
  // into 6 to 10, the second brings the old 6 to 8 down to 3 to 5, the third the restored 9 and 10
  // to 1 and 2. Each step goes to numbers that are free by then, and the greatest ordinal is still
  // 5.
  move(0, all, all);
  move(all, all + old, -old);
  move(all + old, 2 * all, -all - old);
}

}  // namespace kmx::core::backup
