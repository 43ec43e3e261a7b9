/*
 * Parses JSON that arrives in pieces, with a stack of resumable parsers that share the driver's
 * cursor. StreamDriver::feed runs the top parser, whose states lead to a hook at each element or
 * value; the hook reads the item whole or hands back a child to run on top. When the text ends too
 * soon, incomplete_json unwinds to feed while stack and states stay, and the unread rest waits for
 * the next piece.
 */
#include "runtime/json/stream.h"

#include "runtime/json/cursor.h"
#include "runtime/json/tree.h"

namespace yul::json::parser {

Node StreamParser::pro_readValue() {
  Cursor& cursor = *driver_.cursor_;
  cursor.skipSpace();
  cursor.requireMore();
  const Cursor first = cursor;
  try {
    Node node(new Tree(cursor, false));
    // A number that touches the end may go on in the next piece: 12 could be the start of 123.
    // With the final piece it is whole.
    if (node.isValue() && cursor.current == cursor.end && !driver_.final_) {
      first.failIncomplete("Scalar ended at the end of an incomplete buffer", first.current);
    }
    return node;
  } catch (incomplete_json& error) {
    cursor = first;
    // A null position means that more text can't help, and it stays null so that feed throws the
    // error on.
    if (error.resume()) error.setResume(first.current);
    throw;
  }
}

void StreamParser::pro_runChild(std::unique_ptr<StreamParser> child) {
  if (!child) return;
  if (driver_.stack_.size() == maxDepth) driver_.cursor_->fail("nested too deeply");
  driver_.stack_.push_back(std::move(child));
  driver_.prv_runTop();
}

std::unique_ptr<StreamParser> StreamArrayParser::onElement() {
  pro_skipValue();
  return {};
}

std::unique_ptr<StreamParser> StreamObjectParser::onMember(const std::string&) {
  pro_skipValue();
  return {};
}

// Each step changes the state or throws. When it throws for want of text, it is done again with the
// next piece.
void StreamArrayParser::parse(Cursor& cursor) {
  for (;; cursor.skipSpace()) {
    cursor.requireMore();
    switch (state_) {
      case State::Start:
        cursor.expect('[');
        state_ = State::First;
        break;
      case State::First:
        if (*cursor.current == ']') {
          ++cursor.current;
          return;
        }
        [[fallthrough]];
      case State::Element: {
        auto child = onElement();
        // Set before the child runs: if the child runs out of text, feed resumes it from the
        // stack, and this parser must then go on behind it, not call the hook again.
        state_ = State::Separator;
        pro_runChild(std::move(child));
        break;
      }
      case State::Separator:
        if (*cursor.current != ',' && *cursor.current != ']') cursor.fail("Expected ',' or ']'");
        if (*cursor.current++ == ']') return;
        state_ = State::Element;
    }
  }
}

void StreamObjectParser::parse(Cursor& cursor) {
  for (;; cursor.skipSpace()) {
    cursor.requireMore();
    switch (state_) {
      case State::Start:
        cursor.expect('{');
        state_ = State::First;
        break;
      case State::First:
        if (*cursor.current == '}') {
          ++cursor.current;
          return;
        }
        [[fallthrough]];
      case State::Key: {
        if (*cursor.current != '"') cursor.fail("Expected '\"' or '}'");
        std::string unescaped;
        // Copied, because the value may come with a later piece, when the text that held the key
        // is gone.
        key_ = cursor.readString(unescaped);
        state_ = State::Colon;
        break;
      }
      case State::Colon:
        cursor.expect(':');
        state_ = State::Value;
        break;
      case State::Value: {
        auto child = onMember(key_);
        state_ = State::Separator;
        pro_runChild(std::move(child));
        break;
      }
      case State::Separator:
        if (*cursor.current != ',' && *cursor.current != '}') cursor.fail("Expected ',' or '}'");
        if (*cursor.current++ == '}') return;
        state_ = State::Key;
    }
  }
}

StreamDriver::StreamDriver(std::unique_ptr<StreamParser> root) {
  stack_.push_back(std::move(root));
}

StreamDriver::~StreamDriver() {
  while (!stack_.empty()) stack_.pop_back();  // the innermost first
}

void StreamDriver::feed(std::string_view piece, bool final) {
  const bool first = remainder_.empty();
  if (!first) {
    remainder_ += piece;
    // Waits until the remainder has doubled, unless this is the last piece: 5000 bytes left over
    // are read again at 10000.
    if (!final && remainder_.size() < enough_) return;
  }
  Cursor cursor(first ? piece : remainder_);
  cursor_ = &cursor;
  final_ = final;
  cursor.skipSpace();
  try {
    while (!stack_.empty()) {
      prv_runTop();
      cursor.skipSpace();
    }
    if (final) cursor.expectEnd();
  } catch (const incomplete_json& error) {
    // A hook may have read some other text.
    if (final || error.resume() < cursor.begin || error.resume() > cursor.end) throw;
    cursor.current = error.resume();
  }
  cursor_ = nullptr;

  if (first) {
    remainder_.assign(cursor.current, cursor.end);
  } else {
    remainder_.erase(0, cursor.offset());
  }
  // A long item that comes in many pieces would be read from its start with each of them.
  enough_ = remainder_.size() < 1024 ? 0 : 2 * remainder_.size();
}

// Runs the innermost parser, which ends when its object or array does.
void StreamDriver::prv_runTop() {
  // The parser is popped only when it returns; one that throws stays on the stack for the next
  // piece.
  stack_.back()->parse(*cursor_);
  stack_.pop_back();
}

}  // namespace yul::json::parser
