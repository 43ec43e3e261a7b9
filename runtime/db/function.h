#pragma once

#include <sqlite3.h>

#include <iosfwd>
#include <string>

namespace yul::db {

// A scalar SQL function written in the program; see Database::registerFunction.
struct Function {
  std::string name{};
  void* userData = nullptr;  // what sqlite3_user_data() answers in the callback
  int argumentCount = 0;
  void (*function)(sqlite3_context*, int argumentCount, sqlite3_value** arguments) = nullptr;
  int textEncoding = SQLITE_ANY;
};

std::ostream& operator<<(std::ostream& out, const Function& function);

}  // namespace yul::db
