/*
 * Checks Calendar from outside: JSON and bytes go in through fromJson and fromBytes, and toJson
 * and toBytes show what was kept. The inputs are built from kEvent and kSeries by object, or from
 * stored properties by property and calendarOf, with small changes to which a result can be
 * traced. Errors are compared by their text through problemOf. The last tests take the conference
 * helpers and the log.
 */
#include "groups/media/calendar/calendar.h"

#include <gmock/gmock.h>

#include <map>

#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/recurrence.h"
#include "groups/media/calendar/time_zone_converter.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "testing/captured_log.h"
#include "testing/hex.h"

namespace kgx::calendar {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Property = cical::CalendarProperties;

// Built at the first call and then shared by the tests, which only read it.
const data::TimeZoneConverter& zones() {
  static const data::TimeZoneConverter converter;
  return converter;
}

Calendar fromJson(const std::string& json, const std::string& uri = "1f") {
  return {zones(), yul::json::parser::Object(json), uri};
}

// Stored bytes may hold zeros, so the end comes from the size of the string. How far pos has moved
// is not seen by the tests.
Calendar fromBytes(const std::string& bytes) {
  const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes.data());
  return {zones(), pos, pos + bytes.size()};
}

std::string toBytes(const Calendar& calendar) {
  std::string bytes;
  calendar.toCiCal(bytes);
  return bytes;
}

std::string toJson(const Calendar& calendar) {
  std::string text;
  {
    yul::json::Object element(text);
    calendar.mainEvent().toJson(element, calendar.children(), "v7");
  }
  return text;
}

// What reading the input throws.
std::string problemOf(const auto& read, const std::string& input) {
  // Only invalid_calendar is caught. An error of Event or yul::bits that the constructors fail to
  // wrap would escape and fail the test.
  try {
    read(input);
  } catch (const invalid_calendar& e) {
    return e.what();
  }
  return "none";
}

// Members of an object by their keys, of which those given replace or, when empty, remove others.
using Members = std::map<std::string, std::string>;
// A change with an empty value leaves the member out, while an empty JSON string is given as two
// quotation marks. The map sorts the keys, so the reader gets them in alphabetical order, whatever
// their order in the test.
std::string object(Members members, const Members& changes = {}) {
  for (const auto& [key, value] : changes) members[key] = value;
  std::string text;
  {
    // The writer closes the object when the block ends, so the text may be returned only after it.
    yul::json::Object writer(text);
    for (const auto& [key, value] : members) {
      if (!value.empty()) writer.addRaw(key, value);
    }
  }
  return text;
}

// Friday, 2 January 2015, 9:00 to 10:00 in Paris.
const Members kEvent = {
    {"freeBusyStatus", R"("Tentative")"},
    {"start", "1420185600"},
    {"end", "1420189200"},
    {"subject", R"("Größe, \"quoted\"")"},
    {"location", R"("Room 7")"},
    {"notes", R"("First line\nsecond line")"},
    {"conference", R"({"moderatorPhone":"555-0100","moderatorAccessCode":"98x7",)"
                   R"("participantPhone":"555-0101","participantAccessCode":"65"})"},
    {"allDayEvent", "true"},
    {"reminder", "4294967295"},
    {"sensitivity", R"("confidential")"},
    {"timezone", R"("Europe/Paris")"}};
// Has what each frequency needs, so that a test can change the frequency alone: dayInWeek for
// weekly, dayInMonth for monthly, weekInMonth and monthInYear for yearly-relative. 34 is Monday
// and Friday, 2 + 32. The exceptions are unsorted and one comes twice; WrittenForm shows that they
// leave sorted and single.
const Members kSeries = {{"frequency", R"("weekly")"},
                         {"interval", "2"},
                         {"weekStart", "1"},
                         {"dayInWeek", "34"},
                         {"dayInMonth", "40"},
                         {"weekInMonth", "65535"},
                         {"monthInYear", "12"},
                         {"until", "1577836800"},
                         {"exception", "[1420444800,1420185600,1420444800]"}};

