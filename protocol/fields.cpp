/*
 * Does the byte work for the fields that describe() lists. A field is a three-byte header, the
 * size with its high byte first and then the tag, followed by the payload. The writer fills one
 * buffer from front to back behind kFrameRoom free bytes. The reader keeps one field at hand and
 * steps on with next(), and the checker runs once all fields are read.
 */
#include "protocol/fields.h"

#include "runtime/text/hex.h"

namespace yul::yul_im {

void FieldWriter::grow(std::size_t size) {
  const std::size_t used = pos_ - buffer_;
  // At least doubles: with 1000 of 1024 bytes used, 100 more give max(1100, 2048) = 2048.
  const std::size_t capacity = std::max(used + size, 2 * static_cast<std::size_t>(end_ - buffer_));
  std::unique_ptr<char[]> larger(new char[capacity]);
  std::memcpy(larger.get(), buffer_, used);
  // Must follow the copy, as it frees the old heap buffer that buffer_ may point to.
  heap_ = std::move(larger);
  buffer_ = heap_.get();
  pos_ = buffer_ + used;
  end_ = buffer_ + capacity;
}

void FieldWriter::appendTo(std::string& out, std::uint32_t type, std::size_t width) {
  std::memset(room(kHeaderSize), 0, kHeaderSize);
  char* const fields = buffer_ + kFrameRoom;
  // Length and type go backwards into the free room, so the fields need not move. The length
  // includes the end marker, and the type ends up with its high byte first.
  char* begin = bits::putVarint(pos_ - fields, fields);
  for (; width--; type >>= 8) *--begin = static_cast<char>(type);
  out.append(begin, pos_ - begin);
}

void FieldWriter::writeText(std::uint8_t tag, std::string_view text) {
  // An empty text looks like the one of old clients: no flag, a NUL.
  if (!text.empty()) tag |= bits::protocol::kTextFlag;
  // "abc" has size 4: the NUL and three letters.
  char* const payload = begin(tag, text.size() + 1);
  *payload = 0;
  std::memcpy(payload + 1, text.data(), text.size());
}

void FieldWriter::writeBytes(std::uint8_t tag, std::string_view bytes) {
  std::memcpy(begin(tag, bytes.size()), bytes.data(), bytes.size());
}

void FieldWriter::write(std::uint8_t tag, unsigned, const std::int64_t& varint) {
  const std::size_t size = bits::varintSize(varint);
  bits::putVarint(varint, begin(tag, size) + size);
}

void FieldWriter::writeStructure(std::uint8_t tag, const Tle& structure) {
  // An offset, not a pointer, because the nested fields may make the buffer grow and move.
  const std::size_t start = room(kHeaderSize) - buffer_;
  structure.writeFields(*this);
  char* const field = buffer_ + start;
  putHeader(field, tag, pos_ - field - kHeaderSize);
}

void FieldReader::readAll() {
  next();
  while (field_.begin) {
    const std::uint8_t* const unread = field_.begin;
    // One pass takes all fields that follow the order of describe(); others wait for another pass.
    FieldVisitor(*this).visit(structure_);
    if (field_.begin != unread) continue;
    pos_ = field_.end;  // no member wants it
    next();
  }
  if (isMessage_ && !hasEndMarker_) {
    throw invalid_message(std::string(structure_.name()) + " does not contain a TLE end marker");
  }
  // A plain number always counts as present, so only met_ can tell that it was never read.
  FieldChecker checker(met_);
  FieldVisitor(checker).visit(structure_);
  if (!checker.missing().empty()) {
    throw invalid_message(std::string(structure_.name()) +
                          " missing required field(s):" + checker.missing());
  }
}

void FieldReader::next() {
  if (pos_ == end_) {
    field_ = {};
    return;
  }
  const std::size_t offset = pos_ - start_;
  bits::readLte(field_, pos_, end_);
  // Tag 0 ends only a message; in a nested structure it is passed over like an unknown field.
  if (!field_.tag && isMessage_) endMessage(offset);
}

void FieldReader::endMessage(std::size_t offset) {
  const auto fail = [&](const char* problem) {
    throw invalid_message(structure_.name(), problem, offset);
  };
  if (field_.length) fail("Invalid TLE end marker: LTE size is not zero");
  if (pos_ != end_) fail("TLE end marker found before end of TLE");
  hasEndMarker_ = true;
  field_ = {};
}

void FieldReader::failDuplicate(const char* name) const {
  throw invalid_message(std::string(structure_.name()) + ": Found duplicate LTE for " + name +
                        " field");
}

void FieldReader::read(unsigned, std::int64_t& varint) {
  varint = static_cast<std::int64_t>(bits::readVarint64(pos_, field_.end));
}

void FieldReader::read(unsigned, bool& value) {
  value = bits::read<std::uint8_t>(pos_, field_.end) != 0;
}

void FieldReader::read(unsigned flags, std::string& value) {
  if (flags & Bytes) {
    // Not from the pointers as they are, which would copy byte by byte.
    value.assign(reinterpret_cast<const char*>(field_.begin), field_.end - field_.begin);
  } else {
    bits::protocol::readString(field_, value);
  }
  pos_ = field_.end;
}

void FieldPrinter::print(unsigned flags, const std::string& value) {
  // Tested first, so that Secret also hides the content of Bytes.
  if (flags & Secret) {
    out_ << "len=" << value.size();
  } else if (flags & Bytes) {
    out_ << "len=" << value.size() << ", " << string::Hex{value.data(), value.size()};
  } else {
    out_ << '"' << value << '"';
  }
}

void FieldPrinter::print(unsigned, bool value) { out_ << (value ? "true" : "false"); }

void FieldChecker::check(const char* name, bool isRequired, bool isList, std::size_t count) {
  // A packed list writes its count in 16 bits, which hold no more than this.
  constexpr std::size_t maxElements = 65535;
  if (met_) {
    if (isRequired) missing_.append(" ").append(name);
    return;
  }
  const auto fail = [&](const char* problem) {
    throw invalid_message(std::string(structure_->name()) + " field " + name + problem);
  };
  if (count > maxElements) fail(" exceeds the max number of elements");
  if (!isRequired || count) return;
  fail(isList ? " is required and cannot be empty" : " is required and cannot be null");
}

}  // namespace yul::yul_im
