#pragma once

#include <cstdint>
#include <iosfwd>
#include <map>
#include <string>
#include <vector>

namespace kmx::db {
class MasterDb;
}
namespace yul::json {
class Object;
}

namespace kmx::stats {

// How often each value of one name was counted since the last report; the values are JSON texts.
struct Counts {
  void toJson(yul::json::Object& element) const;
  bool operator==(const Counts&) const = default;

  std::string name;
  std::map<std::string, std::uint32_t> values;
};

std::ostream& operator<<(std::ostream& out, const Counts& counts);

// Usage counters, kept in the database until the user interface has fetched them. Failures are
// logged only.
class Stats {
 public:
  explicit Stats(db::MasterDb& db) : db_(db) {}

  void count(const std::string& name);
  void count(const std::string& name, const std::string& value);
  void countTime(const char* name, std::int64_t milliseconds);  // in classes

  std::vector<Counts> retrieve();  // what to report
  void decrement();                // the report has arrived

 private:
  db::MasterDb& db_;
};

}  // namespace kmx::stats
