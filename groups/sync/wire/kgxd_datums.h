#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "groups/common/member_set.h"
#include "groups/forward.h"
#include "groups/storage/records/record.h"

// All that a message of group data can hold. Times are milliseconds since 1970.
namespace kgx::msg::kgxd {

struct PingMessage {};

// Follows deletions.
struct AllDeliveredMessage {
  std::uint64_t time;
};

// Asks a member for its records.
struct HelloMessage {
  std::string name;
};

struct CreateTableMessage {
  std::string table;
  std::uint64_t time;
};

// Asks for the records of these members.
struct MembersRequest {
  std::vector<utils::Member> members;
};

// Without a value, the record's deletion.
struct RecordMessage {
  std::string table;
  database::Record record;
};

using Datum = std::variant<PingMessage, AllDeliveredMessage, HelloMessage, CreateTableMessage,
                           MembersRequest, RecordMessage>;

void serialize(const Datum& datum, utils::DataBuffer& out);
std::size_t serializedSize(const Datum& datum);  // an estimate, by which messages are filled
std::uint32_t appSubType(const Datum& datum);    // a bit for the kind of its table

// What a message has room for, by that estimate.
inline constexpr std::size_t maxDatumsSize = 42000;

// What is unknown or malformed within an element is left out; elements that don't add up throw
// utils::io_error. Records that name no author are the sender's.
std::vector<Datum> readDatums(utils::DataBuffer in, const Pin& sender, std::uint64_t timeReceived);

}  // namespace kgx::msg::kgxd
