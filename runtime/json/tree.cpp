/*
 * Parses one JSON value into a flat vector of cells in text order. The constructor runs a Reader,
 * which descends recursively and pushes a container's cell ahead of its contents, then copies the
 * text that was read. Cells refer to each other by index and to their text by offset, so growing
 * the vector breaks no link. A container's start leads past its contents; element searches with
 * that and the parent links, and path climbs the parents.
 */
#include "runtime/json/tree.h"

#include <algorithm>

#include "runtime/json/errors.h"
#include "runtime/json/writer.h"

namespace yul::json::parser {

namespace {

enum class Match { Whole, Beginning, None };

// Whether the next token is a number, or could become one if more characters followed. Moves to the
// end of a whole one.
Match skipNumber(const char*& text, const char* end) {
  const auto ended = [&] { return text == end || Cursor::endsToken(*text); };
  const auto skip = [&](char c) { return text != end && *text == c && ++text; };
  const auto skipDigits = [&] {
    const char* const first = text;
    while (text != end && *text >= '0' && *text <= '9') ++text;
    return text != first;
  };

  // A lone minus sign may still become a number; -x can't.
  if (skip('-') && ended()) return Match::Beginning;
  // A leading zero stands alone, so 01 stops at the 1 and gives None.
  if (!skip('0') && !skipDigits()) return Match::None;
  if (skip('.')) {
    if (ended()) return Match::Beginning;
    if (!skipDigits()) return Match::None;
  }
  if (skip('e') || skip('E')) {
    if (ended()) return Match::Beginning;
    if ((skip('+') || skip('-')) && ended()) return Match::Beginning;
    if (!skipDigits()) return Match::None;
  }
  return ended() ? Match::Whole : Match::None;
}

}  // namespace

// Reads one value after the other into the tree, each a child of its parent.
class Tree::Reader {
 public:
  Reader(Tree& tree, Cursor& cursor)
      : cells_(tree.cells_), unescaped_(tree.unescaped_), cursor_(cursor), begin_(cursor.current) {
    // An estimate of one cell for six bytes: 600 bytes reserve 102 cells. The cap of 262144 limits
    // what a long text claims at once.
    cells_.reserve(std::min<std::size_t>((cursor.end - begin_) / 6 + 2, 1 << 18));
  }

  void readValue(uint32_t parent, uint32_t index) {
    cursor_.requireMore();
    switch (*cursor_.current) {
      case '{':
        return prv_readContainer(Cell::Object, '}', parent, index);
      case '[':
        return prv_readContainer(Cell::Array, ']', parent, index);
      case '"':
        return prv_readString(parent, index);
      case 'n':
        return prv_readLiteral("null", Cell::Null, parent, index);
      case 't':
        return prv_readLiteral("true", Cell::Boolean, parent, index);
      case 'f':
        return prv_readLiteral("false", Cell::Boolean, parent, index);
      default:
        return prv_readNumber(parent, index);
    }
  }

 private:
  void prv_readContainer(Cell::Type type, char close, uint32_t parent, uint32_t index) {
    if (++depth_ > maxDepth) cursor_.fail("nested too deeply");
    // Held as an index, since the pushes of the contents may move the cells.
    const auto container = static_cast<uint32_t>(cells_.size());
    cells_.push_back({0, 0, index, parent, type, false});
    ++cursor_.current;
    cursor_.skipSpace();
    cursor_.requireMore();
    uint32_t size = 0;
    if (*cursor_.current != close) {
      do {
        // A key gets the same index and parent as its value and the cell just before it, where
        // path looks for it.
        if (type == Cell::Object) prv_readKey(container, size);
        readValue(container, size++);
      } while (prv_skipComma(type, close));
    }
    ++cursor_.current;
    --depth_;
    // Only now is the end known. In {"a":[1,2]} the cells are object, key, array, 1 and 2, and
    // both containers get 5 as start.
    cells_[container].start = static_cast<uint32_t>(cells_.size());
    cells_[container].size = size;
  }

  // False at the closing bracket, which is left for the caller to step over. After a comma another
  // item must follow, so [1,] fails.
  bool prv_skipComma(Cell::Type type, char close) {
    cursor_.skipSpace();
    cursor_.requireMore();
    if (*cursor_.current == close) return false;
    if (*cursor_.current != ',') {
      cursor_.fail(type == Cell::Object ? "object expected ',' or '}'"
                                        : "array expected ',' or ']'");
    }
    ++cursor_.current;
    cursor_.skipSpace();
    return true;
  }

