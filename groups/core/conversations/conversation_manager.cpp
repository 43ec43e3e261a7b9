#include "groups/core/conversations/conversation_manager.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/chat/chat_manager.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/conversations/conversation_upgrades.h"
#include "groups/core/conversations/message_expiry.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/receiving/received_record.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::Group;
using database::Record;
using Conversation = ConversationManager::Conversation;
using To = sync::GroupSyncSender::To;

constexpr std::uint32_t maxConversations = 100;  // in a group

std::string metadataOf(const std::string& conversation) {
  return tables::messagesMetadata + conversation;
}

}  // namespace

ConversationManager::ConversationManager(Neighbours neighbours)
    : core_(neighbours),
      expiry(std::make_unique<MessageExpiry>(*this, core_)),
      upgrades(std::make_unique<ConversationUpgrades>(*this, core_)) {}

ConversationManager::~ConversationManager() = default;

// Finding

Conversation ConversationManager::prv_load(const Group& group, database::ConversationData row,
                                           bool canDelete) {
  return {core_.db, core_.typing, core_.profile, std::move(row), group.isProtected(), canDelete};
}

std::optional<Conversation> ConversationManager::prv_find(const Group& group,
                                                          const std::string& name) {
  auto row = core_.db.getConversationData(group.id(), name);
  if (!row) return {};
  return prv_load(group, std::move(*row),
                  core_.db.countConversationsInGroup(group.id()) > 1 && group.isAdmin());
}

std::optional<Conversation> ConversationManager::getConversation(std::uint32_t groupId,
                                                                 const std::string& name) {
  constexpr char operation[] = "::getConversation: ";
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << operation << "cannot find group id=" << groupId;
    return {};
  }
  auto known = prv_find(*group, name);
  if (!known) {
    YUL_LOG(2) << logName << operation << "cannot find conversation";
    YUL_LOG(6) << logName << operation << "name=" << name;
  }
  return known;
}

std::optional<Conversation> ConversationManager::getConversation(const std::string& uri) {
  const auto [groupId, name] = utils::parseConversationUri(uri, core_.db.makeIdGetter());
  return groupId ? getConversation(groupId, name) : std::nullopt;
}

bool ConversationManager::listConversations(std::uint32_t groupId,
                                            std::vector<Conversation>& conversations,
                                            bool expireFirst,
                                            const std::vector<std::string>& labels) {
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << "::listConversations: cannot find group id=" << groupId;
    return false;
  }
  std::vector<database::ConversationData> rows;
  if (!core_.db.readConversations(rows, groupId, labels)) return false;
  const auto count = labels.empty() ? rows.size() : core_.db.countConversationsInGroup(groupId);
  for (auto& row : rows) {
    conversations.push_back(prv_load(*group, std::move(row), count > 1 && group->isAdmin()));
    if (expireFirst) expiry->deleteExpiredMessages(conversations.back(), utils::certainNowMs());
  }
  return true;
}

bool ConversationManager::listAllConversations(std::vector<Conversation>& conversations) {
  std::vector<std::uint32_t> groupIds;
  bool isWhole = core_.db.readGroupIds(groupIds);
  for (const auto groupId : groupIds) isWhole &= listConversations(groupId, conversations);
  return isWhole;
}

std::optional<Group> ConversationManager::getGroup(const Conversation& conversation,
                                                   const utils::LogPrefix& at) {
  auto group = core_.db.readGroup(conversation.groupId());
  if (!group) at.fail("unable to find group with id ", conversation.groupId());
  return group;
}

// Creating

std::optional<Conversation> ConversationManager::createConversation(const Group& group,
                                                                    const std::string& name,
                                                                    const Request& request,
                                                                    bool addAllMembers) {
  auto conversation = prv_addConversation(group, name, maxConversations);
  if (!conversation) return {};
  try {
    auto queue = core_.syncSender.createSyncQueue(group);
    queue.addCreateTable(tables::messagesOf(name), false);
    queue.addCreateTable(tables::contextsOf(name), false);
    queue.add(metadataOf(name), Record(keys::ttl, utils::toString(conversation->ttl())));
    if (addAllMembers) queue.addAllMembers();
    queue.process();
  } catch (const sync::exception&) {
    YUL_LOG(2) << logName << "::createConversation: could not send group conversation for" << group;
  }
  prv_report(group, *conversation, core_.profile.pin);
  prv_announceConversation(group, *conversation, request);
  return conversation;
}

