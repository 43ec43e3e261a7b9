/*
 * Feeds JSON to the stream parser in pieces and checks that the callbacks do not depend on where
 * the text is cut. Two parsers write down what they see, opening a bracket when made and closing
 * it when destroyed, and the one for objects nests by returning another parser for a member. A
 * seeded generator makes documents, some of them damaged, and each is read whole, byte by byte and
 * in random pieces. Further tests cover errors, the moment an element is handed over, and long or
 * deep input.
 */
#include "runtime/json/stream.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <sstream>

using namespace yul::json::parser;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

using Log = std::ostringstream;

// The bracket in the destructor shows when the driver lets go of the parser, also when an
// exception unwinds it. The log must therefore outlive the driver.
struct Elements : StreamArrayParser {
  Elements(StreamDriver& driver, Log& log) : StreamArrayParser(driver), log(log) { log << "["; }
  ~Elements() override { log << "]"; }
  std::unique_ptr<StreamParser> onElement() override {
    // Takes the whole element at once, nested or not, so no further parser is returned for it.
    const Node value = pro_readValue();
    log << value << ";";
    return {};
  }
  Log& log;
};

// Writes down all that happens. The key says what becomes of a member.
struct Members : StreamObjectParser {
  Members(StreamDriver& driver, Log& log) : StreamObjectParser(driver), log(log) { log << "{"; }
  ~Members() override { log << "}"; }
  std::unique_ptr<StreamParser> onMember(const std::string& key) override {
    // The key is logged before the nested parser is made, because that constructor writes the
    // bracket: the log must read members{ and not {members.
    if (key == "members" || key == "elements") log << key;
    if (key == "members") return std::make_unique<Members>(driver_, log);
    if (key == "elements") return std::make_unique<Elements>(driver_, log);
    // The base version passes over the value, so a dropped member leaves no trace in the log.
    if (key == "dropped") return StreamObjectParser::onMember(key);
    const Node value = pro_readValue();
    log << key << "=" << value << ";";
    return {};
  }
  Log& log;
};

// What happens when the text comes in pieces that end at these places, and how it ends.
std::string read(const std::string& text, const std::vector<std::size_t>& cuts = {}) {
  Log log;
  std::string error;
  try {
    // The parser gets a reference to a driver that is not constructed yet, so its constructor may
    // store the reference but not use the driver. An exception destroys the driver before the
    // handler runs, so the closing brackets come ahead of the error.
    StreamDriver driver(std::make_unique<Members>(driver, log));
    std::size_t start = 0;
    // Cuts must ascend, since cut - start is unsigned; two equal ones feed an empty piece.
    for (const std::size_t cut : cuts) {
      driver.feed(std::string(text, start, cut - start), false);  // a buffer of its own
      start = cut;
    }
    driver.feed(std::string(text, start), true);
  } catch (const invalid_json& thrown) {
    error = thrown.what();
    // The position and the text shown around it are dropped. A message without this marker would
    // make erase throw.
    error.erase(error.find(" at position"));
    // Without a quoted token find gives npos, which min turns into the end, so nothing is erased.
    // The quote in Expected '"' survives, as no blank comes before it.
    error.erase(std::min(error.find(" \""), error.size()));  // a token may be cut there
  }
  return log.str() + error;
}

class Documents {
 public:
  std::string next() {
    std::string text = space() + object(4) + space();
    // One text in three gets a byte replaced by a character that means something in JSON, which
    // may or may not break it. The text holds at least {}, so pick is not called with zero.
    if (pick(3) == 0) text[pick(text.size())] = "{}[]\",:\\ 1.-etn"[pick(15)];
    // One in ten loses at least its last byte and may be left empty.
    if (pick(10) == 0) text.resize(pick(text.size()));
    return text;
  }

  // Gives 0 to count - 1; a count of zero would divide by zero.
  std::size_t pick(std::size_t count) { return random_() % count; }

 private:
  // A "members" value nests whatever the depth has come to. It still ends, since an object has two
  // members on average and only one key in six nests this way.
  std::string object(int depth) {
    std::string text = "{" + space();
    const std::size_t size = pick(5);
    for (std::size_t i = 0; i < size; ++i) {
      // Keys are put in as JSON source, so a cut can fall inside an escape; a key may also come
      // twice in one object.
      static const std::string keys[] = {"members", "elements", "dropped", "a", "\\u00e9\\\"", ""};
      const std::string key = keys[pick(std::size(keys))];
      text += (i ? "," : "") + space() + '"' + key + '"' + space() + ":" + space();
      // Members hands these two keys to parsers that demand an object and an array, so another
      // value would be refused.
      text += key == "members"    ? object(depth - 1)
              : key == "elements" ? array(depth - 1)
                                  : value(depth - 1);
      text += space();
    }
    return text + "}";
  }

  std::string array(int depth) {
    std::string text = "[" + space();
    const std::size_t size = pick(4);
    for (std::size_t i = 0; i < size; ++i)
      text += (i ? "," : "") + space() + value(depth - 1) + space();
    return text + "]";
  }

  std::string value(int depth) {
    static const std::string scalars[] = {"null", "true",     "false",
                                          "0",    "-12.5e+3", "\"\"",
                                          "7",    "\"x\"",    "\"\\ud83d\\ude00, \\\\\\\" ]}\""};
    // Here the depth bounds the nesting: at zero or below only scalars come.
    if (depth > 0 && pick(3) == 0) return pick(2) ? object(depth) : array(depth);
    return scalars[pick(std::size(scalars))];
  }

