#include "groups/storage/records/database_group_table.h"

#include <algorithm>
#include <ostream>

#include "groups/common/text.h"
#include "runtime/log/log.h"

namespace kgx::database {

void DatabaseGroupTable::add(Record record) {
  YUL_LOG(6) << *this << ": Record(key=\"" << utils::escape(record.key)
             << "\" type=" << +record.type() << ")";
  std::string key = record.key;
  records_.emplace(std::move(key), std::move(record));
}

const Record* DatabaseGroupTable::findRecord(const std::string& key) const {
  const auto found = records_.find(key);
  return found == records_.end() ? nullptr : &found->second;
}

std::vector<const Record*> DatabaseGroupTable::getRecords(
    const std::vector<std::string>& keys) const {
  std::vector<const Record*> found;
  for (const auto& [key, record] : records_) {
    if (keys.empty() || std::ranges::find(keys, key) != keys.end()) found.push_back(&record);
  }
  return found;
}

std::vector<std::string> DatabaseGroupTable::getKeys() const {
  std::vector<std::string> keys;
  for (const auto& [key, record] : records_) keys.push_back(key);
  return keys;
}

void DatabaseGroupTable::dump(std::ostream& out) const {
  out << "  Table(#" << tableId_ << ' ' << utils::escape(name_, true)
      << ") Records=" << records_.size() << '\n';
  for (const auto& [key, record] : records_) out << "    " << record << '\n';
}

std::ostream& operator<<(std::ostream& out, const DatabaseGroupTable& table) {
  return out << "KGX::database::DatabaseGroupTable(groupId=" << table.groupId()
             << ", tableId=" << table.tableId() << ", name=" << table.name() << ')';
}

}  // namespace kgx::database
