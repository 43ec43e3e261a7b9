#pragma once

#include <array>
#include <bitset>
#include <cstring>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "protocol/bits.h"
#include "protocol/tle.h"

// How the fields of all structures are written, read, printed and checked. A structure only lists
// them:
//
//   void ConfLeave::describe(FieldVisitor& field) {
//     field(127, "pluginInfo", pluginInfo);
//     field(1, "convId", convId);
//     field(4, "reason", reason);
//   }
//
// The type of the member says the rest. Only the sources of the messages need this header.
namespace yul::yul_im {

enum FieldFlag : unsigned {
  Required = 1,  // a structure or list that must be there; for other members their type says so
  Bytes = 2,     // a string of bytes, not text
  Secret = 4,    // printed as its length
  Number = 8,    // an enumeration that is printed as a number
};

// What the type of a member says about its field.
template <typename T>
struct Member {
  using Value = T;
  static constexpr bool optional = false, list = false;
  static std::size_t count(const T&) { return 1; }
};

template <typename T>
struct Member<std::optional<T>> {
  using Value = T;
  static constexpr bool optional = true, list = false;
  static std::size_t count(const std::optional<T>& value) { return value.has_value(); }
};

template <typename S>
struct Member<std::unique_ptr<S>> {
  using Value = S;
  static constexpr bool optional = true, list = false;
  static std::size_t count(const std::unique_ptr<S>& structure) { return structure != nullptr; }
};

template <typename T>
struct Member<std::vector<T>> {
  using Value = T;
  static constexpr bool optional = true, list = true;
  static std::size_t count(const std::vector<T>& list) { return list.size(); }
};

// These travel in one field with all elements.
template <typename T>
constexpr bool isPacked = false;
template <typename T>
constexpr bool isPacked<std::vector<T>> = std::is_integral_v<T>;

// Writes one field, one for each element of a list, or none. The fields gather in a buffer that
// most messages fit in, and go to the string at once.
class FieldWriter {
 public:
  template <typename T>
  void write(std::uint8_t tag, unsigned, const T& number) {
    const auto payload = bits::toBytes(number, true);
    std::memcpy(begin(tag, payload.size()), payload.data(), payload.size());
  }

  void write(std::uint8_t tag, unsigned, const std::int64_t& varint);
  void write(std::uint8_t tag, unsigned flags, const std::string& value) {
    if (flags & Bytes) {
      writeBytes(tag, value);
    } else {
      writeText(tag, value);
    }
  }

  template <typename T>
  void write(std::uint8_t tag, unsigned flags, const std::optional<T>& value) {
    if (value) write(tag, flags, *value);
  }

  template <typename S>
  void write(std::uint8_t tag, unsigned, const std::unique_ptr<S>& structure) {
    if (structure) writeStructure(tag, *structure);
  }

  template <typename T>
  void write(std::uint8_t tag, unsigned flags, const std::vector<T>& list) {
    if constexpr (isPacked<std::vector<T>>) {
      if (!list.empty()) writePacked(tag, list);
    } else {
      for (const T& element : list) write(tag, flags, element);
    }
  }

  void appendTo(std::string& out) const {
    out.append(buffer_ + kFrameRoom, pos_ - buffer_ - kFrameRoom);
  }
  // With the end marker of a message and its frame, whose type takes width bytes.
  void appendTo(std::string& out, std::uint32_t type, std::size_t width);

 private:
  static constexpr std::size_t kFrameRoom = 9;
  static constexpr std::size_t kHeaderSize = 3;

  void writeText(std::uint8_t tag, std::string_view text);
  void writeBytes(std::uint8_t tag, std::string_view bytes);
  void writeStructure(std::uint8_t tag, const Tle& structure);

  template <typename T>
  void writePacked(std::uint8_t tag, const std::vector<T>& numbers) {
    std::string payload;
    bits::write(static_cast<std::uint16_t>(numbers.size()), payload);
    for (const T number : numbers) bits::writeVarint64(std::make_unsigned_t<T>(number), payload);
    writeBytes(tag, payload);
  }

