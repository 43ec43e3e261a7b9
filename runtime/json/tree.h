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
  enum Type : uint8_t { String, Number, Boolean, Null, Object, Array };

  uint32_t start;  // of the text, or of the first cell inside
  uint32_t size;   // in bytes, or in cells
  Type type;
  bool unescaped;  // the text had escapes
};

// A parsed document. The cells of one array or object lie together, in their order; those of an
// object are keys and values in turn. What is inside of a cell lies before it, and the top last.
// Text is cut out of a copy of the document's, and only strings with escapes are stored anew.
class Tree {
 public:
  // Reads the value at the cursor. The members or elements of a bare tree have no parent.
  Tree(Cursor& cursor, bool bare);

  const Cell& operator[](uint32_t cell) const { return cells_[cell]; }
  uint32_t top() const { return static_cast<uint32_t>(cells_.size() - 1); }
  std::string_view text(const Cell& cell) const {
    return std::string_view(cell.unescaped ? unescaped_ : text_).substr(cell.start, cell.size);
  }
  std::string path(uint32_t cell) const;

  mutable uint32_t users = 0;  // the places that point here

 private:
  class Reader;

  std::string text_;
  std::string unescaped_;
  std::vector<Cell> cells_;
  const bool bare_;
  mutable std::vector<uint32_t> parents_;  // made for the first path
};

}  // namespace yul::json::parser
