/*
 * Gives the errors of channel records their texts, each with the full type name and the offending
 * value, and checks external ids.
 */
#include "channels/store/record.h"

#include <algorithm>

namespace kmx::channels::data {

// std::runtime_error is a virtual base, so the class that is thrown must initialize it itself; the
// text that `exception` passes to it is ignored.
invalid_remote_data::invalid_remote_data(const std::string& text)
    : std::runtime_error("kmx::channels::data::invalid_remote_data: " + text) {}
invalid_external_id::invalid_external_id(const std::string& id)
    : std::runtime_error("kmx::channels::data::invalid_external_id: \"" + id + '"') {}
invalid_sequence::invalid_sequence(const std::string& sequence)
    : std::runtime_error("kmx::channels::data::invalid_sequence: \"" + sequence + '"') {}
invalid_nested_comment::invalid_nested_comment(const std::string& sequence)
    : std::runtime_error("kmx::channels::data::invalid_nested_comment: \"" + sequence + '"') {}

bool isValidExternalId(std::string_view id) {
  const auto isAllowed = [](char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '~' ||
           c == '_' || c == '.' || c == '-';
  };
  // Emptiness needs its own test, since all_of is true for an empty range.
  return !id.empty() && id.size() <= 255 && std::all_of(id.begin(), id.end(), isAllowed);
}

}  // namespace kmx::channels::data
