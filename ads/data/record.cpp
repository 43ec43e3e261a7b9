#include "ads/data/record.h"

#include "runtime/json/reader.h"

namespace kmxads::data {

OptionalText jsonText(const JsonReader& object, std::string_view key) {
  OptionalText text;
  if (const auto node = object.find(key)) node->write(text.emplace());
  return text;
}

std::optional<std::int64_t> toColumn(const std::optional<Duration>& duration) {
  return duration ? std::optional<std::int64_t>(duration->count()) : std::nullopt;
}

std::optional<Duration> fromColumn(const std::optional<std::int64_t>& milliseconds) {
  return milliseconds ? std::optional(Duration(*milliseconds)) : std::nullopt;
}

}  // namespace kmxads::data
