#include "protocol/tle.h"

#include <ostream>

#include "protocol/fields.h"

namespace yul::yul_im {
namespace {

template <typename Writer>
void writeFrame(const TaggedTle& message, const FieldList& fields, std::string& out) {
  writeOrExplain(message.name(), [&] {
    Writer frame(message.type(), out);
    fields.write(out);
    bits::LteWriter(0, out).finish();
    frame.finish();
  });
}

template <typename ReadFrame>
void readMessage(const TaggedTle& message, FieldList fields, const std::uint8_t*& pos,
                 const std::uint8_t* end, ReadFrame readFrame) {
  readOrExplain(message.name(), pos, [&](const std::uint8_t*& cursor) {
    bits::TleView frame;
    readFrame(frame, cursor, end);
    checkType(message, frame);
    fields.read(message.name(), true, pos, cursor, frame.end);
  });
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

FieldList Tle::fields() const {
  FieldList list;
  const_cast<Tle*>(this)->describe(list);  // reading writes through the list, nothing else does
  return list;
}

std::ostream& Tle::print(std::ostream& out, unsigned indent) const {
  fields().print(out, indent);
  return out;
}

void Tle::write(std::string& out) const {
  writeOrExplain(name(), [&] { fields().write(out); });
}

void Tle::read(const std::uint8_t*& pos, const std::uint8_t* end) {
  readOrExplain(name(), pos, [&](const std::uint8_t*& cursor) {
    fields().read(name(), false, pos, cursor, end);
  });
}

void Tle::checkArguments() const { fields().checkArguments(name()); }

std::ostream& TaggedTle::print(std::ostream& out, unsigned indent) const {
  if (!indent) out << name() << ' ';
  return Tle::print(out, indent);
}

void MessageTle::write(std::string& out) const {
  writeFrame<bits::TleWriter>(*this, fields(), out);
}

void MessageTle::read(const std::uint8_t*& pos, const std::uint8_t* end) {
  readMessage(*this, fields(), pos, end, bits::readTle);
}

void SubMessageTle::write(std::string& out) const {
  writeFrame<bits::Tle32Writer>(*this, fields(), out);
}

void SubMessageTle::read(const std::uint8_t*& pos, const std::uint8_t* end) {
  readMessage(*this, fields(), pos, end, bits::readTle32);
}

void checkType(const TaggedTle& message, const bits::TleView& frame) {
  const auto expected = static_cast<std::uint32_t>(message.type());
  if (frame.type == expected) return;
  throw invalid_message(std::string(message.name()) + " type incorrect got " +
                        std::to_string(frame.type) + " expected " + std::to_string(expected));
}

}  // namespace yul::yul_im
