/*
 * Counts events in the table StatsCounts, one row for each pair of name and JSON value, and hands
 * them out in two steps. retrieve() copies Count to LastCount and reports that copy; decrement()
 * later subtracts just the copy. What is counted between the two calls therefore stays for the
 * next report, and a report that got lost can be retrieved again.
 */
#include "store/stats.h"

#include <ostream>

#include "runtime/json/writer.h"
#include "store/query.h"
#include "store/record.h"

namespace kmx::stats {

using data::succeeds;
using db::Query;

namespace {

constexpr std::string_view className = "kmx::stats::Stats";
constexpr const char* noValue = "null";
constexpr std::uint64_t maxValues = 2000;  // in one element

// Times count up to the next bound, which is one digit and zeros. It is named in seconds.
std::string timeClass(std::int64_t milliseconds) {
  if (milliseconds <= 0) return "0";
  // Caught before the loop, whose unit would overflow for times near the largest integer.
  if (milliseconds > 1000000) return "1000+";
  std::int64_t unit = 10;
  while (milliseconds > 9 * unit) unit *= 10;
  // Rounds up to the next multiple of the unit. 95 ms is more than 9 * 10, so the unit is 100, the
  // digit 1 and the name "0.1".
  const auto digit = std::to_string((milliseconds + unit - 1) / unit);
  if (unit == 10) return "0.0" + digit;
  if (unit == 100) return "0." + digit;
  // Appends the zeros of the unit in seconds: 20000 ms has the unit 10000 and the digit 2, and
  // "10" without its 1 makes it "20".
  return digit + std::to_string(unit / 1000).substr(1);
}

void countJson(db::MasterDb& db, const std::string& name, const std::string& json) {
  succeeds(className, ": Error counting stat " + name + ": ", [&] {
    const auto run = [&](db::Sql sql) {
      return Query(db, sql).bind("@name", name).bind("@value", json).run();
    };
    // The row is inserted when the update has found none to raise.
    if (!run("update StatsCounts set Count = Count + 1 where Name = @name and Value = @value")) {
      run("insert into StatsCounts (Name, Value, Count, LastCount) values (@name, @value, 1, 0)");
    }
  });
}

}  // namespace

void Counts::toJson(yul::json::Object& element) const {
  element.add("id", name);
  if (values.size() == 1) {
    const auto& [value, amount] = *values.begin();
    if (value == noValue) {
      element.add("value", std::to_string(amount));
      return;
    }
    if (amount == 1) {
      element.add("value", value);
      return;
    }
  }
  std::uint64_t total = 0;
  for (const auto& [value, amount] : values) total += amount;
  // Rounds up so that the list stays within maxValues: 5000 counts give 3, and two values of 2500
  // each are then written 833 times. A value counted less often than the divisor drops out.
  const auto divisor = total < maxValues ? 1 : (total + maxValues - 1) / maxValues;
  std::string list;
  {
    yul::json::Array array(list);
    for (const auto& [value, amount] : values) {
      for (auto i = amount / divisor; i > 0; --i) array.addRaw(value);
    }
  }
  // The array goes in as a string that holds JSON, not as a nested array.
  element.add("value", list);
}

std::ostream& operator<<(std::ostream& out, const Counts& counts) {
  out << "kmx::stats::Counts[" << counts.name << ' ';
  const char* separator = "";
  for (const auto& [value, amount] : counts.values) {
    out << separator << value << '=' << amount;
    separator = ",";
  }
  return out << ']';
}

void Stats::count(const std::string& name) { countJson(db_, name, noValue); }

void Stats::count(const std::string& name, const std::string& value) {
  std::string json;
  // The JSON quotes keep a counted text "null" apart from the bare null of a count without a
  // value.
  yul::json::writeValue(json, value);
  countJson(db_, name, json);
}

void Stats::countTime(const char* name, std::int64_t milliseconds) {
  count(name, timeClass(milliseconds));
}

std::vector<Counts> Stats::retrieve() {
  std::vector<Counts> list;
  const bool done = succeeds(className, ": Error retrieving counts: ", [&] {
    db::Transaction transaction(db_);
    Query(db_, "update StatsCounts set LastCount = Count where LastCount != Count").run();
    {
      Query rows(db_,
                 "select Name, Value, LastCount from StatsCounts where LastCount != 0"
                 " order by Name");
      while (rows.next()) {
        std::string name, value;
        std::uint32_t amount;
        rows >> name >> value >> amount;
        // The rows come ordered by name, so a new name can be told by the last entry alone.
        if (list.empty() || list.back().name != name) list.push_back({name, {}});
        list.back().values[value] += amount;
      }
    }
    transaction.commit();
  });
  return done ? std::move(list) : std::vector<Counts>();
}

void Stats::decrement() {
  succeeds(className, ": Error decrementing counts: ", [&] {
    db::Transaction transaction(db_);
    // Both right-hand sides see the old row: Count 3 with LastCount 1 becomes 2 and 0. With
    // LastCount at 0, a second call before the next retrieve() subtracts nothing.
    Query(db_, "update StatsCounts set Count = max(0, Count - LastCount), LastCount = 0").run();
    Query(db_, "delete from StatsCounts where Count == 0 and LastCount == 0").run();
    transaction.commit();
  });
}

}  // namespace kmx::stats
