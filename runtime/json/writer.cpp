/*
 * Appends JSON text to a string of the caller's. Object and Array write their opening bracket when
 * made and the closing one when destroyed, and put the commas between; the values go through
 * writeValue and writeNumber. Nested writers share the same string, so the order of the calls and
 * of the destructors is the order of the text.
 */
#include "runtime/json/writer.h"

#include <array>
#include <charconv>
#include <cmath>

#include "runtime/text/hex.h"

namespace yul::json {

namespace {

template <class... How>
void append(std::string& output, auto number, How... how) {
  char text[32];  // the longest: a minus sign, 17 digits, a point and an exponent
  output.append(text, std::to_chars(text, std::end(text), number, how...).ptr);
}

// The letter after the backslash, 'u' for a numeric escape, or 0 for a byte that stands for itself.
constexpr auto escapes = [] {
  std::array<char, 256> table{};
  for (int c = 0; c < 0x20; ++c) table[c] = 'u';
  table[0x7f] = 'u';
  // These overwrite the 'u' that the loop above gave them.
  table['\b'] = 'b';
  table['\t'] = 't';
  table['\n'] = 'n';
  table['\f'] = 'f';
  table['\r'] = 'r';
  table['"'] = '"';
  table['\\'] = '\\';
  return table;
}();

}  // namespace

void escape(std::string& output, std::string_view text) {
  const char* plain = text.data();  // what is still to be copied as it stands
  for (const char& c : text) {
    // Without the cast, bytes from 0x80 up could give a negative index.
    const char letter = escapes[static_cast<unsigned char>(c)];
    if (!letter) continue;
    output.append(plain, &c);
    plain = &c + 1;
    output += '\\';
    output += letter;
    if (letter == 'u') string::hex::encode(output += "00", &c, 1);
  }
  output.append(plain, text.data() + text.size());
}

void writeNumber(std::string& output, int64_t number) { append(output, number); }
void writeNumber(std::string& output, uint64_t number) { append(output, number); }
void writeNumber(std::string& output, double number) {
  if (!std::isfinite(number)) {
    output += "null";
  } else {
    // 17 digits bring back the same double when read; 0.1 is written as 0.10000000000000001.
    append(output, number, std::chars_format::general, 17);
  }
}

void writeValue(std::string& output, std::string_view text) {
  output += '"';
  escape(output, text);
  output += '"';
}

Object::Object(std::string& output) : output_(output) { output_ += '{'; }
Object::~Object() { output_ += '}'; }

// Leaves the string ready for exactly one value, which the caller must append.
std::string& Object::prv_writeKey(std::string_view key) {
  if (notFirst_) output_ += ',';
  notFirst_ = true;
  writeValue(output_, key);
  return output_ += ':';
}

// The result is built in the caller's place, not copied, so its closing bracket is written just
// once.
Object Object::addObject(std::string_view key) { return Object(prv_writeKey(key)); }
Array Object::addArray(std::string_view key) { return Array(prv_writeKey(key)); }

Array::Array(std::string& output) : output_(output) { output_ += '['; }
Array::~Array() { output_ += ']'; }

std::string& Array::prv_next() {
  if (notFirst_) output_ += ',';
  notFirst_ = true;
  return output_;
}

Object Array::addObject() { return Object(prv_next()); }

}  // namespace yul::json
