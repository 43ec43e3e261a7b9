/*
 * Checks DataBuffer against fixed bytes in hex. One table writes each value, compares the bytes
 * and reads them back; another feeds in cut or malformed bytes and compares the text of the
 * exception. The last test follows the position through overwriting, appending and copying into
 * another buffer.
 */
#include "groups/common/data_buffer.h"

#include <gtest/gtest.h>

#include <functional>

#include "groups/common/errors.h"
#include "testing/hex.h"

using kgx::utils::DataBuffer;
using testing_support::fromHex;
using testing_support::toHex;
using Length = DataBuffer::Length;

namespace {

TEST(DataBuffer, WritesAndReadsTheWireForm) {
  // Long enough to need a varint of two bytes, 82 2c, and to be cut where the length has only one.
  const std::string longText(300, 'x');
  // The reader returns whether it got the value back, so that cases of different types fit one
  // table.
  struct Case {
    std::function<void(DataBuffer&)> write;
    std::string bytes;
    std::function<bool(DataBuffer&)> read;
  };
  std::vector<Case> cases = {
      {[](auto& b) { b.writeInt(258); }, "00 00 01 02", [](auto& b) { return b.readInt() == 258; }},
      {[](auto& b) { b.writeInt(258, true); }, "04 00 00 01 02",
       [](auto& b) { return b.readInt(true) == 258; }},
      {[](auto& b) { b.writeLong(1, true); }, "08 00 00 00 00 00 00 00 01",
       [](auto& b) { return b.readLong(true) == 1; }},
      {[](auto& b) { b.writeShort(0xABCD, true); }, "02 ab cd",
       [](auto& b) { return b.readShort(true) == 0xABCD; }},
      {[](auto& b) { b.writeBool(true, true); }, "01 01", [](auto& b) { return b.readBool(true); }},
      {[](auto& b) { b.writeString("abc"); }, "03 61 62 63",
       [](auto& b) { return b.readString() == "abc"; }},
      {[&](auto& b) { b.writeString(longText); }, "82 2c " + toHex(longText),
       [&](auto& b) { return b.readString() == longText; }},
      {[&](auto& b) { b.writeString(longText, Length::Byte); },
       "ff " + toHex(longText.substr(0, 255)),
       [&](auto& b) { return b.readString(Length::Byte) == longText.substr(0, 255); }},
  };
  // Mostly pairs around the points where another byte becomes necessary, such as 127 and 128. The
  // largest number starts with 8f, as four groups take 28 of its 32 bits and leave four.
  for (const auto& [value, bytes] :
       std::vector<std::pair<std::uint32_t, const char*>>{{0, "00"},
                                                          {127, "7f"},
                                                          {128, "81 00"},
                                                          {300, "82 2c"},
                                                          {16383, "ff 7f"},
                                                          {16384, "81 80 00"},
                                                          {0x0FFFFFFF, "ff ff ff 7f"},
                                                          {0x10000000, "81 80 80 80 00"},
                                                          {0xFFFFFFFF, "8f ff ff ff 7f"}}) {
    // The number is copied into both functions because they run after this loop has ended;
    // longText above can be held by reference, since it outlives the table.
    cases.push_back({[v = value](auto& b) { b.writeVarint(v); }, bytes,
                     [v = value](auto& b) { return b.readVarint() == v; }});
  }
  for (const auto& [write, bytes, read] : cases) {
    DataBuffer out;
    write(out);
    // The comparison is of text, so toHex has to give lower-case pairs with single spaces between
    // them.
    EXPECT_EQ(toHex(out.bytes()), bytes);
    EXPECT_EQ(out.position(), out.bytes().size());
    DataBuffer in(out.bytes());
    EXPECT_TRUE(read(in)) << bytes;
    // Shows that the reader took the length or width as well, and not just a value that happens to
    // match.
    EXPECT_EQ(in.available(), 0u) << bytes;
  }
}

TEST(DataBuffer, RefusesWhatIsCutOrMalformed) {
  const auto readVarint = [](DataBuffer& b) { b.readVarint(); };
  const auto readInt = [](DataBuffer& b) { b.readInt(true); };
  const auto readString = [](DataBuffer& b) { b.readString(); };
  // Two entries expect no error: leading zero groups are accepted as long as the fifth is the
  // last, and a string of length 0 is empty. The string that starts with 8f claims 4294967295
  // bytes where one follows.
  const struct {
    const char* bytes;
    std::function<void(DataBuffer&)> read;
    std::string error;  // empty: none
  } cases[] = {
      {"81", readVarint, "eof_error: index out of range"},
      {"90 80 80 80 00", readVarint, "serialization_error: invalid number format"},
      {"80 80 80 80 80 01", readVarint, "serialization_error: invalid number format"},
      {"80 80 80 80 01", readVarint, ""},
      {"80 80 80 80 80 80 80 80 80 80 01", [](auto& b) { b.readVarint64(); },
       "serialization_error: invalid number format"},
      {"03 01 02 03", readInt, "serialization_error: Invalid size for int"},
      {"04 01 02", readInt, "eof_error: index out of range"},
      {"04 61 62 63", readString, "eof_error: index out of range"},
      {"8f ff ff ff 7f 61", readString, "eof_error: index out of range"},
      {"00", readString, ""},
      {"01 02", [](auto& b) { b.setPosition(3); }, "eof_error: position"},
      {"01 02",
       [](auto& b) {
         // Moves to position 1 first, where adding 0xFFFFFFFF in 32 bits would wrap to 0 and pass
         // a check of the sum.
         b.readByte();
         b.skip(0xFFFFFFFF);
       },
       "eof_error: index out of range"},
  };
  for (const auto& c : cases) {
    DataBuffer in(fromHex(c.bytes));
    std::string error;
    try {
      c.read(in);
    } catch (const kgx::utils::io_error& e) {
      // Both kinds of error are caught through their common base, and the text tells them apart.
      // An exception of another family would leave the loop and fail the test.
      error = e.what();
    }
    EXPECT_EQ(error, c.error.empty() ? "" : "kgx::utils::" + c.error) << c.bytes;
    // Has to hold after a failure, too: beyond the end, available() would wrap to a huge count.
    EXPECT_LE(in.position(), in.bytes().size());
  }
}

TEST(DataBuffer, OverwritesFromItsPositionOn) {
  DataBuffer buffer(std::string("abc"));
  buffer.writeByte('x');
  EXPECT_EQ(buffer.bytes(), "xbc");
  // Starts at position 1, so "12" replaces "bc" and "34" is appended.
  buffer.writeString("1234", Length::None);
  EXPECT_EQ(buffer.bytes(), "x1234");

  buffer.setPosition(2);  // only what stands before it goes into another buffer
  DataBuffer outer;
  outer.writeBuffer(buffer, true);
  // The length 2 counts just "x1"; the "234" behind the position stays out.
  EXPECT_EQ(outer.bytes(), "\2x1");
}

}  // namespace