std::optional<Conversation> ConversationManager::getOrCreateConversation(const Pin& creator,
                                                                         const std::string& table,
                                                                         std::uint32_t groupId) {
  constexpr char operation[] = "::getOrCreateConversation: ";
  const std::string name = Conversation::stripContextPrefix(table);
  if (name == table) {
    YUL_LOG(2) << logName << operation << "Couldn't parse conversationName from tableName";
    YUL_LOG(6) << logName << operation << "tableName=" << table;
    return {};
  }
  const auto group = core_.db.readGroup(groupId);
  if (!group) return {};
  if (auto known = prv_find(*group, name)) return known;
  // Several members may have begun the last one at the same time.
  auto conversation = prv_addConversation(*group, name, 2 * maxConversations);
  if (!conversation) {
    YUL_LOG(2) << logName << operation << "Unable to create conversation for groupId=" << groupId;
    return {};
  }
  if (creator != core_.profile.pin) prv_report(*group, *conversation, creator);
  prv_announceConversation(*group, *conversation, {});
  return conversation;
}

std::optional<Conversation> ConversationManager::prv_addConversation(const Group& group,
                                                                     const std::string& name,
                                                                     std::uint32_t most) {
  constexpr char operation[] = "::createConversation: ";
  if (name.empty()) {
    YUL_LOG(2) << logName << operation << "Can't create conversation with empty name.";
    return {};
  }
  if (core_.db.countConversationsInGroup(group.id()) >= most) {
    YUL_LOG(3) << logName << operation << "There are too many conversations in " << group;
    return {};
  }
  if (!Conversation::createUniqueLabel(core_.db, group.id(), name)) {
    YUL_LOG(2) << logName << operation << "Couldn't create conversation. error:"
               << "Can't create db entry";
    YUL_LOG(6) << logName << operation << "name=" << name;
    return {};
  }
  for (const auto& table : {metadataOf(name), tables::localMessages + name}) {
    if (!core_.db.tableExists(group.id(), table)) core_.db.createTable(group.id(), table);
  }
  return getConversation(group.id(), name);
}

void ConversationManager::prv_announceConversation(const Group& group,
                                                   const Conversation& conversation,
                                                   const Request& request) {
  // The one that was alone can be deleted now, too.
  std::vector<Conversation> all;
  if (conversation.canDelete() && listConversations(group.id(), all) && all.size() == 2)
    sendConversationChange(all[all[0].id() == conversation.id()], {.canDelete = true});
  core_.ui.sendList(ListKind::listAdd, conversation, group.uri(), request);
}

void ConversationManager::prv_report(const Group& group, const Conversation& conversation,
                                     const Pin& member) {
  core_.emitter.conversationEvent(metrics::Emitter::Event::ChatCreate, member.text(), group.id(),
                                  group.isProtected(), group.displayName(), conversation.name(), {},
                                  {});
}

// Deleting: the members are told a time, the epoch. One who has later messages keeps these.

bool ConversationManager::handleDeleteConversationRequest(const std::string& uri) {
  constexpr char operation[] = "::handleDeleteConversationRequest: ";
  const auto conversation = getConversation(uri);
  if (!conversation) {
    YUL_LOG(2) << logName << operation << "Couldn't find conversation";
    YUL_LOG(6) << logName << operation << "uri=" << uri;
    return false;
  }
  const auto group = core_.db.readGroup(conversation->groupId());
  if (!group) return false;
  if (!conversation->canDelete()) {
    YUL_LOG(3) << logName << operation << "not allowed to delete conversation";
    return false;
  }
  const auto latest = core_.db.getLatestChatRecord(conversation->id());
  const std::uint64_t epoch = latest ? latest->time + 1 : utils::nowMs();
  return core_.syncSender.processRecord(group->id(), metadataOf(conversation->name()),
                                        Record(keys::epoch, utils::toString(epoch)),
                                        sync::OpType::Send, To::AllMembers) &&
         prv_deleteConversation(*group, *conversation);
}

