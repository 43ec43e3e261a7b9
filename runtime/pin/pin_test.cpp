#include "runtime/pin/pin.h"

#include <gtest/gtest.h>

#include <sstream>

using yul::pin::Pin;

TEST(Pin, HasOneFormOnly) {
  const std::pair<const char*, const char*> cases[] = {
      {"1", "00000001"}, {"FFFFFFFF", "ffffffff"}, {"aB", "000000ab"}, {"0", "00000000"}};
  for (const auto& [text, canonical] : cases) {
    EXPECT_TRUE(yul::pin::isValid(text));
    EXPECT_EQ(Pin(text).text(), canonical);
  }
  EXPECT_EQ(Pin(), Pin("0"));
  EXPECT_EQ(Pin(), yul::pin::nullPin);
  EXPECT_LT(Pin("9"), Pin("A"));
  EXPECT_EQ(Pin("FFFFFFFF").toUint32(), 4294967295u);
  EXPECT_EQ(Pin("2A").toUint32(), 42u);
  EXPECT_EQ(yul::pin::toUpper("00abcdef"), "00ABCDEF");
}

TEST(Pin, RefusesOtherText) {
  // The second text is what the message shows: normalised up to the offending character.
  const std::pair<const char*, const char*> cases[] = {
      {"", ""}, {"123456789", "123456789"}, {"1 2", "1 2"}, {"0x12", "0x12"}, {"AbG", "abG"}};
  for (const auto& [text, shown] : cases) {
    EXPECT_FALSE(yul::pin::isValid(text));
    try {
      Pin pin(text);
      ADD_FAILURE() << text;
    } catch (const yul::pin::exception& error) {
      EXPECT_EQ(error.what(), "yul::pin::invalid_pin: " + std::string(shown));
    }
  }
  EXPECT_EQ(yul::pin::fromSubstring("pin:2A!", 4, 2).text(), "0000002a");
  EXPECT_THROW(yul::pin::fromSubstring("2a", 3), std::out_of_range);
}

TEST(Pin, IsReadAsAWord) {
  Pin pin("7");
  std::istringstream in("xyz 2A");
  EXPECT_FALSE(in >> pin);
  EXPECT_EQ(pin, Pin("7"));
  in.clear();
  EXPECT_TRUE(in >> pin);
  EXPECT_EQ(pin, Pin("2a"));
}
