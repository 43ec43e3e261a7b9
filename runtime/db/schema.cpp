#include "runtime/db/schema.h"

namespace yul::db {

Schema::Schema(const std::vector<std::string>& changes, ForeignKeys foreignKeys) : texts_(1) {
  const std::string start =
      std::string("pragma user_version = -1;\n") +
      (foreignKeys == ForeignKeys::Enforced ? "pragma foreign_keys = 1;\n" : "");
  for (const auto& change : changes) {
    texts_.push_back(start + change + "pragma user_version = " + std::to_string(texts_.size()) +
                     ";\n");
  }
  for (const auto& text : texts_) scripts_.push_back(text.c_str());
}

}  // namespace yul::db
