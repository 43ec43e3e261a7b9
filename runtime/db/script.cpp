#include "runtime/db/script.h"

#include <sqlite3.h>

#include <boost/regex.hpp>

#include "runtime/log/log.h"
#include "runtime/version/version.h"

namespace yul::db {

bool cutMaintenance(std::string& script) {
  static const boost::regex maintenance(R"((?i)(?<=\n)\s*+reindex;\s*+vacuum;\s*+(?:analyze;\s*+)?)"
                                        R"((?=pragma user_version = [0-9]+;\s*+\'))");
  const std::size_t size = script.size();
  script = boost::regex_replace(script, maintenance, "");
  return script.size() < size;
}

void resolveConditions(std::string& script) {
  static const boost::regex block(
      R"(^#if\h++sqlite3\.version\h*+>=\h*+(\S++)\h*+\n((?:(?:[^#][^\n]*+\n|\n))*+))"
      R"((?:#else\h*+\n((?:(?:[^#][^\n]*+\n|\n))*+))?#endif\h*+(?:\n|$))");
  static const version::Version running{std::string_view(sqlite3_libversion())};
  script = boost::regex_replace(script, block, [](const boost::smatch& match) {
    const auto required = version::Version::parse(match.str(1));
    const bool holds = running >= required;
    YUL_LOG(5) << "yul::db::Database: SQLite3 version test " << running << " >= " << required
               << " is " << (holds ? "true" : "false");
    const auto& lines = match[holds ? 2 : 3];
    if (lines.matched) {
      YUL_LOG(7) << "yul::db::Database: Using replacement text:\n" << lines.str();
    } else {
      YUL_LOG(7) << "yul::db::Database: No replacement text";
    }
    return lines.str();
  });
}

}  // namespace yul::db