// What a weekly series has no use for, dayInMonth, weekInMonth and monthInYear, is gone from the
// output, and the type is added. Confidential comes out as private.
TEST(Calendar, WrittenForm) {
  const Calendar calendar =
      fromJson(object(kEvent, {{"recurrence", object(kSeries)}, {"recurrenceId", "5"}}));
  EXPECT_EQ(
      toJson(calendar),
      R"({"uri":"1f","freeBusyStatus":"Tentative","start":1420185600,"end":1420189200,)"
      R"("subject":"Größe, \"quoted\"","location":"Room 7","notes":"First line\nsecond line",)"
      R"("conference":{"moderatorPhone":"555-0100","moderatorAccessCode":"98x7",)"
      R"("participantPhone":"555-0101","participantAccessCode":"65"},"allDayEvent":true,)"
      R"("reminder":4294967295,"sensitivity":"private","recurrenceId":5,)"
      R"("recurrence":{"type":"ActiveSync","frequency":"weekly","until":1577836800,)"
      R"("interval":2,"weekStart":1,"dayInWeek":34,"exception":[1420185600,1420444800]},)"
      R"("timezone":"Europe/Paris","syncVersion":"v7"})");
  using namespace std::literals;
  // Freebusy status and sensitivity are left out here, to show what is stored for them: the status
  // becomes 2, busy, and the sensitivity 0, public.
  const std::string bytes = toBytes(
      fromJson(R"({"subject":"","start":1,"end":2,"location":")" + std::string(199, 'x') + "\"}"));
  // Each property is a tag, a length and a payload, with numbers from the high byte down. A text
  // has 0x80 added to its tag and an encoding byte before it: 199 characters make 200 bytes, whose
  // length takes two bytes of 7 bits each, 0x81 0x48, that is 128 + 72. The s suffix keeps what
  // follows the first zero.
  EXPECT_THAT(bytes, StartsWith("\x16\x10\x01\x01\x01\x1a\x04\0\0\0\0\x31\x01\0"
                                "\x0b\x04\0\0\0\x01\x0c\x04\0\0\0\x02\x8d\x01\0\x8e\x81\x48\0x"s));
  // The URI 1f is stored as the number 0x1f. The first of the two last zeros ends the event, the
  // second the calendar.
  EXPECT_THAT(bytes, EndsWith("x\x02\x04\0\0\0\x1f\x1f\x02\0\x5a\x1c\x01\x02\0\0"s));
}

