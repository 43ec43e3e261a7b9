/*
 * Searches tables of name pairs row by row, so the first match wins, and bytes other than ASCII
 * letters must match exactly.
 */
#include "protocol/name_table.h"

#include <algorithm>

namespace kmx::core {

bool equalsNoCase(std::string_view a, std::string_view b) {
  const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; };
  // Ranges of unequal length are never equal, so a prefix doesn't match.
  return std::ranges::equal(a, b, {}, upper, upper);
}

const char* lookupNoCase(std::span<const NamePair> table, std::string_view first) {
  for (const NamePair& row : table) {
    if (equalsNoCase(row.first, first)) return row.second;
  }
  return nullptr;
}

const char* lookupNoCaseReversed(std::span<const NamePair> table, std::string_view second) {
  for (const NamePair& row : table) {
    if (equalsNoCase(row.second, second)) return row.first;
  }
  return nullptr;
}

}  // namespace kmx::core
