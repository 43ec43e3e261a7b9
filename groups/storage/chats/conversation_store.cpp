#include "groups/storage/chats/conversation_store.h"

#include "groups/storage/connection.h"

namespace kgx::database {

namespace {

using yul::db::Query;
using yul::db::Sql;

constexpr const char* logName = "KGX::database::GeneralDatabase";
constexpr Level own(int level) { return {level, logName}; }

constexpr Sql selectConversations =
    "select ConversationId, GroupId, Name, Label, AvailableMessageCount, LatestOrderId, "
    "LatestMessageId, LatestMessage, LatestMessageTime, NextExpiry, Ttl from Conversations";

ConversationData readConversation(Query& row) {
  ConversationData data;
  row >> data.conversationId >> data.groupId >> data.name >> data.label >>
      data.availableMessageCount >> data.latestOrderId >> data.latestMessageId >>
      data.latestMessage >> data.latestMessageTime >> data.nextExpiry >> data.ttl;
  return data;
}

bool changed(std::int64_t rows, const char* operation, const char* id, std::uint32_t value) {
  if (!rows) YUL_LOG(2) << logName << operation << "No rows updated for " << id << value;
  return rows;
}

}  // namespace

bool ConversationStore::addConversation(std::uint32_t groupId, const std::string& name,
                                        const std::string& label) {
  return succeeds(Failure(own(3), "::addConversation: "), [&] {
    Query(db_,
          "insert into Conversations (GroupId, Name, Label, AvailableMessageCount, LatestOrderId, "
          "LatestMessageId, LatestMessage, LatestMessageTime, NextExpiry, Ttl) "
          "values (@groupId, @name, @label, 0, 0, '', '', 0, @nextExpiry, @ttl)")
        .bind("@groupId", groupId)
        .bind("@name", name)
        .bind("@label", label)
        .bind("@nextExpiry", forever)
        .bind("@ttl", ConversationData::standardTtl)
        .run();
  });
}

bool ConversationStore::hasConversationUniqueLabel(const std::string& label) {
  return orElse(false, Failure(own(3), "::hasConversationUniqueLabel: "), [&] {
    const bool found =
        Query(db_, "select 1 from Conversations where Label = @label").bind("@label", label).next();
    if (!found) {
      YUL_LOG(7) << logName
                 << "::hasConversationUniqueLabel: Cannot find row with uniqueLabel=" << label;
    }
    return found;
  });
}

bool ConversationStore::hasConversation(std::uint32_t groupId, const std::string& name) {
  if (getConversationData(groupId, name)) return true;
  YUL_LOG(7) << logName << "::hasConversationUniqueLabel: Cannot find row with groupId=" << groupId
             << " and convName=" << name;
  return false;
}

std::string ConversationStore::getConversationUniqueLabel(std::uint32_t groupId,
                                                          const std::string& name) {
  const auto data = getConversationData(groupId, name);
  return data ? data->label : std::string();
}

utils::ConversationName ConversationStore::getConversationFromUniqueLabel(
    const std::string& label) {
  return orElse(utils::ConversationName(), Failure(own(3), "::getConversationFromUniqueLabel: "),
                [&] {
                  Query row(db_, "select GroupId, Name from Conversations where Label = @label");
                  utils::ConversationName found;
                  if (row.bind("@label", label).next()) row >> found.groupId >> found.name;
                  return found;
                });
}

utils::LabelLookup ConversationStore::makeGetter() {
  return [this](std::uint32_t groupId, const std::string& name) {
    return getConversationUniqueLabel(groupId, name);
  };
}

utils::NameLookup ConversationStore::makeIdGetter() {
  return [this](const std::string& label) { return getConversationFromUniqueLabel(label); };
}

std::uint32_t ConversationStore::countConversationsInGroup(std::uint32_t groupId) {
  return orElse(0u, Failure(own(3), "::countConversationsInGroup: "), [&] {
    return Query(db_, "select count(*) from Conversations where GroupId = @groupId")
        .bind("@groupId", groupId)
        .value<std::uint32_t>();
  });
}

std::optional<ConversationData> ConversationStore::getConversationData(std::uint32_t groupId,
                                                                       const std::string& name) {
  return orElse(std::optional<ConversationData>(), Failure(own(3), "::getConversationData: "), [&] {
    Query row(db_, selectConversations + " where GroupId = @groupId and Name = @name");
    return firstRow(row.bind("@groupId", groupId).bind("@name", name), readConversation);
  });
}

bool ConversationStore::readConversations(std::vector<ConversationData>& conversations,
                                          std::optional<std::uint32_t> groupId,
                                          const std::vector<std::string>& labels) {
  return succeeds(Failure(own(3), "::loadConversations: "), [&] {
    if (labels.empty()) {
      Query rows(db_, selectConversations + (groupId ? Sql(" where GroupId = @groupId") : Sql("")));
      if (groupId) rows.bind("@groupId", *groupId);
      forEachRow(rows, Failure(own(3), "::loadConversations: "),
                 [&] { conversations.push_back(readConversation(rows)); });
    }
    for (const auto& label : distinct(labels)) {
      Query row(db_, selectConversations + " where Label = @label");
      const auto data = firstRow(row.bind("@label", label), readConversation);
      if (data && (!groupId || data->groupId == groupId)) conversations.push_back(*data);
    }
  });
}

void ConversationStore::getConversationsWithoutUniqueLabel(
    std::vector<utils::ConversationName>& conversations) {
  succeeds(Failure(own(3), "::getConversationsWithoutUniqueLabel: "), [&] {
    Query rows(db_,
               "select A.GroupId, substr(A.Name, 4) from KGXTableIndex A left join Conversations B "
               "on B.GroupId = A.GroupId and B.Name = substr(A.Name, 4) "
               "where substr(A.Name, 1, 3) = 'IM:' and B.Label is null order by A.GroupId");
    while (rows.next()) {
      auto& found = conversations.emplace_back();
      rows >> found.groupId >> found.name;
    }
  });
}

bool ConversationStore::updateConversation(const ConversationData& data) {
  return orElse(false, Failure(own(3), "::updateConversationData: "), [&] {
    const auto rows =
        Query(db_,
              "update Conversations set AvailableMessageCount = @count, LatestOrderId = @orderId, "
              "LatestMessageId = @messageId, LatestMessage = @message, LatestMessageTime = @time, "
              "NextExpiry = coalesce(@nextExpiry, NextExpiry), Ttl = coalesce(@ttl, Ttl) "
              "where GroupId = @groupId and Name = @name")
            .bind("@count", data.availableMessageCount.value_or(0))
            .bind("@orderId", data.latestOrderId.value_or(0))
            .bind("@messageId", data.latestMessageId.value_or(""))
            .bind("@message", data.latestMessage.value_or(""))
            .bind("@time", data.latestMessageTime.value_or(0))
            .bind("@nextExpiry", data.nextExpiry)
            .bind("@ttl", data.ttl)
            .bind("@groupId", data.groupId)
            .bind("@name", data.name)
            .run();
    return changed(rows, "::updateConversationData: ", "groupId=", data.groupId);
  });
}

bool ConversationStore::updateConversationNextExpiry(std::uint32_t groupId, const std::string& name,
                                                     std::uint64_t time) {
  return orElse(false, Failure(own(3), "::updateConversationNextExpiry: "), [&] {
    const auto rows = Query(db_,
                            "update Conversations set NextExpiry = @time "
                            "where GroupId = @groupId and Name = @name")
                          .bind("@time", time)
                          .bind("@groupId", groupId)
                          .bind("@name", name)
                          .run();
    return changed(rows, "::updateConversationNextExpiry: ", "groupId=", groupId);
  });
}

bool ConversationStore::updateConversationTtl(std::uint32_t conversationId, std::uint64_t ttl) {
  return orElse(false, Failure(own(3), "::updateConversationTtl: "), [&] {
    const auto rows = Query(db_, "update Conversations set Ttl = @ttl where ConversationId = @id")
                          .bind("@ttl", ttl)
                          .bind("@id", conversationId)
                          .run();
    return changed(rows, "::updateConversationTtl: ", "convId=", conversationId);
  });
}

std::uint64_t ConversationStore::getConversationNextExpiry(std::uint32_t groupId,
                                                           const std::string& name) {
  const auto data = getConversationData(groupId, name);
  return data ? data->nextExpiry.value_or(forever) : forever;
}

std::optional<ConversationData> ConversationStore::getCombinedNextExpiry() {
  return orElse(
      std::optional<ConversationData>(), Failure(own(3), "::getCombinedNextExpiry: "), [&] {
        Query row(
            db_, selectConversations + " where NextExpiry != @forever order by NextExpiry limit 1");
        return firstRow(row.bind("@forever", forever), readConversation);
      });
}

void ConversationStore::prv_deleteConversations(std::uint32_t groupId) {
  Query(db_, "delete from Conversations where GroupId = @groupId").bind("@groupId", groupId).run();
}

bool ConversationStore::deleteConversations(std::uint32_t groupId,
                                            const std::optional<std::string>& name) {
  YUL_LOG(6) << logName << "::deleteConversations: ";
  return succeeds(Failure(own(3), "::deleteConversations: "), [&] {
    if (!name) return prv_deleteConversations(groupId);
    Query(db_, "delete from Conversations where GroupId = @groupId and Name = @name")
        .bind("@groupId", groupId)
        .bind("@name", *name)
        .run();
  });
}

}  // namespace kgx::database
