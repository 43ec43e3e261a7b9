/*
 * Checks the JSON reader from the raw text to the converted value. Two helpers serve the tables of
 * cases: one turns a thrown error into its message, the other parses a text and writes it back, so
 * whole results can be compared as strings. The tests go through the reader's layers in turn:
 * syntax and its error messages, lookup and iteration, the shared lifetime of a document, scalar
 * conversion, the places named in access errors, and very large or deep input. A last test covers
 * the log form of a value.
 */
#include "runtime/json/reader.h"

#include <gmock/gmock.h>

#include <functional>
#include <sstream>

#include "runtime/json/logged_json.h"
#include "runtime/pin/pin.h"

using namespace std::string_literals;
using namespace yul::json::parser;
using testing::HasSubstr;

namespace {

// The text of the exception that the call throws, which must be an Error.
template <class Error>
std::string failure(const std::function<void()>& call) {
  // Any other standard exception still yields a text, so a wrong type shows up in the failed
  // comparison together with its message.
  try {
    call();
  } catch (const Error& error) {
    return error.what();
  } catch (const std::exception& error) {
    return "another exception: "s + error.what();
  }
  // Reached when the call returns normally; it equals no expected message, so a missing throw
  // fails the test too.
  return "nothing thrown";
}

// Prints through Place::write, so strings are unescaped while reading and escaped anew, and other
// scalars come out as the token they had.
std::string rewrite(const std::string& text) {
  std::ostringstream out;
  out << parse(text);
  return out.str();
}

}  // namespace

TEST(JsonReader, WritesBackWhatItRead) {
  struct {
    std::string text, rewritten;
  } cases[] = {
      {"  {\t}\r\n", "{}"},
      {"[ ]", "[]"},
      {"\v\f[1 ,-0.50e+3,[ ],{} , null,true,false,\"\"]",
       "[1,-0.50e+3,[],{},null,true,false,\"\"]"},
      {R"({"b":1,"a":{"x":[{"y":"z"}]},"b":2})", R"({"b":1,"a":{"x":[{"y":"z"}]},"b":2})"},
      {R"("\u0041\/\"\\\b\f\n\r\t\x")", R"("A/\"\\\b\f\n\r\tx")"},
      {R"("a long text without any escapes, then \u00e9 and more")",
       "\"a long text without any escapes, then \xc3\xa9 and more\""},
      {R"("\ud83d\ude00")", "\"\xf0\x9f\x98\x80\""},
      {R"("\uD83D.\ude00\ud83d\u0041")",
       "\"\xed\xa0\xbd.\xed\xb8\x80\xed\xa0\xbd"
       "A\""},
      {R"("\u12")", R"("u12")"},
      {R"("\u12g4\u")", R"("u12g4u")"},
      {R"({"\u0061\"":"\\"})", R"({"a\"":"\\"})"},
      {"\"\x01\xff\"", "\"\\u0001\xff\""},
      {"-0", "-0"},
      {R"({"a":1})", R"({"a":1})"},
  };
  for (const auto& c : cases) EXPECT_EQ(rewrite(c.text), c.rewritten) << c.text;
}