// A ß takes two bytes in UTF-8, and a cut between them would leave half a character. The lengths
// given to substr are bytes too.
TEST(Calendar, LongTextsAreCutBetweenCharacters) {
  std::string text;
  for (int i = 0; i < 30'000; ++i) text += "\u00df";
  const std::string number = '"' + text + '"';
  const Members members = {
      {"subject", '"' + text + '"'},
      {"location", '"' + text + '"'},
      {"notes", "\"x" + text + '"'},
      {"conference", object({{"participantPhone", number}, {"participantAccessCode", number}})}};
  const std::string json = toJson(fromJson(object(kEvent, members)));
  // The x puts each ß at an odd offset: x and 17,999 characters make 35,999 bytes, and one more
  // would make 36,001.
  EXPECT_THAT(json, HasSubstr("\"notes\":\"x" + text.substr(0, 35'998) + '"'));
  // 511 characters; another would make 1024 bytes.
  EXPECT_THAT(json, HasSubstr("\"subject\":\"" + text.substr(0, 1022) + '"'));
  // 127 characters; another would make 256 bytes.
  EXPECT_THAT(json, HasSubstr("\"participantAccessCode\":\"" + text.substr(0, 254) + '"'));
  // Uncut, the five texts would come to 300,001 bytes in UTF-8.
  EXPECT_LT(toBytes(fromJson(object(kEvent, members))).size(), 42'000);
}

// Both forms keep all, with every member left out once.
TEST(Calendar, ComesBackFromBothForms) {
  // Compares with the first written form rather than the input, since writing sorts the exceptions
  // and drops members that a frequency doesn't use.
  const auto check = [](const std::string& json) {
    const Calendar calendar = fromJson(json);
    const std::string expected = toJson(calendar);
    EXPECT_EQ(toJson(fromJson(expected)), expected);
    EXPECT_EQ(toJson(fromBytes(toBytes(calendar))), expected);
  };
  for (const auto& [key, value] : kEvent) {
    if (key != "start" && key != "end" && key != "subject") check(object(kEvent, {{key, ""}}));
  }
  check(object(kEvent, {{"conference", R"({"participantPhone":"1"})"}}));
  // An event with a parentUri needs a recurrenceId as well, or it is refused.
  check(object(kEvent, {{"parentUri", R"("ffffffff")"}, {"recurrenceId", "1420444800"}}));
  for (const char* frequency :
       {"daily", "weekly", "monthly", "yearly", "monthly-relative", "yearly-relative"}) {
    const Members named = {{"frequency", '"' + std::string(frequency) + '"'}};
    // No member is named none: object skips the empty change, so the series is checked whole too.
    for (const char* key : {"interval", "weekStart", "until", "exception", "none"}) {
      Members changes = named;
      changes[key] = "";
      check(object(kEvent, {{"recurrence", object(kSeries, changes)}}));
    }
    Members counted = named;
    // until must go, since a series that has it together with numOccurrences is refused as
    // ambiguous.
    counted["until"] = "";
    counted["numOccurrences"] = "20";
    check(object(kEvent, {{"recurrence", object(kSeries, counted)}}));
  }
}

TEST(Calendar, JsonThatIsRefused) {
  const auto read = [](const std::string& json) { fromJson(json); };
  // Each change is made to kEvent, which is accepted as it stands, so the error comes from the
  // change. 4294967296 is one more than 32 bits hold; the reminder in kEvent is the largest that
  // fits.
  const std::pair<Members, const char*> cases[] = {
      {{{"start", ""}}, "no_such_key: at [\"start\"]"},
      {{{"start", "-1"}}, "wrong_type"},
      {{{"start", "4294967296"}}, "wrong_type"},
      {{{"end", "1"}}, "Event end=1 is before start=1420185600"},
      {{{"subject", "null"}}, "null_value"},
      {{{"location", "null"}}, "null_value"},
      {{{"allDayEvent", R"("true")"}}, "wrong_type"},
      {{{"freeBusyStatus", R"("busy")"}}, "wrong_type"},
      {{{"freeBusyStatus", R"("Busy ")"}}, "wrong_type"},
      {{{"reminder", "4294967296"}},
       "Reminder value is too large for std::uint32_t; value=4294967296"},
      {{{"timezone", R"("Mars/Olympus")"}}, "Unknown timezone; value=Mars/Olympus"},
      {{{"parentUri", R"("1g")"}}, "Failed to get RelatedTo UID from parentUri=1g"},
      {{{"parentUri", R"("1")"}}, "no_such_key: at [\"recurrenceId\"]"},
  };
  for (const auto& [changes, problem] : cases) {
    // The text shows both layers: Event's error begins with its own type, and the constructor puts
    // it whole into an invalid_calendar.
    EXPECT_THAT(problemOf(read, object(kEvent, changes)),
                AllOf(StartsWith("kgx::calendar::invalid_calendar: kgx::calendar::invalid_event: "),
                      HasSubstr(problem)));
  }
  // These change the weekly kSeries, whose until is what makes numOccurrences ambiguous. A
  // dayInWeek of 128 fits into a byte but is beyond the sum of the seven day flags, 127, so its
  // value is refused; 256 no longer fits and fails as a wrong type.
  const std::pair<Members, const char*> series[] = {
      {{{"frequency", ""}}, "no_such_key: at [\"frequency\"]"},
      {{{"frequency", R"("hourly")"}}, "Invalid frequency value=hourly"},
      {{{"type", R"("iCal")"}}, "Invalid value for type; value=iCal"},
      {{{"frequency", R"("monthly-relative")"}, {"weekInMonth", ""}},
       "Missing required weekInMonth value for recurrence frequency=monthly-relative"},
      {{{"frequency", R"("yearly-relative")"}, {"weekInMonth", "6"}},
       "Invalid value for weekInMonth; value=6"},
      {{{"dayInWeek", "128"}}, "Invalid value for dayInWeek; value=128"},
      {{{"dayInWeek", "256"}}, "wrong_type"},
      {{{"weekStart", "7"}}, "Invalid value for weekStart; value=7"},
      {{{"monthInYear", "0"}}, "Invalid value for monthInYear; value=0"},
      {{{"dayInMonth", "-2"}}, "Invalid recurrenceDayOfMonth value=-2"},
      {{{"numOccurrences", "3"}}, "Ambiguous termination of recurrence"},
      {{{"dayInWeek", ""}}, "RecurrenceDayOfWeek is required for RecurrenceFrequency=Weekly"},
      {{{"frequency", R"("monthly")"}, {"dayInMonth", ""}},
       "RecurrenceDayOfMonth is required for RecurrenceFrequency=Monthly"},
      {{{"frequency", R"("yearly-relative")"}, {"monthInYear", ""}},
       "RecurrenceMonth is required for relative RecurrenceFrequency=Yearly"},
  };
  for (const auto& [changes, problem] : series) {
    EXPECT_THAT(problemOf(read, object(kEvent, {{"recurrence", object(kSeries, changes)}})),
                HasSubstr(problem));
  }
  // A URI is a hexadecimal number of at most 32 bits with nothing around it; 123456789 has nine
  // digits and is too large.
  for (const char* uri : {"", "g", "1 ", "123456789"}) {
    EXPECT_THAT(problemOf([&](const std::string& json) { fromJson(json, uri); }, object(kEvent)),
                HasSubstr("Failed to get UID from uri="));
  }
}

// One property as members' devices store it; the payload is given in hexadecimal.
std::string property(unsigned tag, std::string_view payload) {
  const std::string bytes = testing_support::fromHex(payload);
  // One byte holds the length, so a payload here must stay below 128 bytes; a longer one takes
  // more length bytes, as in WrittenForm.
  return static_cast<char>(tag) + std::string(1, static_cast<char>(bytes.size())) + bytes;
}

// The properties are added step by step, so that a test can stop before the times or the title and
// put in its own.
const std::string kTimeless =
    property(Property::Component, "01") + property(Property::Uid, "0000001f");
// Starts at 1420187136 and ends 0xe10, or 3600, seconds later.
const std::string kUntitled = kTimeless + property(Property::StartTimestamp, "54a65600") +
                              property(Property::EndTimestamp, "54a66410");
// The title is there but empty: its payload is the encoding byte alone. This makes 24 bytes, which
// the offsets in BytesThatAreRefused count on.
const std::string kRequired = kUntitled + property(Property::Summary | 0x80, "00");

// Two bytes go before the event and two zeros behind it, so kRequired becomes 28 bytes.
std::string calendarOf(const std::string& properties) {
  return "\x16\x10" + properties + std::string(2, '\0');
}

TEST(Calendar, BytesThatAreRefused) {
  const testing_support::CapturedLog log(2);
  const std::string daily = kRequired + property(Property::RecurrenceFrequency, "01");
  const std::string monthly = kRequired + property(Property::RecurrenceFrequency, "03");
  const std::string event =
      "Failed to parse calendar component data block; "
      "kgx::calendar::invalid_event: ";
  const std::string series = event + "kgx::calendar::invalid_recurrence: ";
  const std::string noEnd = "Failed to calculate the end of the recurrence; offset=2";
  const std::string noFirst = "Failed to calculate the first occurrence of the event; offset=2";
  // Offsets such as 22 and 24 count from the event's first byte: without Component, 21 bytes and
  // the zero are read before the lack is noticed, and a second Summary stands behind the 24 bytes
  // of kRequired. Tag 141 is Summary, 13, with 0x80 added. A daily count of 0xf4240, a million,
  // would last 86,400,000,000 seconds, far beyond 32 bits. An interval of 0x7fffffff passes the
  // check of its range and fails once the first occurrence is calculated. An until equal to the
  // start is refused as well.
  const std::pair<std::string, std::string> cases[] = {
      {"", "Failed to extract command bit; offset=0"},
      {"\x16", "Failed to extract version bit; offset=1"},
      {"\x16\x10", "No events parsed from CiCal calendar"},
      {calendarOf(kRequired) + '\1',
       "Unexpected data found at the end of the CiCAL data; pos=28; refusing Calendar"},
      {calendarOf(kRequired.substr(3)), event + "Missing required property=Component; offset=22"},
      {calendarOf(kUntitled), event + "Missing required property=Summary; offset=22"},
      {calendarOf(kRequired + property(Property::Summary, "41")),
       event + "Found duplicate property tag=Summary; offset=24"},
      {calendarOf(property(Property::Uid, "00001f")),
       "Failed to parse CiCal calendar: yul::bits::"},
      {calendarOf(property(Property::Uid, "000000001f")),
       event + "Unconsumed data in TLE for property=Uid; consumed=4; size=5; offset=2"},
      {calendarOf(property(Property::Component, "02")),
       event + "Invalid value for enumerated type; value=2"},
      {calendarOf(property(Property::Status, "04")),
       event + "Invalid value for enumerated type; value=4"},
      {calendarOf(property(Property::Sensitivity, "05")),
       event + "Invalid value for enumerated type; value=5"},
      {calendarOf(property(Property::RecurrenceBySetPosition, "0006")),
       event + "Invalid value for enumerated type; value=6"},
      {calendarOf(property(Property::Summary | 0x80, "")),
       event + "Missing Unicode encoding byte for property tag=141"},
      {calendarOf(property(Property::Summary | 0x80, "0a41")),
       event + "Unsupported Unicode Encoding Scheme=0a for property tag=141"},
      {calendarOf(property(Property::Summary | 0x80, "010041e2")),
       event + "Failed to convert tag=141 from UTF-16 to UTF-8"},
      {calendarOf(kTimeless + property(Property::Summary, "41") +
                  property(Property::StartTimestamp, "00000002") +
                  property(Property::EndTimestamp, "00000001")),
       event + "Event end=1 is before start=2"},
      {calendarOf(daily + property(Property::RecurrenceInterval, "00000000")),
       series + "Invalid recurrenceInterval value=0"},
      {calendarOf(daily + property(Property::RecurrenceInterval, "ffffffff")),
       series + "Event recurrenceInterval=4294967295 exceeds max limit of 'long'"},
      {calendarOf(daily + property(Property::RecurrenceInterval, "7fffffff")), event + noFirst},
      {calendarOf(monthly + property(Property::RecurrenceDayOfMonth, "00")),
       series + "Invalid recurrenceDayOfMonth value=0"},
      {calendarOf(monthly + property(Property::RecurrenceDayOfMonth, "01") +
                  property(Property::RecurrenceInterval, "7fffffff")),
       event + noFirst},
      {calendarOf(daily + property(Property::RecurrenceCount, "00000000")),
       series + "Invalid recurrenceCount value=0"},
      {calendarOf(daily + property(Property::RecurrenceCount, "000f4240")), event + noEnd},
      {calendarOf(monthly + property(Property::RecurrenceDayOfMonth, "01") +
                  property(Property::RecurrenceCount, "ffffffff")),
       event + noEnd},
      {calendarOf(daily + property(Property::RecurrenceUntil, "54a65600")),
       series + "recurrenceUntil value=1420187136 is before start=1420187136"},
  };
  for (const auto& [bytes, problem] : cases) {
    // Only the beginning is compared, so the wording of the yul::bits error is left open.
    EXPECT_THAT(problemOf(fromBytes, bytes),
                StartsWith("kgx::calendar::invalid_calendar: " + problem));
  }
  // Cut anywhere but before the last byte.
  const std::string whole = calendarOf(daily);
  for (std::size_t size = 0; size < whole.size() - 1; ++size) {
    EXPECT_NE(problemOf(fromBytes, whole.substr(0, size)), "none") << size;
  }
  // Here only the calendar's closing zero is missing, which the constructor allows; an exception
  // would fail the test.
  fromBytes(whole.substr(0, whole.size() - 1));
}

TEST(Calendar, BytesOfOtherClients) {
  const auto summary = [](const std::string& text) {
    return fromBytes(calendarOf(kUntitled + text)).mainEvent().summary;
  };
  // Without 0x80 in the tag a byte is a character, 0xdf for ß, and the zero at the end is dropped.
  EXPECT_EQ(summary(property(Property::Summary, "47726f df 00")), "Groß");
  // Encoding byte 1 means UTF-16 with the high byte first; d83d de00 is the surrogate pair of one
  // emoji.
  EXPECT_EQ(summary(property(Property::Summary | 0x80, "01 20ac d83d de00")), "€😀");

  // Tag 0x7f is unknown and passed over, a repeated ExclusionTimestamp is merged while a repeated
  // Summary is refused, and another zero may follow the calendar.
  const Calendar calendar = fromBytes(
      calendarOf(kRequired + property(0x7f, "01 02") + property(Property::RelatedTo, "000000aa") +
                 property(Property::RecurrenceFrequency, "03") +
                 property(Property::RecurrenceDayOfMonth, "28") +
                 property(Property::TimeZoneIndex, "0069") +
                 property(Property::ExclusionTimestamp, "00000001") +
                 property(Property::ExclusionTimestamp, "00000001")) +
      '\0');
  const Event& event = calendar.mainEvent();
  EXPECT_EQ(event.parentUri, "aa");
  EXPECT_FALSE(event.relatedTo);  // without the id of an occurrence
  EXPECT_EQ(event.timeZone, "Europe/Paris");
  EXPECT_EQ(event.exclusions.size(), 1);
  // The stored start, 1420187136, plus 29 days of 86,400 seconds.
  EXPECT_EQ(event.firstStart, 1422692736);  // 31 January, for day 40
}

// An event that is over now can come again, and one in progress isn't over.
TEST(Calendar, OccurrencesInProgress) {
  // The exception is kStart + kDay, the second occurrence.
  const std::string series = R"({"frequency":"daily","exception":[1420272000]})";
  const Calendar calendar = fromJson(object(kEvent, {{"recurrence", series}}));
  const auto next = [&](std::uint32_t now, bool ignoreExclusions = false) {
    return calendar.mainEvent().getNextEventTimes(now, ignoreExclusions)->start;
  };
  constexpr std::uint32_t kStart = 1420185600, kDay = 86400;
  EXPECT_EQ(next(0), kStart);
  // The end itself, an hour after the start, still counts as in progress. A second later the
  // search goes on, over the excluded day to the one after it.
  EXPECT_EQ(next(kStart + 3600), kStart);
  EXPECT_EQ(next(kStart + 3601), kStart + 2 * kDay);
  EXPECT_EQ(next(kStart + 3601, true), kStart + kDay);
  // From the largest time on, no occurrence of this series ends within 32 bits.
  EXPECT_EQ(calendar.mainEvent().getNextEventTimes(4294967295, false), std::nullopt);
}

TEST(Calendar, TakesChildren) {
  Calendar parent = fromJson(object(kEvent, {{"recurrence", object(kSeries)}}), "aa");
  const auto child = [&](const char* parentUri) {
    return fromJson(object(kEvent, {{"parentUri", parentUri}, {"recurrenceId", "1420444800"}}),
                    "bb");
  };
  // Both children have the URI bb, so it is their parentUri that decides.
  Calendar stranger = child(R"("cc")"), own = child(R"("aa")");
  EXPECT_FALSE(parent.addChild(stranger));
  ASSERT_TRUE(parent.addChild(own));
  EXPECT_THAT(toJson(parent), HasSubstr(R"("childUris":["bb"]})"));

  // The constructor tells the main event from the children by their order alone, so this also
  // checks the order in which toCiCal writes them.
  Calendar restored = fromBytes(toBytes(parent));
  EXPECT_EQ(toJson(restored), toJson(parent));
  // Set here, unlike in BytesOfOtherClients, because the child has a recurrenceId too.
  EXPECT_EQ(restored.children().at(0)->relatedTo, 0xaa);
  // Its URI is aa like the parent's, so it passes as one of the parent's own and is refused for
  // having a child.
  EXPECT_FALSE(parent.addChild(restored));
}

// A word with CCM: or CCP: gives the phone and, after its last x, the access code: CCM:1x2x3 gives
// 1x2 and 3. Such words leave the text, even CCP:x9 and a bare CCM:, which give nothing; CCM:7x
// and CCX:1 stay in it.
TEST(Calendar, ConferenceInTexts) {
  constexpr struct {
    const char* text;
    const char* rest;
    const char* phones;  // of the moderator and the participants, with the access codes
  } kCases[] = {
      {"CCM:1x2x3 two  words CCP:x9", "two words", "1/2x3 -/-"},
      {" CCP:5 CCM: CCM:7x CCX:1 ", "CCM:7x CCX:1", "-/- 5/-"},
      {"CCM:1x2 CCM:3 a\nCCP:4", "a\nCCP:4", "3/2 -/-"},
      {"", "", "-/- -/-"},
  };
  // In the third case the second CCM replaces the phone while the code of the first remains, hence
  // 3/2. Only the given space parts words, so the line break keeps CCP:4 within the word before
  // it.
  for (const auto& [text, rest, phones] : kCases) {
    std::string left = text;
    ConferenceInfo info;
    extractConferenceInfo(' ', left, info);
    EXPECT_EQ(left, rest);
    EXPECT_EQ(info.moderatorPhone.value_or("-") + '/' + info.moderatorAccessCode.value_or("-") +
                  ' ' + info.participantPhone.value_or("-") + '/' +
                  info.participantAccessCode.value_or("-"),
              phones);
  }
  // The blank in the phone is taken out, since it would end the word on reading. A code without a
  // phone is not written, and the text behind keeps its double space.
  EXPECT_EQ(
      composeConferenceText(
          {.moderatorPhone = "555 01", .moderatorAccessCode = "2", .participantAccessCode = "3"},
          "a  b", ' '),
      "CCM:55501x2 a  b");
  // An empty code and one of blanks alone are both left out together with their x; CCM:1x would
  // stay in the text on reading, as CCM:7x does above.
  EXPECT_EQ(composeConferenceText({.moderatorPhone = "1",
                                   .moderatorAccessCode = "",
                                   .participantPhone = "2",
                                   .participantAccessCode = " "},
                                  "a", ' '),
            "CCM:1 CCP:2 a");  // nobody reads a mere x
}

// The words come from kEvent's phones, access code, location, notes and subject. A new log message
// that contains one by chance, such as "deadline" for "line", would fail here too.
TEST(Calendar, LogsNoWords) {
  const testing_support::CapturedLog log(8);
  const Calendar calendar = fromJson(object(kEvent));
  fromBytes(toBytes(calendar));
  for (const char* secret : {"555", "98x7", "Room", "line", "quoted"}) {
    EXPECT_THAT(log.text(), Not(HasSubstr(secret)));
  }
}

}  // namespace
}  // namespace kgx::calendar
