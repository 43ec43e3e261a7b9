#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/log/log.h"
#include "store/query.h"
#include "store/record.h"

namespace kmx::db {

// Whether only the record at hand is to blame, for it is damaged or names one that is missing.
inline bool isAboutRecord(const yul::db::db_error& error) {
  return dynamic_cast<const yul::db::db_value_error*>(&error) ||
         dynamic_cast<const yul::db::db_null_error*>(&error) ||
         dynamic_cast<const data::not_found*>(&error);
}

// Has the function append a record for each row. A bad one is logged and left out: it never costs
// the others.
template <class Record, class Append>
void forEachRow(std::string_view className, Query& rows, std::vector<Record>& records,
                Append append) {
  while (rows.next()) {
    const auto before = records.size();
    try {
      append();
    } catch (const yul::db::db_error& error) {
      if (!isAboutRecord(error)) throw;
      while (records.size() > before) records.pop_back();
      YUL_LOG(2) << className << ": Leaving out a bad record: " << error.what();
    }
  }
}

// The ids that a statement finds for @conversationId.
inline bool loadIdsOfConversation(std::string_view className, MasterDb& db, Sql sql,
                                  std::int64_t conversationId, std::vector<std::int64_t>& ids) {
  ids.clear();
  const auto text = ": Error retrieving ids for conversationId=" + std::to_string(conversationId);
  return data::succeeds(className, text + ": ", [&] {
    ids = Query(db, sql).bind("@conversationId", conversationId).column<std::int64_t>();
  });
}

}  // namespace kmx::db