bool ConversationManager::handleIncomingDeleteConversationMessage(const sync::ReceivedRecord& in) {
  constexpr char operation[] = "::handleIncomingDeleteConversationMessage: ";
  const auto group = core_.db.readGroup(in.groupId);
  if (!group || !in.record.text()) return false;
  const std::string name = Conversation::stripContextPrefix(in.table);
  // If it stayed, it would be passed on, and delete a later conversation of this name.
  core_.db.deleteConversationEpoch(in.groupId, tables::messagesOf(name));
  auto conversation = getConversation(in.groupId, name);
  if (!conversation) {
    YUL_LOG(2) << logName << operation << "Couldn't find conversation";
    YUL_LOG(6) << logName << operation << "name=" << in.table;
    return false;
  }
  const std::uint64_t epoch = std::min(utils::hexToUint64(*in.record.text()), forever);
  core_.chats.cleanupContextMessages(*conversation, epoch);
  core_.db.deleteExpiredChatRecords(conversation->id(), epoch);
  if (!conversation->refreshMessageCount()) {
    // A count that fails is 0 too, and must not cost the later messages.
    std::vector<database::ChatRecord> later;
    return core_.db.getChatRecordsAfter(later, conversation->id(), epoch) &&
           prv_deleteConversation(*group, *conversation);
  }

  loadLatestMsg(*conversation);
  expiry->updateNextExpiry(*conversation);
  saveConversationData(*conversation);
  sendConversation(*conversation);
  core_.chats.ordering->sendGroupMessageListAll(*conversation);
  expiry->deletePhotosMessages(*conversation, {.before = epoch});
  return true;
}

bool ConversationManager::prv_deleteConversation(const Group& group,
                                                 const Conversation& conversation) {
  const auto failed = [&](const char* what) {
    YUL_LOG(2) << logName << "::prv_deleteConversation: unable to delete conversation " << what
               << " in group " << group;
    return false;
  };
  const std::string& name = conversation.name();
  core_.chats.cleanupContextMessages(conversation, forever);
  expiry->deletePhotosMessages(conversation, {});
  {
    yul::db::Transaction transaction(core_.db.database(), true);
    if (!core_.db.deleteGroupTable(group.id(), metadataOf(name))) return failed("metadata");
    if (!core_.db.deleteGroupTable(group.id(), tables::localMessages + name))
      return failed("internal data");
    if (!core_.db.deleteConversations(group.id(), name)) return failed("unique label");
    transaction.commit();
  }
  core_.ui.sendList(ListKind::listRemove, conversation, group.uri());
  core_.notifications.removeConversationSplat(group, conversation.uri());
  std::vector<Conversation> rest;
  if (listConversations(group.id(), rest) && rest.size() == 1 && group.isAdmin())
    sendConversationChange(rest[0], {.canDelete = false});
  expiry->scheduleExpiryTimer();
  return true;
}

// How long messages stay

bool ConversationManager::handleEditConversationOptionsRequest(
    const std::string& uri, Conversation::KeepMessagesFor keepMessagesFor) {
  constexpr char operation[] = "::handleEditConversationOptionsRequest: ";
  auto conversation = getConversation(uri);
  const auto group = conversation ? core_.db.readGroup(conversation->groupId()) : std::nullopt;
  if (!group) return false;
  if (conversation->ttlIndex() == keepMessagesFor) return true;
  YUL_LOG(7) << logName << operation << "keepMessagesFor=" << keepMessagesFor;
  conversation->setTtlIndex(keepMessagesFor);
  if (!prv_updateTtl(conversation->row(), conversation->ttl(), group->isAdmin())) {
    YUL_LOG(2) << logName << operation << "Failed to update the TTL in the DB for conversation ";
    return false;
  }
  expiry->updateNextExpiry(*conversation);
  sendConversationChange(*conversation, {.ttl = conversation->ttl()});
  return true;
}

