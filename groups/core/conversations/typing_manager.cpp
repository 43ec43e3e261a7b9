#include "groups/core/conversations/typing_manager.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace kgx::core {

namespace {

constexpr char logName[] = "KGX::core::TypingManager";

}  // namespace

TypingManager::TypingManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

bool TypingManager::handleTypingStartedRequest(const utils::Uri& uri) {
  constexpr char operation[] = "::handleTypingStartedRequest: ";
  const auto conversation = core_.conversations.getConversation(uri.text());
  if (!conversation) {
    YUL_LOG(2) << logName << operation << "unable to find conversation " << uri;
    return false;
  }
  const std::string table = tables::messagesOf(conversation->name());
  YUL_LOG(6) << logName << operation << uri << ':' << table;
  auto queue = core_.syncSender.createSyncQueue(conversation->groupId());
  queue.add(tables::typing, database::Record(core_.profile.pin.text(), table), sync::OpType::Send);
  queue.sendOptions.noDeliveryConfirmation = true;
  queue.addAllMembers();
  queue.process();
  return true;
}

void TypingManager::handleImtListUpdate(std::uint32_t groupId, const Pin& member,
                                        const std::string& table) {
  constexpr char operation[] = "::handleImtListUpdate: ";
  const std::string name =
      table.starts_with(tables::messages) ? table.substr(sizeof tables::messages - 1) : "";
  YUL_LOG(6) << logName << operation << table << " conversationName=" << name << " pin=" << member
             << " groupId=" << groupId;
  const auto conversation = core_.conversations.getConversation(groupId, name);
  if (!conversation) {
    YUL_LOG(2) << logName << operation << "cannot locate conversation";
    return;
  }
  const std::string uri = conversation->uri();
  Typists& typists = typing_[uri];
  auto& timer = typists[member];
  if (timer) {
    YUL_LOG(6) << logName << operation << "pin already listed as typing";
    return;
  }
  if (typists.size() > 1)
    YUL_LOG(6) << logName << operation << "add pin=" << member << " to conversation=" << uri;
  timer = core_.loop.schedule(
      [this, uri, member] { yul::guarded(logName, [&] { cleanupImtList(uri, member, true); }); },
      "TypersCleanup", options.expiry);
  prv_sendChange(*conversation);
  YUL_LOG(7) << logName << prv_describe();
}

std::vector<std::string> TypingManager::getImtList(std::uint32_t groupId, const std::string& uri) {
  YUL_LOG(6) << logName << "::getImtList: " << uri << " groupId=" << groupId;
  std::vector<std::string> members;
  if (const auto typists = typing_.find(uri); typists != typing_.end()) {
    for (const auto& [member, timer] : typists->second)
      members.push_back(core_.contacts.getContactURI(groupId, member).text());
  }
  return members;
}

void TypingManager::cleanupImtList(const std::string& uri, const Pin& member, bool notify) {
  YUL_LOG(6) << logName << "::cleanupImtList: IMT cleanup for " << uri << " and pin " << member;
  const auto typists = typing_.find(uri);
  if (typists == typing_.end()) return;
  const auto typist = typists->second.extract(member);
  if (!typist) return;
  typist.mapped()->cancel();  // or it would cut the member's next typing short
  if (typists->second.empty()) typing_.erase(typists);
  YUL_LOG(7) << logName << "::cleanupImtList: " << prv_describe();
  if (!notify) return;
  if (const auto conversation = core_.conversations.getConversation(uri))
    prv_sendChange(*conversation);
}

void TypingManager::prv_sendChange(const data::GroupConversation& conversation) {
  core_.conversations.sendConversationChange(
      conversation, {.typing = getImtList(conversation.groupId(), conversation.uri())});
}

std::string TypingManager::prv_describe() const {
  std::string text = ": ActiveTypingMap\n";
  for (const auto& [uri, typists] : typing_) {
    text += uri + ": ";
    for (const auto& [member, timer] : typists) text += '(' + member.text() + ") ";
    text += '\n';
  }
  return text;
}

}  // namespace kgx::core
