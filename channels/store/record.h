#pragma once

#include "protocol/uri.h"
#include "runtime/text/printed.h"
#include "store/record.h"

// What the records of channels have in common; the rules of store/record.h hold for them, too.
//
// Channels, posts and comments are known by the external ids that the channels service gives them.
// Lists are emptied before they are filled, and keep what was read before an error. Whoever gets a
// false or an exception from a record inside a transaction of his own must leave that as well.
namespace kmx::kmxds {
struct Emittable;
struct SendArgs;
}  // namespace kmx::kmxds

namespace kmx::channels::data {

using kmx::data::JsonReader;
using kmx::data::JsonWriter;
using kmx::data::ListRequest;
using kmx::data::MasterDb;
using kmx::data::not_found;
using kmx::data::nowInMilliseconds;
using kmx::data::succeeds;
using protocol::ChannelExternalUri;
using protocol::ChannelInternalUri;
using protocol::ChannelUri;
using yul::string::printed;  // of a value: its name, as elements have it
using yul::yul_im::nameOf;

// A member of a set of fields: unset, it keeps its column; `member.emplace()` clears it.
template <class T>
using Change = std::optional<std::optional<T>>;

// None of these is a yul::db::db_error, as not_found is.
struct exception : virtual std::runtime_error, virtual kmx::data::exception {
  exception() : std::runtime_error("kmx::channels::data::exception") {}
};
struct invalid_remote_data : virtual exception {
  explicit invalid_remote_data(const std::string& text);
};
struct invalid_external_id : virtual exception {
  explicit invalid_external_id(const std::string& id);
};
struct invalid_sequence : virtual exception {
  explicit invalid_sequence(const std::string& sequence);
};
struct invalid_nested_comment : virtual exception {
  explicit invalid_nested_comment(const std::string& sequence);
};

// How the user came to a channel.
struct ChannelJoinReason {
  YUL_IM_VALUES(std::int32_t, unknown = 0, nfc = 1, barcode = 2, channelPIN = 3,
                socialInvitation = 4, search = 5, promotedPost = 6, promotedInvite = 7,
                promotedChannel = 8, featuredChannel = 9, activeText = 10, pushedChannel = 11,
                pushedInvitation = 12, autoSubscribe = 13);
};

// The URI of somebody who wrote a comment, as columns have it.
inline std::optional<std::string> textOf(const std::optional<protocol::AnyUserUri>& uri) {
  return uri ? std::optional(uri->text()) : std::nullopt;
}
inline std::optional<protocol::AnyUserUri> parseUserUri(const std::optional<std::string>& text) {
  return text ? std::optional(protocol::AnyUserUri::parse(*text)) : std::nullopt;
}

// 1 to 255 of the characters A to Z, a to z, 0 to 9, '~', '_', '.' and '-'.
bool isValidExternalId(std::string_view id);

}  // namespace kmx::channels::data
