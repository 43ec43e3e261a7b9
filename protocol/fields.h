#pragma once

#include <array>
#include <type_traits>

#include "protocol/bits.h"
#include "protocol/tle.h"

// How the fields of all structures are written, read and printed. A structure only lists them:
//
//   void ConfLeave::describe(FieldList& field) {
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

// Writes a member under its tag: one field, one for each element of a list, or none.
struct FieldWriter {
  std::string& out;
  std::uint8_t tag;
  unsigned flags;

  void operator()(const std::string& text) const;
  void operator()(const Tle& structure) const;
  void operator()(std::int64_t value) const;

  template <typename T>
  requires(std::is_arithmetic_v<T> || std::is_enum_v<T>) void operator()(T value) const {
    bits::write(static_cast<std::uint16_t>(sizeof(T)), out);
    bits::write(tag, out);
    bits::write(value, out);
  }

  template <typename T>
  void operator()(const std::optional<T>& value) const {
    if (value) (*this)(*value);
  }

  template <typename S>
  void operator()(const std::unique_ptr<S>& structure) const {
    if (structure) (*this)(*structure);
  }

  template <typename T>
  void operator()(const std::vector<T>& list) const {
    if constexpr (std::is_integral_v<T>) {
      if (!list.empty()) packed(list);
    } else {
      for (const T& element : list) (*this)(element);
    }
  }

 private:
  template <typename T>
  void packed(const std::vector<T>& numbers) const {
    bits::LteWriter field(tag, out);
    bits::write(static_cast<std::uint16_t>(numbers.size()), out);
    for (const T number : numbers) bits::writeVarint64(std::make_unsigned_t<T>(number), out);
    field.finish();
  }
};

// Reads a member from the field at hand and moves pos behind what it has used.
struct FieldReader {
  const bits::LteView& field;
  const std::uint8_t*& pos;
  unsigned flags;

  void operator()(std::string& text) const;
  void operator()(std::int64_t& value) const;
  void operator()(bool& value) const;

  template <typename T>
  requires(std::is_arithmetic_v<T> || std::is_enum_v<T>) void operator()(T& value) const {
    value = bits::read<T>(pos, field.end);
  }

  template <typename T>
  void operator()(std::optional<T>& value) const {
    if (field.length || !(flags & Bytes)) (*this)(value.emplace());
  }

  template <typename S>
  void operator()(std::unique_ptr<S>& structure) const {
    structure = std::make_unique<S>(pos, field.end);
  }

  template <typename T>
  void operator()(std::vector<T>& list) const {
    if constexpr (std::is_integral_v<T>) {
      packed(list);
    } else {
      (*this)(list.emplace_back());
    }
  }

 private:
  template <typename T>
  void packed(std::vector<T>& numbers) const {
    const std::size_t count = bits::read<std::uint16_t>(pos, field.end);
    numbers.reserve(std::min<std::size_t>(count, field.end - pos));
    while (numbers.size() < count) {
      numbers.push_back(static_cast<T>(sizeof(T) == 8 ? bits::readVarint64(pos, field.end)
                                                      : bits::readVarint32(pos, field.end)));
    }
  }
};

// Prints what stands behind the name of a field. The level is that of the line.
struct FieldPrinter {
  std::ostream& out;
  unsigned level;
  unsigned flags;

  void operator()(const std::string& text) const;
  void operator()(const Tle& structure) const;
  void operator()(std::int64_t value) const;
  void operator()(float value) const;
  void operator()(bool value) const;

  template <typename T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) void operator()(T value) const {
    if constexpr (std::is_enum_v<T>) {
      if (!(flags & Number)) {
        out << value;
        return;
      }
    }
    (*this)(static_cast<std::int64_t>(value));
  }

  template <typename T>
  void operator()(const std::optional<T>& value) const {
    (*this)(*value);
  }

  template <typename S>
  void operator()(const std::unique_ptr<S>& structure) const {
    (*this)(*structure);
  }

  template <typename T>
  void operator()(const std::vector<T>& list) const {
    const FieldPrinter element{out, level + 1, flags};
    const char* separator = "[\n";
    for (const T& value : list) {
      indent(out << separator, level + 1);
      element(value);
      separator = ",\n";
    }
    indent(out << '\n', level) << ']';
  }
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

// All that is done with the members of one type.
struct FieldKind {
  bool optional;
  bool list;
  bool repeats;  // a field for each element
  bool text;     // comes under its tag with and without the text flag
  std::size_t (*count)(const void* member);
  void (*write)(const FieldWriter& writer, const void* member);
  void (*read)(const FieldReader& reader, void* member);
  void (*print)(const FieldPrinter& printer, const void* member);
};

template <typename T>
inline constexpr FieldKind fieldKind{
    .optional = Member<T>::optional,
    .list = Member<T>::list,
    .repeats = Member<T>::list && !std::is_integral_v<typename Member<T>::Value>,
    .text = std::is_same_v<typename Member<T>::Value, std::string>,
    .count = [](const void* member) { return Member<T>::count(*static_cast<const T*>(member)); },
    .write = [](const FieldWriter& write,
                const void* member) { write(*static_cast<const T*>(member)); },
    .read = [](const FieldReader& read, void* member) { read(*static_cast<T*>(member)); },
    .print = [](const FieldPrinter& print,
                const void* member) { print(*static_cast<const T*>(member)); },
};

// The fields of one object, in their order.
class FieldList {
 public:
  template <typename T>
  void operator()(std::uint8_t tag, const char* name, T& member, unsigned flags = 0) {
    constexpr const FieldKind& kind = fieldKind<T>;
    if (!kind.optional) flags |= Required;
    fields_[size_++] = {&kind, name, &member, flags, tag, kind.text && !(flags & Bytes), false};
  }

  void write(std::string& out) const;
  void print(std::ostream& out, unsigned level) const;

  // Reads fields from pos to end. A message also needs its end marker, whose errors count from
  // start.
  void read(std::string_view structure, bool isMessage, const std::uint8_t* start,
            const std::uint8_t*& pos, const std::uint8_t* end);

  void checkArguments(std::string_view structure) const;

 private:
  struct Field {
    const FieldKind* kind;
    const char* name;
    void* member;
    unsigned flags;
    std::uint8_t tag;
    bool isText;
    bool met;
  };

  Field* find(std::uint8_t tag);
  void checkRequired(std::string_view structure) const;

  std::array<Field, 20> fields_;
  std::size_t size_ = 0;
  std::size_t next_ = 0;  // where the search for the next tag begins: most come in order
};

// For write() and reading constructors: turn the errors of the bytes into an invalid_message that
// names the structure. Those of nested structures already do.
template <typename Write>
void writeOrExplain(std::string_view structure, Write write) {
  try {
    write();
  } catch (const bits::exception& e) {
    throw invalid_message("Could not write " + std::string(structure) + ": " + e.what());
  }
}

// Calls read(cursor), and moves pos only when all went well.
template <typename Read>
void readOrExplain(std::string_view structure, const std::uint8_t*& pos, Read read) {
  const std::uint8_t* cursor = pos;
  try {
    read(cursor);
  } catch (const exception&) {
    throw;
  } catch (const std::runtime_error& e) {
    throw invalid_message(structure, e.what(), cursor - pos);
  }
  pos = cursor;
}

void checkType(const TaggedTle& message, const bits::TleView& frame);

}  // namespace yul::yul_im
