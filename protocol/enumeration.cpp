#include "protocol/enumeration.h"

#include <cstdlib>
#include <string>

#include "runtime/log/log.h"

namespace yul::yul_im::detail {
namespace {

// Calls see(name, value) for one after another, until it returns true.
template <typename See>
void walk(std::string_view values, See see) {
  constexpr std::string_view separator = ", ", assignment = " = ";
  while (!values.empty()) {
    const std::size_t nameEnd = values.find(assignment);
    char* valueEnd;
    const long value = std::strtol(values.data() + nameEnd + assignment.size(), &valueEnd, 0);
    if (see(values.substr(0, nameEnd), static_cast<std::int32_t>(value))) return;
    values.remove_prefix(valueEnd - values.data());
    if (!values.empty()) values.remove_prefix(separator.size());
  }
}

}  // namespace

std::string_view nameOf(std::string_view values, std::int32_t value) {
  std::string_view result;
  walk(values, [&](std::string_view name, std::int32_t known) {
    return known == value && (result = name, true);
  });
  return result;
}

std::ostream& print(std::ostream& out, std::string_view values, std::int32_t value) {
  const std::string_view name = nameOf(values, value);
  return name.empty() ? log::printUnknown(out, value) : out << name;
}

bool parse(std::istream& in, std::string_view values, std::int32_t& value) {
  std::string word;
  if (!(in >> word)) return false;
  bool found = false;
  walk(values, [&](std::string_view name, std::int32_t known) {
    return found = name == word && (value = known, true);
  });
  if (!found) in.setstate(std::ios::failbit);
  return found;
}

}  // namespace yul::yul_im::detail
