/*
 * Pins down the exact bytes of the lowest protocol layer and the wording of its errors. Numbers,
 * frames and fields are written into a std::string, compared as hex, then read back through a
 * position pointer that the readers move forward. first() and last() give that pointer and its
 * limit, and failure() runs a reader on bad bytes. The last test covers protocol::decodeString,
 * which turns the bytes of a field into UTF-8.
 */
#include "protocol/bits.h"

#include <gmock/gmock.h>

#include "testing/hex.h"

namespace yul::bits {
namespace {

using testing_support::fromHex;
using testing_support::toHex;

// The pointer borrows the string's buffer, so the string must outlive it and must not grow
// meanwhile.
const std::uint8_t* first(const std::string& bytes) {
  return reinterpret_cast<const std::uint8_t*>(bytes.data());
}

const std::uint8_t* last(const std::string& bytes) { return first(bytes) + bytes.size(); }

// What goes wrong when the bytes are read, and how many are left then.
template <typename Read>
std::string failure(Read read, const std::string& hex) {
  const std::string bytes = fromHex(hex);
  const std::uint8_t* pos = first(bytes);
  try {
    read(pos, last(bytes));
  } catch (const std::runtime_error& e) {
    // The count is part of what is tested: it shows how much the reader had consumed when it gave
    // up.
    return std::to_string(last(bytes) - pos) + " " + e.what();
  }
  // Bytes that are read without an error give an empty text, which matches none of the expected
  // messages.
  return "";
}

TEST(Bits, NumbersHaveTheirBytes) {
  // Seven bits go into each byte, highest group first, and the high bit says that more follow: 300
  // is 2 * 128 + 44, hence 82 2c. The largest 64-bit value needs ten bytes, the first of which
  // holds a single bit.
  const std::pair<std::uint64_t, const char*> varints[] = {
      {0, "00"},
      {127, "7f"},
      {128, "81 00"},
      {300, "82 2c"},
      {16383, "ff 7f"},
      {16384, "81 80 00"},
      {4294967295, "8f ff ff ff 7f"},
      {std::uint64_t(-1), "81 ff ff ff ff ff ff ff ff 7f"},
  };
  for (const auto& [value, hex] : varints) {
    std::string bytes;
    writeVarint64(value, bytes);
    EXPECT_EQ(toHex(bytes), hex);
    const std::uint8_t* pos = first(bytes);
    EXPECT_EQ(readVarint64(pos, last(bytes)), value);
    EXPECT_EQ(pos, last(bytes));
    // The readers below are tried up to 4294967295, so only the last row stops here.
    if (value > UINT32_MAX) continue;
    for (const auto read : {readVarLength, readVarint32}) {
      EXPECT_EQ(read(pos = first(bytes), last(bytes)), value);
    }
  }

  std::string bytes;
  write(std::uint8_t{1}, bytes);
  insert(std::uint16_t{0x0203}, bytes, true);
  insert(std::uint16_t{0x0504}, bytes, false);
  write(1.5f, bytes);
  // Makes room at positions 9 to 12, since insert with a position overwrites and does not extend.
  // The number fills them with 06 07 08 09, then the length 5, padded to two bytes as 80 05,
  // replaces 08 09 at position 11.
  bytes.append(4, 0);
  insert(std::uint32_t{0x06070809}, bytes, 9, true);
  writeVarLength(5, bytes, 11, 2);
  EXPECT_EQ(toHex(bytes), "01 02 03 04 05 3f c0 00 00 06 07 80 05");
  const std::uint8_t* pos = first(bytes);
  EXPECT_EQ(read<std::uint8_t>(pos, last(bytes)), 1);
  EXPECT_EQ(read<std::uint16_t>(pos, last(bytes), true), 0x0203);
  EXPECT_EQ(read<std::uint16_t>(pos, last(bytes), false), 0x0504);
  EXPECT_EQ(read<float>(pos, last(bytes)), 1.5f);
  EXPECT_EQ(read<std::uint32_t>(pos, last(bytes), true), 0x06078005u);

  // The bytes in memory are compared, not the number, so the check holds on hosts of either byte
  // order.
  const std::uint16_t swapped = toBigEndian16(0x0102);
  EXPECT_EQ(std::memcmp(&swapped, "\1\2", 2), 0);
  // All 13 bytes have been read by now, so this range is empty, which counts as all zero.
  EXPECT_TRUE(allZero(pos, pos));
  EXPECT_FALSE(allZero(first(bytes), last(bytes)));
}

TEST(Bits, FramesAndFieldsCarryTheirLength) {
  const std::pair<std::size_t, const char*> frames[] = {
      {0, "07 00"}, {127, "07 7f"}, {128, "07 81 00"}, {16384, "07 81 80 00"}};
  for (const auto& [size, header] : frames) {
    // The text in front shows that finish() measures from where the frame began and leaves earlier
    // bytes alone.
    std::string bytes = "before", wide;
    const std::string payload(size, 'x');
    TleWriter frame(7, bytes);
    Tle32Writer wideFrame(7, wide);
    bytes += payload;
    wide += payload;
    frame.finish();
    wideFrame.finish();
    EXPECT_EQ(bytes, "before" + fromHex(header) + payload);
    EXPECT_EQ(wide, fromHex("00 00 00") + fromHex(header) + payload);

    TleView view;
    const std::uint8_t* pos = first(wide);
    readTle32(view, pos, last(wide));
    EXPECT_EQ(view.type, 7);
    EXPECT_EQ(view.length, size);
    // Reading a header leaves pos on the first payload byte; the payload itself is not skipped.
    EXPECT_EQ(view.begin, pos);
    EXPECT_EQ(view.end, last(wide));
  }

  // The two ends of what a 16-bit length can say.
  for (const std::size_t size : {0, 65535}) {
    std::string bytes;
    LteWriter field(9, bytes);
    bytes.append(size, 'x');
    field.finish();
    LteView view;
    const std::uint8_t* pos = first(bytes);
    readLte(view, pos, last(bytes));
    EXPECT_EQ(view.tag, 9);
    EXPECT_EQ(view.length, size);
    EXPECT_EQ(view.end, last(bytes));
  }
}

TEST(Bits, ErrorsSayWhatIsWrong) {
  const std::string underflow =
      "yul::bits::underflow_error: Can't extract arithmetic value from buffer. Too few bytes "
      "available=";
  const std::string tle = "yul::bits::invalid_tle: ", lte = "yul::bits::invalid_lte: ",
                    varlength = "yul::bits::invalid_varlength_encoding: 0x";
  const auto frame = [](auto& pos, auto end) {
    TleView v;
    readTle(v, pos, end);
  };
  const auto wideFrame = [](auto& pos, auto end) {
    TleView v;
    readTle32(v, pos, end);
  };
  const auto field = [](auto& pos, auto end) {
    LteView v;
    readLte(v, pos, end);
  };

  EXPECT_EQ(failure(readVarLength, ""), "0 " + underflow + "0, required=1");
  // A number that cannot be read leaves pos where it was, and the message shows the bytes looked
  // at: readVarLength gives up after five without an end, readVarint64 after ten.
  EXPECT_EQ(failure(readVarLength, "8080"), "2 " + varlength + "8080");
  EXPECT_EQ(failure(readVarLength, "818080808000"), "6 " + varlength + "8180808080");
  EXPECT_EQ(failure(readVarint64, "8181818181818181818181"),
            "11 " + varlength + "81818181818181818181");
  EXPECT_EQ(failure(frame, ""),
            "0 " + tle + "Failed to read Type field: " + underflow + "0, required=1");
  EXPECT_EQ(failure(frame, "05"),
            "0 " + tle + "Failed to read Length field: " + underflow + "0, required=1");
  // The header, type 5 and length 2, is consumed before the payload is found too short, so one
  // byte is left.
  EXPECT_EQ(failure(frame, "050201"),
            "1 " + tle + "Too few bytes to represent payload, available=1, required=2");
  EXPECT_EQ(failure(wideFrame, "000005"),
            "3 " + tle + "Failed to read Type field: " + underflow + "3, required=4");
  EXPECT_EQ(failure(field, "00"),
            "1 " + lte + "Failed to read Length field: " + underflow + "1, required=2");
  EXPECT_EQ(failure(field, "0000"),
            "0 " + lte + "Failed to read Type field: " + underflow + "0, required=1");
  // In a field the length comes first: 00 02 is the length, 01 the type and ff the only payload
  // byte.
  EXPECT_EQ(failure(field, "000201ff"),
            "1 " + lte + "Too few bytes to represent payload, available=1, required=2");

  const auto writing = [](auto write) {
    std::string out;
    try {
      write(out);
    } catch (const exception& e) {
      // Wrapped so that both returns have the same type, as a lambda without a declared return
      // type needs.
      return std::string(e.what());
    }
    return std::string();
  };
  EXPECT_EQ(writing([](std::string& out) {
              LteWriter field(3, out);
              out.append(65536, 0);
              field.finish();
            }),
            lte +
                "Cannot finish writing length field for type=3; The payload size=65536 exceeds "
                "maximum=65535 bytes");
  EXPECT_EQ(writing([](std::string& out) {
              LteWriter field(3, out);
              // out was empty before, so this takes away a byte that the writer's constructor put
              // there.
              out.pop_back();
              field.finish();
            }),
            lte + "Cannot finish writing length field for type=3, the data has been truncated");
  EXPECT_EQ(writing([](std::string& out) {
              TleWriter frame(3, out);
              out.pop_back();
              frame.finish();
            }),
            tle + "Cannot finish writing structure for type=3, the data has been truncated");
  EXPECT_EQ(
      writing([](std::string& out) { insert(std::uint32_t{1}, out, 2, true); }),
      "yul::bits::overflow_error: Can't insert arithmetic value at pos=2. The bytes required=4 "
      "exceeds the bounds of the buffer, size=0");
}

TEST(Bits, TextsComeInTwoEncodings) {
  // Tag 0x83, which is 3 with the high bit set, needs a 00 marker before its UTF-8 text. Tag 3 has
  // one byte per character, as in Windows-1252 where 80 is the euro sign, and loses one trailing
  // zero: 41 00 00 keeps the first of its two.
  const struct {
    std::uint8_t tag;
    const char* hex;
    std::string text;
  } cases[] = {
      {0x83, "00 41 42", "AB"},
      {0x83, "00", ""},
      {3, "41 e9 00", "A\xc3\xa9"},
      {3, "41 00 00", std::string("A\0", 2)},
      {3, "80", "\xe2\x82\xac"},
      {3, "00", ""},
      {3, "", ""},
      {0x83, "01 41",
       "!yul::bits::protocol::invalid_string: In LTE type=131: Unsupported encoding marker=0x01"},
      {0x83, "", "!yul::bits::protocol::invalid_string: In LTE type=131: Missing UTF-8 marker"},
  };
  for (const auto& [tag, hex, text] : cases) {
    const std::string bytes = fromHex(hex);
    // Starts with a text so that the empty cases prove it is replaced, not left as it was.
    std::string read = "old";
    try {
      protocol::decodeString(tag, first(bytes), bytes.size(), read);
    } catch (const protocol::exception& e) {
      read = std::string("!") + e.what();
    }
    EXPECT_EQ(read, text) << hex;
  }
}

}  // namespace
}  // namespace yul::bits
