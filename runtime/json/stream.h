#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/json/reader.h"

// Reads a document too large to be held at once, piece by piece as it arrives. Each object or array
// that is to be walked has a parser of its own, whose hook is handed the members or elements:
//
//   struct Users : yul::json::parser::StreamArrayParser {
//     using StreamArrayParser::StreamArrayParser;
//     std::unique_ptr<StreamParser> onElement() override {
//       restoreUser(pro_readValue());
//       return {};
//     }
//   };
//   yul::json::parser::StreamDriver driver(std::make_unique<Users>(driver));
//   while (…) driver.feed(piece, last);
namespace yul::json::parser {

struct Cursor;
class StreamDriver;

class StreamParser {
 public:
  virtual ~StreamParser() = default;  // runs when the object or array ends
  StreamParser(const StreamParser&) = delete;
  StreamParser& operator=(const StreamParser&) = delete;

 protected:
  explicit StreamParser(StreamDriver& driver) : driver_(driver) {}

  // For hooks: the item that is next in the text, read whole, or read and dropped. Both throw
  // `incomplete_json` when the item hasn't arrived in full. Let that pass: the hook is called again
  // when there is more text, so read first and then act.
  Node pro_readValue();
  void pro_skipValue() { pro_readValue(); }

  void pro_runChild(std::unique_ptr<StreamParser> child);

  StreamDriver& driver_;

 private:
  friend class StreamDriver;
  // Goes on from where the last piece of text ended, and returns when the object or array is
  // closed.
  virtual void parse(Cursor& cursor) = 0;
};

class StreamArrayParser : public StreamParser {
 public:
  explicit StreamArrayParser(StreamDriver& driver) : StreamParser(driver) {}

 protected:
  // Called at each element: either reads it, or returns the parser that is to walk it.
  virtual std::unique_ptr<StreamParser> onElement();

 private:
  void parse(Cursor& cursor) override;

  enum class State : uint32_t { Start, First, Element, Separator };
  State state_ = State::Start;
};

class StreamObjectParser : public StreamParser {
 public:
  explicit StreamObjectParser(StreamDriver& driver) : StreamParser(driver) {}

 protected:
  // Called at each member's value: either reads it, or returns the parser that is to walk it.
  virtual std::unique_ptr<StreamParser> onMember(const std::string& key);

 private:
  void parse(Cursor& cursor) override;

  enum class State : uint32_t { Start, First, Key, Colon, Value, Separator };
  State state_ = State::Start;
  std::string key_;
};

class StreamDriver {
 public:
  explicit StreamDriver(std::unique_ptr<StreamParser> root);
  ~StreamDriver();

  // Parses as far as the text allows. Feed the pieces in order, the last one, which may be empty,
  // with `final`. After an exception the driver is of no more use.
  void feed(std::string_view piece, bool final);

 private:
  friend class StreamParser;
  void prv_runTop();

  Cursor* cursor_ = nullptr;  // only while a piece is being fed
  std::vector<std::unique_ptr<StreamParser>> stack_;
  std::string remainder_;   // what the pieces so far left unread
  std::size_t enough_ = 0;  // the remainder isn't read again before it has this size
  bool final_ = false;
};

}  // namespace yul::json::parser
