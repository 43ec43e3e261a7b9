#include "groups/core/ui/global.h"

#include "runtime/json/writer.h"

namespace kgx::data {

void Global::toJson(JsonWriter& element) const {
  auto object = element.add("name", name).addObject("value");
  for (const auto& [key, value] : values) {
    if (const auto* number = std::get_if<std::uint32_t>(&value)) object.addNumber(key, *number);
    if (const auto* text = std::get_if<std::string>(&value)) object.add(key, *text);
    if (const auto* flag = std::get_if<bool>(&value)) object.add(key, *flag);
  }
}

}  // namespace kgx::data