void ConversationManager::handleIncomingEditConversationOptionsMessage(
    const sync::ReceivedRecord& in) {
  constexpr char operation[] = "::handleIncomingEditConversationOptionsMessage: ";
  const auto group = core_.db.readGroup(in.groupId);
  if (!group || !in.record.text()) return;
  YUL_LOG(6) << logName << operation << "Received record with .TTL value of (as hex string): "
             << utils::escape(*in.record.text());
  auto conversation = getOrCreateConversation(in.record.pinAuthor, in.table, in.groupId);
  if (!conversation) {
    YUL_LOG(2) << logName << operation << "Unable to find conversation for groupId=" << in.groupId;
    return;
  }
  const auto ttl = prv_parseTtl(in.record);
  if (!ttl) {
    YUL_LOG(3) << logName << operation << "Unable to read ttl from record";
    return;
  }
  if (!core_.db.updateConversationTtl(conversation->id(), *ttl)) return;
  conversation->setTtl(*ttl);
  expiry->updateNextExpiry(*conversation);
  prv_report(*group, *conversation, in.record.pinAuthor);
  sendConversationChange(*conversation, {.ttl = ttl});
}

// No screen offers less than a day, and a moment would delete all messages at once.
std::optional<std::uint64_t> ConversationManager::prv_parseTtl(const Record& record) {
  constexpr std::uint64_t day = 86400000;
  const std::uint64_t ttl = record.text() ? utils::hexToUint64(*record.text()) : 0;
  return ttl ? std::optional(std::clamp(ttl, day, forever)) : std::nullopt;
}

bool ConversationManager::prv_updateTtl(const database::ConversationData& row, std::uint64_t ttl,
                                        bool tellMembers) {
  return core_.db.updateConversationTtl(row.conversationId, ttl) &&
         core_.syncSender.processRecord(
             row.groupId, metadataOf(row.name), Record(keys::ttl, utils::toString(ttl)),
             sync::OpType::Update, tellMembers ? To::AllMembers : To::Nobody);
}

// The summary

void ConversationManager::loadLatestMsg(Conversation& conversation) {
  constexpr char operation[] = "::loadLatestMsg: ";
  if (!conversation.refreshMessageCount()) {
    YUL_LOG(6) << logName << operation << "No available messages";
    return conversation.setLatestMessage("", 0, "");
  }
  // One that is dated in the future would be the latest for years.
  auto row = core_.db.getLatestChatRecord(conversation.id(), utils::nowMs());
  if (!row) row = core_.db.getLatestChatRecord(conversation.id());
  if (row) {
    conversation.setLatestMessage(row->message, row->time, row->key);
  } else {
    YUL_LOG(6) << logName << operation << "Empty conversation";
  }
}

void ConversationManager::saveConversationData(const Conversation& conversation) {
  if (!core_.db.updateConversation(conversation.row()))
    YUL_LOG(3) << logName << "::saveConversationData: Can't write data to DB";
}

void ConversationManager::noteSentMessage(Conversation& conversation,
                                          const data::GroupMessage& message) {
  const auto& sent = message.common;
  conversation.setLatestMessage(sent.text, sent.timestamp, sent.recordKey);
  if (conversation.refreshMessageCount() == 1 &&
      core_.db.getChatRecordCount(conversation.id()) == 1) {
    expiry->updateNextExpiry(conversation);
  }
  saveConversationData(conversation);
}

void ConversationManager::sendConversationChange(const Conversation& conversation,
                                                 Conversation::Update update) {
  if (core_.profile.platform == Profile::Platform::Quillstone)
    return sendConversation(conversation);
  update.uri = conversation.uri();
  update.groupUri = Group::makeUri(conversation.groupId());
  core_.ui.sendList(ListKind::listChange, update, update.groupUri);
}

void ConversationManager::sendCanDelete(std::uint32_t groupId, bool isAdmin) {
  std::vector<Conversation> all;
  listConversations(groupId, all);
  for (const auto& conversation : all)
    sendConversationChange(conversation, {.canDelete = isAdmin && all.size() > 1});
}

void ConversationManager::sendConversation(const Conversation& conversation) {
  core_.ui.sendList(ListKind::listChange, conversation, Group::makeUri(conversation.groupId()));
}

}  // namespace kgx::core
