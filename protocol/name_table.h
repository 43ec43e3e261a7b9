#pragma once

#include <span>
#include <string_view>

// Tables of names that stand for each other, searched whatever the case of their ASCII letters.
namespace kmx::core {

struct NamePair {
  const char* first;
  const char* second;
};

bool equalsNoCase(std::string_view a, std::string_view b);

// The other name of the first row that has the key; null when none has.
const char* lookupNoCase(std::span<const NamePair> table, std::string_view first);
const char* lookupNoCaseReversed(std::span<const NamePair> table, std::string_view second);

}  // namespace kmx::core