// The text around the fault shows how the document is built, but not what it says.
TEST(JsonReader, NamesTheFaultAndItsPlace) {
  struct {
    std::string text, error;
  } cases[] = {
      {"", "incomplete_json: premature end of input at position 0: <--HERE--"},
      {" {", "incomplete_json: premature end of input at position 2:  {<--HERE--"},
      {"{} x", "invalid_json: trailing non-whitespace at position 3: {} --HERE-->*<--HERE--"},
      {"[1,]", "invalid_json: illegal scalar value \"\" at position 3: [*,--HERE-->]<--HERE--"},
      {"[1", "incomplete_json: premature end of input at position 2: [*<--HERE--"},
      {"[1 2]", "invalid_json: array expected ',' or ']' at position 3: [* --HERE-->*<--HERE--]"},
      {R"({"a" 1})", R"(invalid_json: expected ':' at position 5: {"*" --HERE-->*<--HERE--})"},
      {R"({"a":1 2})",
       R"(invalid_json: object expected ',' or '}' at position 7: {"*":* --HERE-->*<--HERE--})"},
      {"{1:2}", "invalid_json: object expected '\"' at position 1: {--HERE-->*<--HERE--:*}"},
      {R"({"a":1,})",
       R"(invalid_json: object expected '"' at position 7: {"*":*,--HERE-->}<--HERE--)"},
      {R"("ab\)", R"(incomplete_json: premature end of input at position 4: "***<--HERE--)"},
      {R"("ab\")", R"(incomplete_json: premature end of input at position 5: "***"<--HERE--)"},
      {"-", R"(incomplete_json: premature end of number "*" at position 0: --HERE-->*<--HERE--)"},
      {"[\"<" + std::string(40, 'b') + "\" x" + std::string(40, 'a'),
       "invalid_json: array expected ',' or ']' at position 45: " + std::string(30, '*') +
           "\" --HERE-->*<--HERE--" + std::string(31, '*')},
  };
  for (const auto& c : cases) {
    // Asking for invalid_json also takes an incomplete_json, which derives from it; the name in
    // the message tells which of the two was thrown.
    EXPECT_EQ(failure<invalid_json>([&] { parse(c.text); }), "yul::json::parser::" + c.error);
  }
  // The bracket is compared after leading blanks are skipped, hence position 1, and before a tree
  // is built.
  EXPECT_EQ(failure<invalid_json>([] { Object(" [1]"); }),
            "yul::json::parser::invalid_json: expected '{' at position 1:  --HERE-->[<--HERE--*]");

  // A token is incomplete when more characters could still make it valid, as 1e could become 1e5,
  // and illegal when nothing added would help, as with 01.
  const std::pair<const char*, std::vector<const char*>> tokens[] = {
      {"incomplete_json: premature end of number \"", {"-", "1.", "1e", "-1.5E+"}},
      {"incomplete_json: premature end of scalar value \"", {"tru", "n", "fals"}},
      {"invalid_json: illegal scalar value \"", {"01", "+1", ".5", "1.e5", "--", "truex", "nul1"}},
  };
  for (const auto& [error, texts] : tokens) {
    for (const char* text : texts) {
      EXPECT_THAT(failure<invalid_json>([&] { parse(text); }), HasSubstr(error)) << text;
    }
  }
}

// Keys may repeat: lookup gives the first "a", while size and iteration count both, which makes
// four members. Keys are compared with regard to case, so "A" is absent.
TEST(JsonReader, FindsMembersAndElements) {
  const Object object(R"({"a":"first","list":[1,[2],3],"a":"second","null":null})");
  EXPECT_EQ(object.get("a").asString(), "first");
  EXPECT_FALSE(object.find("A"));
  EXPECT_EQ(object.size(), 4u);
  std::string keys;
  for (const auto& [key, value] : object)
    keys += std::string(key) + (value.isArray() ? "[] " : " ");
  EXPECT_EQ(keys, "a list[] a null ");

  const Array list = object.get("list").asArray();
  EXPECT_EQ(list.at(1).asArray().at(0).asUint32(), 2u);
  EXPECT_EQ(list.size(), 3u);
  const Array nested(R"([0,[1,{"a":[2,2]},[3]],{"b":4},"5",[],[[[6]]]])");
  std::string elements;
  // Elements take up differing room in the tree, so at has to pass over nested ones whole: index 2
  // must give {"b":4} and not something inside index 1.
  for (std::size_t i = 0; i < nested.size(); ++i) nested.at(i).write(elements += ' ');
  EXPECT_EQ(elements, R"( 0 [1,{"a":[2,2]},[3]] {"b":4} "5" [] [[[6]]])");

  EXPECT_EQ(object.getOptionalString("absent"), std::nullopt);
  // A missing member gives nothing, but a null one throws; asOptional is the way to have null give
  // nothing.
  EXPECT_THROW(object.getOptionalString("null"), null_value);
  EXPECT_EQ(object.get("null").asValue().asOptional<int>(), std::nullopt);
}

// After each statement the temporaries are gone and node alone holds the tree. Assigning the
// second result swaps it in, and the first document goes with the parameter that took it over.
TEST(JsonReader, KeepsTheDocumentWhileAnythingPointsIntoIt) {
  Node node = parse(R"({"a":[{"b":"text"}]})").asObject().get("a").asArray().at(0);
  std::string text;
  for (const auto& [key, value] : node.asObject()) text += value.asString();
  EXPECT_EQ(text, "text");
  node = parse("[7]").asArray().at(0);
  EXPECT_EQ(node.asUint32(), 7u);
}

// Numbers are held as text and converted on request, so one member can be read as several types:
// 300 fits uint16_t but not the one-byte types further down.
TEST(JsonReader, ConvertsScalars) {
  const Object o(
      R"({"n":-1,"big":18446744073709551615,"300":300,"d":-2.5e-3,"t":true,"s":"x","+7":"+7",)"
      R"("min":"-9223372036854775808","yes":"true","pin":"2A","-128":-128,"inf":"-INF"})");
  const auto value = [&](const char* key) { return o.get(key).asValue(); };
  EXPECT_EQ(value("n").as<int8_t>(), -1);
  EXPECT_EQ(value("-128").as<int8_t>(), -128);
  EXPECT_EQ(value("300").as<uint16_t>(), 300);
  EXPECT_EQ(value("big").as<uint64_t>(), UINT64_MAX);
  EXPECT_EQ(value("d").as<double>(), -0.0025);
  // A leading plus is refused in a JSON number, but inside a String the lexical conversion takes
  // it.
  EXPECT_EQ(value("+7").asFromString<uint32_t>(), 7u);
  EXPECT_EQ(value("min").asFromString<int64_t>(), INT64_MIN);
  // Infinity has no JSON number either; from a String the conversion knows it by name, also in
  // capitals.
  EXPECT_EQ(value("inf").asFromString<float>(), -std::numeric_limits<float>::infinity());
  EXPECT_TRUE(value("t").as<bool>());
  EXPECT_TRUE(value("yes").asFromString<bool>());
  // A Pin is not Basic, so it is made by the template that parses or streams a type from a String.
  EXPECT_EQ(o.getOptional<yul::pin::Pin>("pin")->text(), "0000002a");
  // A callable picks the overload that hands over the String's text; here it returns the length of
  // "x".
  EXPECT_EQ(value("s").as([](const std::string& text) { return text.size(); }), 1u);

  // The reason is added only where the lexical conversion itself fails. -1 as an unsigned type is
  // stopped before it and 300 as a one-byte type after it, so those messages end without one.
  const std::string cast =
      " (bad lexical cast: source type value could not be interpreted as target)";
  struct {
    std::function<void()> read;
    std::string error;
  } cases[] = {
      {[&] { value("n").as<uint32_t>(); }, "can't convert Number scalar \"-1\""},
      {[&] { value("300").as<uint8_t>(); }, "can't convert Number scalar \"300\""},
      {[&] { value("300").as<int8_t>(); }, "can't convert Number scalar \"300\""},
      {[&] { value("d").as<int>(); }, "can't convert Number scalar \"-2.5e-3\"" + cast},
      {[&] { value("big").as<int64_t>(); },
       "can't convert Number scalar \"18446744073709551615\"" + cast},
      {[&] { value("s").asFromString<int>(); }, "can't convert String scalar \"x\"" + cast},
      {[&] { value("s").as<yul::pin::Pin>(); },
       "can't convert String scalar \"x\" (yul::pin::invalid_pin: x)"},
      {[&] { value("s").asFromString<bool>(); }, "scalar type is String"},
      {[&] { value("s").as<int>(); }, "scalar type is String"},
      {[&] { value("n").as<std::string>(); }, "scalar type is Number"},
      {[&] { value("n").as<bool>(); }, "scalar type is Number"},
      {[&] { o.get("n").asObject(); }, "not an object"},
      {[&] { o.get("n").asArray(); }, "not an array"},
  };
  // The object was made directly from a text, so its members have an empty path and the errors say
  // root.
  for (const auto& c : cases) {
    EXPECT_EQ(failure<wrong_type>(c.read),
              "yul::json::parser::wrong_type: " + c.error + " at root");
  }
}

// The members of an object that is read as such have no place of their own.
TEST(JsonReader, TellsWhereAnAccessFailed) {
  const std::string text = R"({"list":[0,{"a\"b":null}]})";
  // Both ways of reading run through the same steps: parse gives paths that start with ["list"],
  // while Object(text) leaves that first key out.
  for (const bool bare : {false, true}) {
    const std::string list = bare ? "" : "[\"list\"]";
    const Object top = bare ? Object(text) : parse(text).asObject();
    const Object inner = top.get("list").asArray().at(1).asObject();
    const auto error = [&](const char* name, const std::string& path) {
      return std::string("yul::json::parser::") + name + ": at " + path;
    };
    EXPECT_EQ(failure<null_value>([&] { inner.getOptionalBool("a\"b"); }),
              error("null_value", list + "[1][\"a\\\"b\"]"));
    // The missing key goes into the message as it was asked for, with its quote bare, whereas the
    // path escapes the quote in a"b.
    EXPECT_EQ(failure<no_such_key>([&] { inner.get("\"x"); }),
              error("no_such_key", list + "[1][\"\"x\"]"));
    // The lookup adds the missing key to the path itself, so it is named even in the bare case.
    EXPECT_EQ(failure<no_such_key>([&] { top.get("x"); }), error("no_such_key", "[\"x\"]"));
    EXPECT_EQ(failure<no_such_index>([&] { top.get("list").asArray().at(2); }),
              error("no_such_index", list + "[2]"));
    EXPECT_EQ(failure<access_exception>([&] { top.get("list").asString(); }),
              "yul::json::parser::wrong_type: not a scalar at " + (bare ? "root" : list));
  }
}

