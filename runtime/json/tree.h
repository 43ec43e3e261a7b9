#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/json/cursor.h"

namespace yul::json::parser {

// A value, or the key of a member.
struct Cell {
  // The scalars in the order of Kind.
  enum Type : uint32_t { String, Number, Boolean, Null, Object, Array };

  uint32_t start;  // of its text, or the cell behind all that is inside
  uint32_t size;   // in bytes, or in members or elements
  uint32_t index;  // among the members or elements around it
  uint32_t parent : 28;
  Type type : 3;
  uint32_t unescaped : 1;  // its text had escapes
};

// A parsed document: a cell for each value in the order of the text, and for each key one before
// that of its value. Texts are cut out of a copy of the document; only strings with escapes are
// stored anew.
class Tree {
 public:
  // Reads the value at the cursor. The members or elements of a bare tree have no parent.
  Tree(Cursor& cursor, bool bare);

  const Cell& operator[](uint32_t cell) const { return cells_[cell]; }
  std::string_view text(uint32_t cell) const {
    const Cell& c = cells_[cell];
    return std::string_view(c.unescaped ? unescaped_ : text_).substr(c.start, c.size);
  }
  // The cell behind a value and all that is inside.
  uint32_t next(uint32_t cell) const {
    return cells_[cell].type < Cell::Object ? cell + 1 : cells_[cell].start;
  }
  uint32_t element(uint32_t array, uint32_t index) const;
  std::string path(uint32_t cell) const;

  mutable uint32_t users = 0;  // the places that point here

 private:
  class Reader;

  std::string text_;
  std::string unescaped_;
  std::vector<Cell> cells_;
  const bool bare_;
};

}  // namespace yul::json::parser
