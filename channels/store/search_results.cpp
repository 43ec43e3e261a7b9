/*
 * Builds the elements of search results and writes them as JSON. A numeric position becomes a
 * zero-padded id on construction, so 3 gives "0000000003", and toJson writes what was stored then.
 */
#include "channels/store/search_results.h"

#include "channels/store/sequence.h"
#include "runtime/json/writer.h"

namespace kmx::channels::data {

SearchedChannel::SearchedChannel(std::uint64_t position, ChannelExternalUri channel)
    : id(makeIndexKey(position)), uri(std::move(channel)) {}

void SearchedChannel::toJson(JsonWriter& element) const {
  element.add("id", id).add("uri", uri.text());
}

SearchedChannelSubscriber::SearchedChannelSubscriber(std::uint64_t position,
                                                     protocol::AnyUserUri user,
                                                     std::string displayName,
                                                     std::optional<std::string> avatars)
    : id(makeIndexKey(position)),
      userUri(std::move(user)),
      displayName(std::move(displayName)),
      avatars(std::move(avatars)) {}

void SearchedChannelSubscriber::toJson(JsonWriter& element) const {
  element.add("id", id).add("displayName", displayName).add("userUri", userUri.text());
  // The text is JSON already and goes in unquoted, so it must be well-formed. Without avatars the
  // member is left out.
  if (avatars) element.addRaw("avatars", *avatars);
}

}  // namespace kmx::channels::data
