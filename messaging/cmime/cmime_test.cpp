/*
 * Pins down the CMIME format byte by byte, then checks that written messages read back unchanged
 * and that broken ones fail with a telling error. Reader tests put their bodies behind a fixed
 * minimal head, so the positions in the expected errors can be counted from it.
 */
#include "messaging/cmime/cmime.h"

#include <gmock/gmock.h>

#include "runtime/text/utf.h"

namespace kmx::cmime {
namespace {

using namespace std::string_literals;

// The s suffix keeps the zeros inside the literal. The third byte ends the headers at once, so the
// eight bytes put the body length at position 8.
const std::string head = "\x02\x10\0\x01\x02\x08\x01\0"s;
const std::string marker = "-----\uFFFC----";

std::string withBody(const std::string& body, char encoding = 0) {
  // The length includes the encoding byte. It is written as a single byte, so a body must stay
  // below 127 bytes, or the reader would expect more length bytes.
  return head + char(body.size() + 1) + encoding + body;
}

TEST(Cmime, IsWrittenAsOldClientsReadIt) {
  std::string message;
  writeMessage("b", "aa", "hi", "\1\2", message);
  EXPECT_EQ(message,
            "\x02\x10\x04\x01"
            "b"
            "\x01\x02"
            "aa"
            "\0\x01\x02\x08\x01\0\x80\x34\0"s +
                marker + "\nhi\n\n\n-------o-------\n\u200B4:AQI=\n\n\u200B\u200B");
}

TEST(Cmime, WhatPeopleWriteIsNoMarker) {
  // Each text is followed by a real binary section, which must win over the colon, group marker
  // and binary marker in the text. The 20000 characters need more than the two length bytes that
  // short bodies get.
  for (const auto& written : {"hello"s, ""s, "see you at 19:30"s, "kgx:abc;"s,
                              "a\n-------o-------\n4:AAAA"s, std::string(20000, 'x')}) {
    // The string is new in each round because writeMessage appends.
    std::string message, text, binary;
    writeMessage("2b000002", "2a000001", written, "\0\xff!"s, message);
    ASSERT_TRUE(readMessage(message, text, binary));
    EXPECT_EQ(text, written);
    EXPECT_EQ(binary, "\0\xff!"s);
  }
}

TEST(Cmime, TextsAndGroupMessagesHaveNoBinarySection) {
  std::string text, binary, utf16;
  // The x before the marker must vanish, and 19:30 must not pass for a section length, as no
  // binary marker precedes it.
  EXPECT_TRUE(readMessage(withBody("x" + marker + "\r\nat 19:30\nor later\n"), text, binary));
  EXPECT_EQ(text + binary, "at 19:30\nor later");
  yul::string::utf16::fromUtf8(utf16, marker + "AB", 0, std::string::npos, true);
  EXPECT_TRUE(readMessage(withBody(utf16, 1), text, binary));
  EXPECT_EQ(text, "AB");
  EXPECT_FALSE(readMessage(withBody(marker + "\nat 19:30 kgx:AAAA;"), text, binary));
  EXPECT_EQ(text + binary, "");
}

TEST(Cmime, SaysWhatIsWrong) {
  const std::pair<std::string, const char*> cases[] = {
      {"\x02", "Unknown CMIME command=0x02"},
      {"\x02\x10", "No TLE header at pos=2"},
      {"\x02\x10\0"s, "No body after TLE header at pos=3"},
      {"\x02\x10\x04\x01", "Short TLE header at pos=4"},
      {"\x02\x10\x04\x05x", "No room for TLE header value at pos=4"},
      {"\x02\x10\0\x01\x02"s, "Invalid content-type header at pos=3"},
      {head + "\x80", "Failed to parse encoded body length at pos=8"},
      {head + '\0', "0 bytes is too short"},
      {head + "\x05x", "5 bytes exceeds the 1 bytes remaining"},
      {withBody("abc", 1), "UTF-16 encoded message body at pos=10, len=3"},
      {withBody("abc"), "Unrecognized"},
      {withBody(marker + "-------o-------3:AAA"), "Failed to base64 decode"},
  };
  for (const auto& [message, error] : cases) {
    std::string text, binary;
    // The init-capture gives the structured binding a name of its own, as some compilers refuse to
    // capture one directly.
    const auto read = [&, &message = message] { readMessage(message, text, binary); };
    EXPECT_THAT(read, testing::ThrowsMessage<invalid_message>(testing::HasSubstr(error)));
  }
}

}  // namespace
}  // namespace kmx::cmime
