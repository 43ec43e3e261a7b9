#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "groups/common/constants.h"
#include "groups/storage/records/record.h"

namespace kgx::data {
class Group;
}

namespace kgx::database {

// A table of a group, as an argument: its id, or its name.
struct Table {
  Table(std::uint32_t id) : id(id) {}
  Table(TableId::type id) : id(id) {}
  Table(const char* name) : name(name) {}
  Table(std::string_view name) : name(name) {}
  Table(const std::string& name) : name(name) {}

  std::uint32_t id = TableId::None;
  std::string_view name = {};  // looked up when there is no id
};
std::ostream& operator<<(std::ostream& out, const Table& table);

// What groups read of themselves. Failures of the database are logged and count as nothing found.
class AccessInterface {
 public:
  virtual const yul::pin::Pin& localPin() const = 0;
  virtual bool readGroups(std::vector<data::Group>& groups) = 0;  // false: unable to
  virtual bool hasRecord(std::uint32_t groupId, Table table, const std::string& key) = 0;
  virtual std::optional<Record> getRecord(std::uint32_t groupId, Table table,
                                          const std::string& key) = 0;
  // Milliseconds since 1970; of a group without updates, when the user joined.
  virtual std::uint64_t getLatestGroupUpdateTimestamp(std::uint32_t groupId) = 0;
  virtual bool getNotification(const std::string& uri, std::uint32_t groupId) = 0;
  virtual std::string getCustomGroupIconPath(std::uint32_t groupId) = 0;  // empty: none
  virtual int getNumAdmins(std::uint32_t groupId) = 0;                    // -1: unable to count
  // Stands for a name in the log; with cutAtTilde without the last '~' and what follows.
  virtual std::string getHashedName(const std::string& name, bool cutAtTilde) = 0;

 protected:
  ~AccessInterface() = default;
};

}  // namespace kgx::database
