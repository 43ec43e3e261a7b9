#pragma once

#include <cstdint>
#include <iosfwd>
#include <map>
#include <string>
#include <vector>

#include "groups/storage/records/record.h"

namespace kgx::database {

// A table of a group as it was when it was read.
class DatabaseGroupTable {
 public:
  DatabaseGroupTable(std::uint32_t groupId, std::uint32_t tableId, std::string name)
      : groupId_(groupId), tableId_(tableId), name_(std::move(name)) {}

  void add(Record record);

  std::uint32_t groupId() const { return groupId_; }
  std::uint32_t tableId() const { return tableId_; }
  const std::string& name() const { return name_; }
  const std::map<std::string, Record>& records() const { return records_; }  // by key

  const Record* findRecord(const std::string& key) const;  // null when there is none
  // Those with these keys, or all, in the order of their keys.
  std::vector<const Record*> getRecords(const std::vector<std::string>& keys = {}) const;
  std::vector<std::string> getKeys() const;

  void dump(std::ostream& out) const;  // a line for each record

 private:
  std::uint32_t groupId_, tableId_;
  std::string name_;
  std::map<std::string, Record> records_;
};

std::ostream& operator<<(std::ostream& out, const DatabaseGroupTable& table);  // without records

}  // namespace kgx::database
