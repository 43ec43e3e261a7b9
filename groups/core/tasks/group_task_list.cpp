#include "groups/core/tasks/group_task_list.h"

#include "groups/common/errors.h"
#include "groups/common/record_names.h"
#include "groups/storage/database_manager.h"
#include "runtime/json/writer.h"
#include "runtime/text/uri.h"

namespace kgx::data {

void GroupTaskList::toJson(JsonWriter& element) const {
  const std::string uri = this->uri();
  const LatestItem item = latestItem();
  element.add("name", name)
      .add("isListCommentsUpdated", db->getNotification(uri + unread::comment, groupId))
      .add("uri", uri)
      .add("isListUpdated", db->getNotification(uri, groupId))
      .add("latestItemId", item.id)
      .add("latestItemTimestamp", utils::toSecondsString(item.time));
}

std::string GroupTaskList::uri() const {
  return utils::Uri(utils::Uri::Type::GroupList,
                    std::to_string(groupId) + '-' + yul::string::uri::encode(name))
      .text();
}

GroupTaskList::LatestItem GroupTaskList::latestItem() const {
  const auto record = db->getLatestTaskItemRecord(groupId, itemsTable());
  return record ? LatestItem{record->key, record->time} : LatestItem{};
}

void GroupTaskListComment::toJson(JsonWriter& element) const {
  element.add("timestamp", utils::toSecondsString(time))
      .add("message", message)
      .add("senderUri", senderUri)
      .add("messageId", id);
}

GroupTaskListComment GroupTaskListComment::fromRecord(std::string senderUri,
                                                      const database::Record& record) {
  const auto expect = [](bool holds, const std::string& fault) {
    if (!holds) throw utils::data_error("GroupTaskListComment bad record - " + fault);
  };
  const auto slash = record.key.find('/');
  expect(record.type() == database::Record::Type::String, "bad record type");
  expect(slash != record.key.npos, "bad record key");
  expect(record.text(), "missing message");
  const std::uint64_t time = utils::hexToUint64(record.key.substr(0, slash));
  return {keys::message(time, utils::pin::fromString(record.key.substr(slash + 1))), time,
          std::move(senderUri), *record.text()};
}

database::Record GroupTaskListComment::toRecord() const {
  database::Record record(id, message);
  record.time = time;
  return record;
}

}  // namespace kgx::data