  void prv_readKey(uint32_t parent, uint32_t index) {
    cursor_.requireMore();
    if (*cursor_.current != '"') cursor_.fail("object expected '\"'");
    prv_readString(parent, index);
    cursor_.skipSpace();
    cursor_.expect(':');
    cursor_.skipSpace();
  }

  void prv_readString(uint32_t parent, uint32_t index) {
    const std::size_t start = unescaped_.size();
    const std::string_view text = cursor_.readString(unescaped_);
    // Growth of unescaped_ shows that the string had escapes, and its start then counts from
    // there. In ["x","a\tb"] the first string has start 2 in the text, the second start 0 in
    // unescaped_.
    const bool unescaped = unescaped_.size() != start;
    cells_.push_back({static_cast<uint32_t>(unescaped ? start : text.data() - begin_),
                      static_cast<uint32_t>(text.size()), index, parent, Cell::String, unescaped});
  }

  void prv_readLiteral(std::string_view literal, Cell::Type type, uint32_t parent, uint32_t index) {
    const std::string_view token = cursor_.token();
    if (token != literal) {
      prv_failScalar(literal.starts_with(token) ? Match::Beginning : Match::None, "scalar value");
    }
    prv_addToken(token, type, parent, index);
  }

  void prv_readNumber(uint32_t parent, uint32_t index) {
    const char* end = cursor_.current;
    // Moves a copy of the position, so that prv_failScalar still finds the cursor at the token's
    // start.
    const Match match = skipNumber(end, cursor_.end);
    if (match != Match::Whole) prv_failScalar(match, "number");
    prv_addToken({cursor_.current, end}, Cell::Number, parent, index);
  }

  void prv_addToken(std::string_view token, Cell::Type type, uint32_t parent, uint32_t index) {
    cells_.push_back({static_cast<uint32_t>(cursor_.current - begin_),
                      static_cast<uint32_t>(token.size()), index, parent, type, false});
    cursor_.current += token.size();
  }

  [[noreturn]] void prv_failScalar(Match match, const char* what) const {
    const std::string_view token = cursor_.token();
    const std::string quoted = " \"" + Cursor::structure(token.substr(0, 32)) + "\"";
    if (match == Match::None) cursor_.fail("illegal scalar value" + quoted);
    // Only a token that touches the end can be completed by more text: tru at the end keeps its
    // position, tru before a comma gets null.
    const bool cut = token.end() == cursor_.end;
    cursor_.failIncomplete(std::string("premature end of ") + what + quoted,
                           cut ? cursor_.current : nullptr);
  }

  std::vector<Cell>& cells_;
  std::string& unescaped_;
  Cursor& cursor_;
  const char* const begin_;
  std::size_t depth_ = 0;
};

Tree::Tree(Cursor& cursor, bool bare) : bare_(bare) {
  const char* const begin = cursor.current;
  // No text has more cells than half its bytes, and Cell::parent has 28 bits.
  if (cursor.end - begin >= 1 << 29) cursor.fail("text too long");
  Reader(*this, cursor).readValue(0, 0);
  text_.assign(begin, cursor.current);
}

// Halves the range, going up from the cell in the middle to the element that it belongs to.
uint32_t Tree::element(uint32_t array, uint32_t index) const {
  // The index must be below the array's size, for the loop ends only on a hit. In [[1,2],3,4] the
  // search for element 1 starts with cells 1 to 5: the middle, 3, lies inside cell 1, whose index
  // 0 sends low to 4; then 5 is too high, and 4 is the hit.
  uint32_t low = array + 1, high = next(array);
  for (;;) {
    uint32_t cell = low + (high - low) / 2;
    while (cells_[cell].parent != array) cell = cells_[cell].parent;
    if (cells_[cell].index == index) return cell;
    if (cells_[cell].index < index) {
      low = next(cell);
    } else {
      high = cell;
    }
  }
}

std::string Tree::path(uint32_t cell) const {
  const uint32_t parent = cells_[cell].parent;
  // In {"a":[1,2]} the 2 has the path ["a"][1]; a bare tree leaves out the outermost step, which
  // gives [1].
  if (cell == 0 || (bare_ && parent == 0)) return "";
  std::string path = this->path(parent) + '[';
  if (cells_[parent].type == Cell::Object) {
    writeValue(path, text(cell - 1));
  } else {
    writeNumber(path, cells_[cell].index);
  }
  return path += ']';
}

}  // namespace yul::json::parser