  // Return where the new bytes go: those behind the header for begin.
  char* room(std::size_t size) {
    if (static_cast<std::size_t>(end_ - pos_) < size) grow(size);
    return std::exchange(pos_, pos_ + size);
  }
  char* begin(std::uint8_t tag, std::size_t size) {
    char* const field = room(kHeaderSize + size);
    putHeader(field, tag, size);
    return field + kHeaderSize;
  }
  [[gnu::cold]] void grow(std::size_t size);
  static void putHeader(char* field, std::uint8_t tag, std::size_t size) {
    if (size > bits::kMaxFieldSize) throw bits::invalid_lte(tag, size);
    field[0] = static_cast<char>(size >> 8);
    field[1] = static_cast<char>(size);
    field[2] = static_cast<char>(tag);
  }

  std::array<char, 1024> local_;
  std::unique_ptr<char[]> heap_;
  char* buffer_ = local_.data();
  char* pos_ = buffer_ + kFrameRoom;
  char* end_ = buffer_ + local_.size();
};

// Reads the fields from pos to end into the members of a structure, in whatever order they come.
class FieldReader {
 public:
  // A message has an end marker, whose errors count from start.
  FieldReader(const Tle& structure, const std::uint8_t*& pos, const std::uint8_t* end,
              bool isMessage, const std::uint8_t* start)
      : structure_(structure), pos_(pos), end_(end), isMessage_(isMessage), start_(start) {}

  void readAll();

  // Whether the field at hand has this tag; texts come with and without their flag.
  bool isAt(std::uint8_t tag, bool isText) const {
    return (field_.tag & (isText ? ~bits::protocol::kTextFlag : 0xff)) == tag;
  }

  template <typename T>
  [[gnu::noinline]] void take(std::uint8_t tag, const char* name, unsigned flags, T& member) {
    if (met_[tag] && (!Member<T>::list || isPacked<T>)) failDuplicate(name);
    met_[tag] = true;
    read(flags, member);
    next();
  }

 private:
  template <typename T>
  void read(unsigned, T& number) {
    number = bits::read<T>(pos_, field_.end);
  }

  void read(unsigned, std::int64_t& varint);
  void read(unsigned, bool& value);
  void read(unsigned flags, std::string& value);

  template <typename T>
  void read(unsigned flags, std::optional<T>& value) {
    if (field_.length || !(flags & Bytes)) read(flags, value.emplace());
  }

  template <typename S>
  void read(unsigned, std::unique_ptr<S>& structure) {
    structure = std::make_unique<S>(pos_, field_.end);
  }

  template <typename T>
  void read(unsigned flags, std::vector<T>& list) {
    if constexpr (isPacked<std::vector<T>>) {
      readPacked(list);
    } else {
      read(flags, list.emplace_back());
    }
  }

  template <typename T>
  void readPacked(std::vector<T>& numbers) {
    const std::size_t count = bits::read<std::uint16_t>(pos_, field_.end);
    numbers.reserve(std::min<std::size_t>(count, field_.end - pos_));
    while (numbers.size() < count) {
      numbers.push_back(static_cast<T>(sizeof(T) == 8 ? bits::readVarint64(pos_, field_.end)
                                                      : bits::readVarint32(pos_, field_.end)));
    }
  }

  void next();
  void endMessage(std::size_t offset);
  [[noreturn]] void failDuplicate(const char* name) const;

  const Tle& structure_;
  const std::uint8_t*& pos_;
  const std::uint8_t* const end_;
  const bool isMessage_;
  const std::uint8_t* const start_;
  bits::LteView field_{};  // at the end empty, with tag 0, which no member has
  bool hasEndMarker_ = false;
  std::bitset<128> met_;  // by tag
};

// Prints one line for each member that has a value.
class FieldPrinter {
 public:
  FieldPrinter(std::ostream& out, unsigned level) : out_(out), level_(level) {}

  template <typename T>
  [[gnu::noinline]] void print(const char* name, unsigned flags, const T& member) {
    if (!Member<T>::count(member)) return;
    indent(out_, level_) << name << ": ";
    print(flags, member);
    out_ << '\n';
  }

 private:
  void print(unsigned flags, const std::string& value);
  void print(unsigned, bool value);

