#include "runtime/json/tree.h"

#include <algorithm>
#include <limits>

#include "runtime/json/writer.h"

namespace yul::json::parser {

namespace {

// A recursion over a document, here or in whoever uses it, must fit on the stack of any thread.
constexpr int maxDepth = 512;

constexpr uint32_t noParent = std::numeric_limits<uint32_t>::max();

enum class Match { Whole, Beginning, None };

// Whether the token is a number, or could become one if more characters followed.
Match matchNumber(std::string_view token) {
  const char* text = token.data();
  const char* const end = text + token.size();
  const auto skipDigits = [&] {
    const char* const first = text;
    while (text != end && *text >= '0' && *text <= '9') ++text;
    return text != first;
  };

  if (text != end && *text == '-' && ++text == end) return Match::Beginning;
  if (text != end && *text == '0') {
    ++text;
  } else if (!skipDigits()) {
    return Match::None;
  }
  if (text != end && *text == '.') {
    if (++text == end) return Match::Beginning;
    if (!skipDigits()) return Match::None;
  }
  if (text != end && (*text == 'e' || *text == 'E')) {
    if (++text == end) return Match::Beginning;
    if ((*text == '+' || *text == '-') && ++text == end) return Match::Beginning;
    if (!skipDigits()) return Match::None;
  }
  return text == end ? Match::Whole : Match::None;
}

}  // namespace

class Tree::Reader {
 public:
  Reader(Tree& tree, Cursor& cursor) : tree_(tree), cursor_(cursor), begin_(cursor.current) {
    const std::size_t guess = std::min<std::size_t>((cursor.end - begin_) / 16 + 2, 64);
    stack_.reserve(guess);
    tree.cells_.reserve(guess);
  }

  Cell readValue() {
    cursor_.requireMore();
    switch (*cursor_.current) {
      case '{':
        return prv_readContainer(Cell::Object, '}');
      case '[':
        return prv_readContainer(Cell::Array, ']');
      case '"':
        return prv_readString();
      case 'n':
        return prv_readLiteral("null", Cell::Null);
      case 't':
        return prv_readLiteral("true", Cell::Boolean);
      case 'f':
        return prv_readLiteral("false", Cell::Boolean);
      default:
        return prv_readNumber();
    }
  }

 private:
  // Collects the cells inside on the stack, where those of the containers around already wait.
  Cell prv_readContainer(Cell::Type type, char close) {
    if (++depth_ > maxDepth) cursor_.fail("nested too deeply");
    const std::size_t first = stack_.size();
    ++cursor_.current;
    cursor_.skipSpace();
    cursor_.requireMore();
    if (*cursor_.current != close) {
      do {
        if (type == Cell::Object) prv_readKey();
        stack_.push_back(readValue());
      } while (prv_skipComma(type, close));
    }
    ++cursor_.current;
    --depth_;

    auto& cells = tree_.cells_;
    const Cell container{static_cast<uint32_t>(cells.size()),
                         static_cast<uint32_t>(stack_.size() - first), type, false};
    cells.insert(cells.end(), stack_.begin() + first, stack_.end());
    stack_.resize(first);
    return container;
  }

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

  void prv_readKey() {
    cursor_.requireMore();
    if (*cursor_.current != '"') cursor_.fail("object expected '\"'");
    stack_.push_back(prv_readString());
    cursor_.skipSpace();
    cursor_.expect(':');
    cursor_.skipSpace();
  }

  Cell prv_readString() {
    const std::size_t start = tree_.unescaped_.size();
    const std::string_view text = cursor_.readString(tree_.unescaped_);
    if (tree_.unescaped_.size() == start) return prv_scalar(text, Cell::String);
    return {static_cast<uint32_t>(start), static_cast<uint32_t>(text.size()), Cell::String, true};
  }

  Cell prv_readLiteral(std::string_view literal, Cell::Type type) {
    const std::string_view token = cursor_.token();
    if (token != literal) {
      prv_failScalar(literal.starts_with(token) ? Match::Beginning : Match::None, "scalar value");
    }
    cursor_.current += token.size();
    return prv_scalar(token, type);
  }

  Cell prv_readNumber() {
    const std::string_view token = cursor_.token();
    const Match match = matchNumber(token);
    if (match != Match::Whole) prv_failScalar(match, "number");
    cursor_.current += token.size();
    return prv_scalar(token, Cell::Number);
  }

  Cell prv_scalar(std::string_view text, Cell::Type type) const {
    return {static_cast<uint32_t>(text.data() - begin_), static_cast<uint32_t>(text.size()), type,
            false};
  }

  [[noreturn]] void prv_failScalar(Match match, const char* what) const {
    const std::string token = " \"" + std::string(cursor_.token()) + "\"";
    if (match == Match::None) cursor_.fail("illegal scalar value" + token);
    cursor_.failIncomplete(std::string("premature end of ") + what + token);
  }

  Tree& tree_;
  Cursor& cursor_;
  const char* const begin_;
  std::vector<Cell> stack_;
  int depth_ = 0;
};

Tree::Tree(Cursor& cursor, bool bare) : bare_(bare) {
  const char* const begin = cursor.current;
  if (cursor.end - begin >= noParent) cursor.fail("text too long");
  cells_.push_back(Reader(*this, cursor).readValue());
  text_.assign(begin, cursor.current);
}

std::string Tree::path(uint32_t cell) const {
  if (parents_.empty()) {
    parents_.assign(cells_.size(), noParent);
    for (uint32_t parent = 0; parent < cells_.size(); ++parent) {
      const Cell& c = cells_[parent];
      if (c.type < Cell::Object || (bare_ && parent == top())) continue;
      std::fill_n(parents_.begin() + c.start, c.size, parent);
    }
  }
  const uint32_t parent = parents_[cell];
  if (parent == noParent) return "";
  std::string path = this->path(parent);
  path += '[';
  if (cells_[parent].type == Cell::Object) {
    writeValue(path, text(cells_[cell - 1]));
  } else {
    writeNumber(path, cell - cells_[parent].start);
  }
  return path += ']';
}

}  // namespace yul::json::parser