  std::string space() { return std::string(pick(4) ? 0 : pick(3), ' '); }

  // The fixed seed lets a failing run be repeated.
  std::mt19937 random_{1};
};

}  // namespace

TEST(JsonStream, GivesTheSameHoweverTheTextIsCut) {
  Documents documents;
  int valid = 0;
  for (int i = 0; i < 600; ++i) {
    const std::string text = documents.next();
    const std::string whole = read(text);
    // A read without an error ends with the brace of the root parser; an error text would come
    // after it.
    valid += whole.ends_with('}');
    std::vector<std::size_t> everywhere(text.size());
    // The cuts run from 1 to the size, so each piece has one byte and the final feed is empty.
    std::iota(everywhere.begin(), everywhere.end(), 1);
    ASSERT_EQ(read(text, everywhere), whole) << text;
    for (int j = 0; j < 5; ++j) {
      std::vector<std::size_t> cuts(documents.pick(6));
      for (auto& cut : cuts) cut = documents.pick(text.size() + 1);
      std::sort(cuts.begin(), cuts.end());
      ASSERT_EQ(read(text, cuts), whole) << text;
    }
  }
  // These bounds guard the generator: enough documents must pass and enough must fail for the
  // comparison to mean something.
  EXPECT_GT(valid, 300);
  EXPECT_LT(valid, 580);
}

TEST(JsonStream, WalksAndRefuses) {
  const std::string error = "yul::json::parser::invalid_json: ";
  // For {"elements":{}} the log holds elements[] although no array came: the parser is made before
  // its opening bracket is looked for.
  struct {
    std::string text, happens;
  } cases[] = {
      {R"({"a":[1, {"b":2}],"dropped":[3],"elements":[4,"5"],"members":{"c":null}} )",
       R"({a=[1,{"b":2}];elements[4;"5";]members{c=null;}})"},
      {R"({"elements":[]})", "{elements[]}"},
      {R"({"elements":[1 2]})", "{elements[1;]}" + error + "Expected ',' or ']'"},
      {R"({"elements":{}})", "{elements[]}" + error + "expected '['"},
      {R"({"members":[]})", "{members{}}" + error + "expected '{'"},
      {R"({1:2})", "{}" + error + "Expected '\"' or '}'"},
      {R"({"a":1,})", "{a=1;}" + error + "Expected '\"' or '}'"},
      {R"({"a":1 "b":2})", "{a=1;}" + error + "Expected ',' or '}'"},
      {R"({"a" 1})", "{}" + error + "expected ':'"},
      {"{} x", "{}" + error + "trailing non-whitespace"},
      {R"({"elements":[1)",
       "{elements[1;]}yul::json::parser::incomplete_json: premature end of input"},
  };
  for (const auto& c : cases) EXPECT_EQ(read(c.text), c.happens) << c.text;
}

TEST(JsonStream, HandsOverWhatIsComplete) {
  Log log;
  StreamDriver driver(std::make_unique<Elements>(driver, log));
  // A value is handed over once something behind it is seen: the 2 may go on, and with the 3 it
  // becomes 23, reported at the comma. The string waits for the next piece too.
  const std::pair<std::string, std::string> pieces[] = {
      {"[1, 2", "1;"}, {"3", ""}, {", \"x", "23;"}, {"\"", ""}, {"]", "\"x\";]"}, {" ", ""}};
  for (const auto& [piece, happens] : pieces) {
    // The first round also clears the "[" that the constructor wrote.
    log.str("");
    driver.feed(piece, false);
    EXPECT_EQ(log.str(), happens) << piece;
  }
  driver.feed("", true);
}

TEST(JsonStream, TellsItsOwnTextFromOthers) {
  struct Nested : StreamArrayParser {
    using StreamArrayParser::StreamArrayParser;
    std::unique_ptr<StreamParser> onElement() override {
      // Each string is read as a document of its own, so its errors arise inside a callback.
      yul::json::parser::parse(pro_readValue().asString());
      return {};
    }
  };
  StreamDriver driver(std::make_unique<Nested>(driver));
  driver.feed(R"(["[1]", )", false);
  // The driver waits for more when its own text stops short, but [1 is the callback's text and
  // will not grow, so the error must come through.
  EXPECT_THROW(driver.feed(R"("[1", )", false), incomplete_json);
}

TEST(JsonStream, TakesHostileTextInLinearTime) {
  std::string deep;
  for (int i = 0; i < 100'000; ++i) deep += R"({"members":)";
  EXPECT_THAT(read(deep), EndsWith("nested too deeply"));

  for (const std::string start : {R"({"a":")", R"({")", R"({"a":1)", R"({"a":1.,)", "{", "{} ,"}) {
    // The rest comes in about 4,000 pieces. Where it is one long token, starting over from its
    // first byte at each piece would read some eight billion bytes.
    const std::string text = start + std::string(4'000'000, start == "{" ? ' ' : '1');
    std::vector<std::size_t> cuts;
    for (std::size_t cut = 1000; cut < text.size(); cut += 1000) cuts.push_back(cut);
    // Matches both incomplete_json and invalid_json, as either may end a read here.
    EXPECT_THAT(read(text, cuts), HasSubstr("_json: ")) << start;
  }
}