  template <typename T>
  void print(unsigned flags, const T& value) {
    if constexpr (std::is_base_of_v<Tle, T>) {
      value.print(out_, level_);
    } else if constexpr (std::is_integral_v<T>) {
      out_ << static_cast<std::int64_t>(value);  // a byte is no character
    } else if (flags & Number) {
      out_ << static_cast<std::int64_t>(value);
    } else {
      out_ << value;
    }
  }

  template <typename T>
  void print(unsigned flags, const std::optional<T>& value) {
    print(flags, *value);
  }

  template <typename S>
  void print(unsigned flags, const std::unique_ptr<S>& structure) {
    print(flags, *structure);
  }

  template <typename T>
  void print(unsigned flags, const std::vector<T>& list) {
    const char* separator = "[\n";
    ++level_;
    for (const T& element : list) {
      indent(out_ << std::exchange(separator, ",\n"), level_);
      print(flags, element);
    }
    indent(out_ << '\n', --level_) << ']';
  }

  std::ostream& out_;
  unsigned level_;
};

// Looks for members without the values that they must have.
class FieldChecker {
 public:
  // After reading, with the tags that were met: gathers the names of the missing ones.
  explicit FieldChecker(const std::bitset<128>& met) : met_(&met) {}
  // In a constructor: refuses the first member that is missing or has too many elements.
  explicit FieldChecker(const Tle& structure) : structure_(&structure) {}

  template <typename T>
  void check(std::uint8_t tag, const char* name, bool isRequired, const T& member) {
    const std::size_t count = Member<T>::count(member);
    if (met_ && (*met_)[tag] && count) return;
    check(name, isRequired, Member<T>::list, count);
  }

  const std::string& missing() const { return missing_; }

 private:
  void check(const char* name, bool isRequired, bool isList, std::size_t count);

  const std::bitset<128>* const met_ = nullptr;
  const Tle* const structure_ = nullptr;
  std::string missing_;
};

// Leads one of the above through the fields of a structure, in their order.
class FieldVisitor {
 public:
  explicit FieldVisitor(FieldWriter& writer) : writer_(&writer) {}
  explicit FieldVisitor(FieldReader& reader) : reader_(&reader) {}
  explicit FieldVisitor(FieldPrinter& printer) : printer_(&printer) {}
  explicit FieldVisitor(FieldChecker& checker) : checker_(&checker) {}

  void visit(const Tle& structure) {
    const_cast<Tle&>(structure).describe(*this);  // only the reader changes members
  }

  // In every describe() stands only what finds out whether there is something to do.
  template <typename T>
  [[gnu::always_inline]] void operator()(std::uint8_t tag, const char* name, T& member,
                                         unsigned flags = 0) {
    constexpr bool isString = std::is_same_v<typename Member<T>::Value, std::string>;
    const bool isRequired = !Member<T>::optional || flags & Required;
    if (writer_) {
      writer_->write(tag, flags, member);
    } else if (reader_) {
      while (reader_->isAt(tag, isString && !(flags & Bytes))) {
        reader_->take(tag, name, flags, member);
      }
    } else if (printer_) {
      printer_->print(name, flags, member);
    } else if (isRequired || Member<T>::list) {
      checker_->check(tag, name, isRequired, member);
    }
  }

 private:
  FieldWriter* const writer_ = nullptr;
  FieldReader* const reader_ = nullptr;
  FieldChecker* const checker_ = nullptr;
  FieldPrinter* const printer_ = nullptr;
};

// For the reading constructors: calls read(cursor) and moves pos only when all went well. Errors of
// the bytes become an invalid_message that names the structure; those of nested ones already do.
template <typename Read>
void readOrExplain(const Tle& structure, const std::uint8_t*& pos, Read read) {
  const std::uint8_t* cursor = pos;
  try {
    read(cursor);
  } catch (const exception&) {
    throw;
  } catch (const std::runtime_error& e) {
    throw invalid_message(structure.name(), e.what(), cursor - pos);
  }
  pos = cursor;
}

void checkType(const TaggedTle& message, const bits::TleView& frame);

}  // namespace yul::yul_im