// Neither the stack nor the time may give out, whatever a peer sends.
TEST(JsonReader, TakesHostileTextInLinearTime) {
  // The pieces repeat brackets, quotes, backslashes, half tokens and blanks up to two million
  // bytes, so a reader that recursed without limit or went back for each piece would show it.
  const std::size_t size = 2'000'000;
  for (const std::string piece :
       {"[", "{\"a\":", "[[],", "\"", "\\", "-", "1e", "\"\\u", " ", "[1.,"}) {
    std::string text;
    while (text.size() < size) text += piece;
    EXPECT_THROW(parse(text), invalid_json) << piece;
  }
  std::string deep;
  // 500 pieces open 1000 levels, arrays and objects in turn, which is past the limit.
  for (int i = 0; i < 500; ++i) deep += "[{\"a\":";
  EXPECT_THAT(failure<invalid_json>([&] { parse(deep); }), HasSubstr("nested too deeply"));

  std::string list = "[\"\"";
  while (list.size() < size) list += ",\"\"";
  // The list has over 660,000 elements. The message of a refusal names the element's index, so
  // finding that by counting from the front each time would make the 100,000 refusals quadratic.
  const Node wide = parse(list + "]");
  int refused = 0;
  for (const Node& element : wide.asArray()) {
    try {
      element.asBool();
    } catch (const wrong_type&) {
      if (++refused == 100'000) break;
    }
  }
  EXPECT_EQ(refused, 100'000);
}

// "u" has no key and comes as it is, and "7" stays because id is a known key. The draft is an
// object, so its own members are judged and its message is hidden. Only strings are masked, so
// true stays.
TEST(LoggedJson, ShowsOnlyTheTextsThatNameSomething) {
  EXPECT_EQ(
      yul::json::loggedJson(parse(R"(["u",{"id":"7","read":true,"draft":{"message":"psst"}}])")),
      R"(["u",{"id":"7","read":true,"draft":{"message":"*sensitive*"}}])");
}
