/*
 * Checks the text that the JSON writer appends to a string: members and elements in the order of
 * the calls, escapes, number formats and closing brackets. A writer closes its bracket when it is
 * destroyed, so scopes, temporaries and the order of destruction decide when the text is complete.
 */
#include "runtime/json/writer.h"

#include <gtest/gtest.h>

#include <limits>
#include <stdexcept>

using yul::json::Array;
using yul::json::Object;

TEST(JsonWriter, WritesMembersInTheOrderOfTheCalls) {
  std::string text;
  {
    // Ends with the block, so the text is whole only after it; the array, declared later, closes
    // first.
    Object object(text);
    object.add("text", "a")
        .add("no", false)
        .add("long", std::numeric_limits<int64_t>::min())
        .addOptional("absent", std::optional<std::string>())
        .addOptional("present", std::optional<bool>(true))
        .addNumber("bare", std::numeric_limits<uint64_t>::max())
        .addQuoted("quoted", int8_t{-7})
        .addOptionalNumber("count", std::optional<uint32_t>(4294967295u))
        .addOptionalQuoted("none", std::optional<uint32_t>())
        .addRaw("raw", R"({"a": 1})")
        .add(R"(a"\)", "");
    object.addObject("empty");
    Array array = object.addArray("list");
    array.add("x").addNumber(-1).addQuoted(2u).add(true).addRaw("null");
    // The temporary lives to the end of the statement, so id is written before the brace closes.
    array.addObject().add("id", "1");
    array.addObject();
  }
  EXPECT_EQ(text, R"({"text":"a","no":false,"long":"-9223372036854775808","present":true,)"
                  R"("bare":18446744073709551615,"quoted":"-7","count":4294967295,"raw":{"a": 1},)"
                  R"("a\"\\":"","empty":{},"list":["x",-1,"2",true,null,{"id":"1"},{}]})");
}

// The zero byte is given with its length, as a view of a plain literal would end there. Bytes from
// 0x80 up pass unchanged, even \xff, which is no UTF-8.
TEST(JsonWriter, EscapesWhatAStringCannotHold) {
  struct {
    std::string_view text, escaped;
  } cases[] = {
      {"\x01\x1b\x1f\x7f", R"(\u0001\u001b\u001f\u007f)"},
      {"\b\t\n\f\r", R"(\b\t\n\f\r)"},
      {R"(say "\/")", R"(say \"\\/\")"},
      {{"\0", 1}, R"(\u0000)"},
      {"gr\xc3\xbc\xc3\x9f \xff", "gr\xc3\xbc\xc3\x9f \xff"},
      {"", ""},
  };
  for (const auto& c : cases) {
    std::string output = "> ";
    yul::json::escape(output, c.text);
    EXPECT_EQ(output, "> " + std::string(c.escaped));
  }
}

// Seventeen significant digits bring back the same double, hence 0.10000000000000001; infinity and
// NaN have no JSON form and become null.
TEST(JsonWriter, WritesNumbersThatEveryReaderTakes) {
  const double infinite = std::numeric_limits<double>::infinity();
  std::string text;
  Array(text)
      .addNumber(0.1)
      .addNumber(1.0)
      .addNumber(-1e300)
      .addNumber(1e-7)
      .addNumber(std::numeric_limits<double>::denorm_min())
      .addNumber(infinite)
      .addNumber(-std::numeric_limits<double>::quiet_NaN());
  EXPECT_EQ(text,
            "[0.10000000000000001,1,-1.0000000000000001e+300,9.9999999999999995e-08,"
            "4.9406564584124654e-324,null,null]");
}

TEST(JsonWriter, ClosesItsBracketsWhenAnExceptionPasses) {
  std::string text;
  try {
    Object object(text);
    Object inner = object.addObject("a");
    Array list = inner.addArray("b");
    // Unwinding destroys list, inner and object in that order, which gives ]}}.
    throw std::runtime_error("");
  } catch (const std::runtime_error&) {
  }
  EXPECT_EQ(text, R"({"a":{"b":[]}})");
}
