#include <map>

#include "groups/common/text.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/requests/lists/lists.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core::lists {

namespace {

using data::GroupConversation;

std::optional<GroupConversation> findConversation(const ListRequest& in, const std::string& uri,
                                                  const char* logPrefix, const char* failure) {
  auto conversation = in.core.conversations.getConversation(uri);
  if (conversation) {
    YUL_LOG(6) << logPrefix << "groupId=" << conversation->groupId()
               << " conversation=" << conversation->name();
  } else {
    YUL_LOG(2) << logPrefix << failure;
  }
  return conversation;
}

std::optional<GroupConversation> parseListContext(const ListRequest& in) {
  constexpr char logPrefix[] = "KGX::data::GroupMessage::prv_parseListContext: ";
  in.core.chats.showChatMessage = true;
  if (in.id) return findConversation(in, *in.id, logPrefix, "Bad conversation uri ");
  YUL_LOG(2) << logPrefix << "No listId found in listContext";
  return {};
}

std::optional<GroupConversation> parseConversationContext(const ListRequest& in,
                                                          const std::string& tag) {
  return findConversation(
      in, utils::makeConversationUri(tag),
      "KGX::data::GroupChat::prv_parseConversationContext: ", "Bad conversationTag");
}

// The places that are asked for, by the tags of their conversations.
std::map<std::string, std::vector<std::uint64_t>> placesOf(const ListRequest& in) {
  constexpr char logPrefix[] = "KGX::data::GroupChat::elements: ";
  std::map<std::string, std::vector<std::uint64_t>> places;
  for (const auto element : in.elements()) {
    try {
      const auto chat = element.asObject();
      const std::string tag = chat.get("conv").asString(), id = chat.get("messageId").asString();
      if (const auto place = utils::toNumberOr(id, forever); place < forever) {
        places[tag].push_back(place);
      } else {
        YUL_LOG(2) << logPrefix << "invalid 'messageId' " << id;
      }
    } catch (const yul::json::parser::exception& error) {
      YUL_LOG(2) << logPrefix << error.what() << "; element=" << element.path();
    }
  }
  if (places.empty()) YUL_LOG(2) << logPrefix << "can't find any ids.";
  return places;
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<GroupConversation>& out) {
  constexpr char logPrefix[] = "KGX::data::GroupConversation::loadAll: ";
  std::vector<std::uint32_t> groupIds;
  if (!in.id) {
    if (!in.core.db.readGroupIds(groupIds)) {
      YUL_LOG(2) << logPrefix << "Cannot load groups";
      return false;
    }
  } else if (const auto group = in.core.db.getGroupByUri(*in.id)) {
    YUL_LOG(6) << logPrefix << "groupId=" << group->id();
    groupIds = {group->id()};
  } else {
    YUL_LOG(2) << logPrefix << "Cannot find group uri=" << *in.id;
    return false;
  }
  for (const auto groupId : groupIds) {
    if (!in.core.conversations.listConversations(groupId, out, true))
      YUL_LOG(3) << logPrefix << "Problem loading conversations for groupId=" << groupId;
  }
  return true;
}

bool elements(const ListRequest& in, std::vector<GroupConversation>& out) {
  std::map<std::uint32_t, std::vector<std::string>> labels;  // by group
  for (const auto& uri : in.keys("uri")) {
    std::string label;
    if (const auto groupId = utils::splitConversationTag(utils::getConversationTag(uri), label))
      labels[groupId].push_back(label);
  }
  for (const auto& [groupId, ofGroup] : labels)
    in.core.conversations.listConversations(groupId, out, true, ofGroup);
  return true;
}

bool loadAll(const ListRequest& in, std::vector<std::unique_ptr<data::GroupMessage>>& out) {
  const auto conversation = parseListContext(in);
  return conversation && in.core.chats.ordering->listConversationMessages(*conversation, out);
}

bool elements(const ListRequest& in, std::vector<std::unique_ptr<data::GroupMessage>>& out) {
  const auto conversation = parseListContext(in);
  return conversation &&
         in.core.chats.ordering->listMessagesByKey(*conversation, in.keys("messageId"), out);
}

bool elements(const ListRequest& in, std::vector<data::GroupChat>& out) {
  const auto places = placesOf(in);
  for (const auto& [tag, orderIds] : places) {
    if (const auto conversation = parseConversationContext(in, tag))
      in.core.chats.ordering->listMessagesByOrderId(*conversation, orderIds, out);
  }
  return !places.empty();
}

}  // namespace kgx::core::lists
