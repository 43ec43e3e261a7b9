#pragma once

#include <initializer_list>
#include <span>

// The zones that the calendar knows. Every member of a group computes with this table, whatever its
// device knows of time zones.
namespace kgx::calendar::data {

struct ZoneNames {
  const char* zone;
  std::initializer_list<const char*> names;
};

// By their rules, as in POSIX's TZ but with offsets that grow to the east:
// "EST-05EDT,M3.2.0,M11.1.0" is 5 hours behind UTC and changes on the second Sunday of March and
// the first of November; a change is at 2 o'clock, unless it says otherwise.
std::span<const ZoneNames> builtInZones();

// Further names of such zones.
std::span<const ZoneNames> builtInAliases();

}  // namespace kgx::calendar::data
