#pragma once

#include "groups/storage/records/record.h"

// An unread mark is a record without a value. In two of its columns stands something else than
// their names say.
namespace kgx::database::unread_mark {

// Whether the user has seen that there is something new, though not what.
inline constexpr yul::db::Sql seen = "Deleted";
inline bool isSeen(const Record& mark) { return mark.state == Record::State::Deleted; }

// How many of the unseen updates, which the device counts, are about its element.
inline constexpr yul::db::Sql updates = "TimeReceived";
inline std::uint64_t& updatesOf(Record& mark) { return mark.timeReceived; }

}  // namespace kgx::database::unread_mark
