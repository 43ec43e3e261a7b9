#include "protocol/tle.h"

#include <ostream>

#include "protocol/fields.h"

namespace yul::yul_im {
namespace {

template <typename ReadFrame>
void readMessage(const TaggedTle& message, const std::uint8_t*& pos, const std::uint8_t* end,
                 ReadFrame readFrame) {
  readOrExplain(message, pos, [&](const std::uint8_t*& cursor) {
    bits::TleView frame;
    readFrame(frame, cursor, end);
    checkType(message, frame);
    FieldReader(message, cursor, frame.end, true, pos).readAll();
  });
}

// Not inline: its strings would slow down the writing of every structure.
[[noreturn, gnu::noinline]] void failWriting(const Tle& structure, const bits::exception& e) {
  throw invalid_message("Could not write " + std::string(structure.name()) + ": " + e.what());
}

}  // namespace

exception::exception() : std::runtime_error("yul::yul_im::exception") {}

invalid_message::invalid_message(const std::string& text)
    : std::runtime_error("yul::yul_im::invalid_message: " + text) {}

invalid_message::invalid_message(std::string_view structure, const std::string& text,
                                 std::size_t offset)
    : invalid_message(std::string(structure) + ": " + text +
                      " at offset=" + std::to_string(offset)) {}

invalid_address::invalid_address(const std::string& text)
    : std::runtime_error("yul::yul_im::invalid_address: " + text) {}

std::ostream& operator<<(std::ostream& out, const Tle& tle) { return tle.print(out, 0); }

std::ostream& indent(std::ostream& out, unsigned levels) {
  while (levels--) out << "  ";
  return out;
}

std::ostream& Tle::print(std::ostream& out, unsigned indent) const {
  out << "{\n";
  FieldPrinter printer(out, indent + 1);
  FieldVisitor(printer).visit(*this);
  return yul_im::indent(out, indent) << '}';
}

void Tle::writeFields(FieldWriter& writer) const {
  try {
    FieldVisitor(writer).visit(*this);
  } catch (const bits::exception& e) {
    failWriting(*this, e);
  }
}

void Tle::write(std::string& out) const {
  FieldWriter writer;
  writeFields(writer);
  writer.appendTo(out);
}

void Tle::read(const std::uint8_t*& pos, const std::uint8_t* end) {
  readOrExplain(*this, pos, [&](const std::uint8_t*& cursor) {
    FieldReader(*this, cursor, end, false, pos).readAll();
  });
}

void Tle::checkArguments() const {
  FieldChecker checker(*this);
  FieldVisitor(checker).visit(*this);
}

std::ostream& TaggedTle::print(std::ostream& out, unsigned indent) const {
  if (!indent) out << name() << ' ';
  return Tle::print(out, indent);
}

void MessageTle::write(std::string& out) const {
  FieldWriter writer;
  writeFields(writer);
  writer.appendTo(out, type(), 1);
}

void MessageTle::read(const std::uint8_t*& pos, const std::uint8_t* end) {
  readMessage(*this, pos, end, bits::readTle);
}

void SubMessageTle::write(std::string& out) const {
  FieldWriter writer;
  writeFields(writer);
  writer.appendTo(out, type(), 4);
}

void SubMessageTle::read(const std::uint8_t*& pos, const std::uint8_t* end) {
  readMessage(*this, pos, end, bits::readTle32);
}

void checkType(const TaggedTle& message, const bits::TleView& frame) {
  const auto expected = static_cast<std::uint32_t>(message.type());
  if (frame.type == expected) return;
  throw invalid_message(std::string(message.name()) + " type incorrect got " +
                        std::to_string(frame.type) + " expected " + std::to_string(expected));
}

}  // namespace yul::yul_im
