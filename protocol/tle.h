#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/message_type.h"

// What the messages of the instant-messaging protocol and their nested structures have in common.
//
// Fields are public members. Required ones are plain values, optional ones std::optional,
// structures std::unique_ptr. Every class has two constructors: one takes the values, required ones
// first; the other reads the bytes at pos, moves pos behind them, and on invalid_message leaves it
// alone. Members named type, name or requestId hide the operations of the same name, which are
// reached through the bases.
namespace yul::yul_im {

class exception : public virtual std::runtime_error {
 public:
  exception();
};

// Bytes that are no message, or a message that can't be built or written.
class invalid_message : public virtual exception {
 public:
  explicit invalid_message(const std::string& text);
  invalid_message(std::string_view structure, const std::string& text, std::size_t offset);
};

class invalid_address : public virtual exception {
 public:
  explicit invalid_address(const std::string& text);
};

class FieldVisitor;
class FieldWriter;

template <typename S>
using List = std::vector<std::unique_ptr<S>>;

class Tle {
 public:
  virtual ~Tle() = default;
  Tle(const Tle&) = delete;
  Tle& operator=(const Tle&) = delete;

  virtual std::string_view name() const = 0;  // of the class
  // For the log: passwords, tokens and keys show their length only.
  virtual std::ostream& print(std::ostream& out, unsigned indent) const;
  // Appends the bytes. After invalid_message, what has been appended is of no use.
  virtual void write(std::string& out) const;

 protected:
  Tle() = default;
  void writeFields(FieldWriter& writer) const;
  void read(const std::uint8_t*& pos, const std::uint8_t* end);
  // Refuses missing structures and elements and lists of more than 65535 elements.
  void checkArguments() const;

 private:
  friend class FieldVisitor;
  friend class FieldWriter;
  virtual void describe(FieldVisitor& field) = 0;  // in the order of writing and printing
};

std::ostream& operator<<(std::ostream& out, const Tle& tle);
std::ostream& indent(std::ostream& out, unsigned levels);

class TaggedTle : public Tle {
 public:
  std::ostream& print(std::ostream& out, unsigned indent) const override;
  int type() const { return code(); }

 private:
  virtual int code() const = 0;
};

// Travels in a packet, in a frame of its own.
class MessageTle : public TaggedTle {
 public:
  Message::type type() const { return static_cast<Message::type>(TaggedTle::type()); }
  void write(std::string& out) const override;

 protected:
  void read(const std::uint8_t*& pos, const std::uint8_t* end);
};

// A request to the server or its response, which repeats the requestId.
class ServerMessageTle : public MessageTle {
 public:
  virtual std::uint32_t requestId() const = 0;
};

// Travels as bytes inside a SubMessageEnvelope.
class SubMessageTle : public TaggedTle {
 public:
  void write(std::string& out) const override;

 protected:
  void read(const std::uint8_t*& pos, const std::uint8_t* end);
};

// The bases of the classes themselves; they give each its name and type code.

template <std::size_t N>
struct ClassName {
  constexpr ClassName(const char (&literal)[N]) { std::copy_n(literal, N, text); }
  char text[N];
};

template <ClassName Name>
class Structure : public Tle {
 public:
  std::string_view name() const override { return Name.text; }
};

template <Message::type Code, typename Base = MessageTle>
class Coded : public Base {
 public:
  std::string_view name() const override { return nameOf(Code); }

 private:
  int code() const override { return Code; }
};

template <typename M, Message::type Code>
class CodedServer : public Coded<Code, ServerMessageTle> {
 public:
  std::uint32_t requestId() const override { return static_cast<const M&>(*this).requestId; }
};

template <SubMessageType::type Code>
class CodedSub : public SubMessageTle {
 public:
  std::string_view name() const override { return nameOf(Code); }

 private:
  int code() const override { return Code; }
};

}  // namespace yul::yul_im
