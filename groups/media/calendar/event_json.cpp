/*
 * Reads an event from the user interface's JSON and writes events for it. The constructor derives
 * uid from the URI, lets prv_readJson fill the fields, then checks the times and completes the
 * event. A parentUri decides the path: a child takes its recurrenceId and ignores any recurrence
 * object, while other events hand theirs to prv_readRecurrence. toJson expects a completed event,
 * since it gives the times of the first occurrence and relies on tidied recurrence fields.
 */
#include <algorithm>
#include <array>

#include "groups/common/text.h"
#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/event.h"
#include "groups/media/calendar/recurrence.h"
#include "groups/media/calendar/time_zone_ids.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx::calendar {
namespace {

namespace parser = yul::json::parser;

// The position of a name is the number of its cical::Sensitivity value, so the order must follow
// that enum.
constexpr std::array kSensitivities = {"public", "personal", "private", "confidential",
                                       "sensitivity_x"};
// The relative ones follow in the same order as their like.
constexpr std::array kFrequencies = {"daily",  "weekly",           "monthly",
                                     "yearly", "monthly-relative", "yearly-relative"};

// Of any scalar but null.
std::optional<std::string> textOf(const parser::Object& json, std::string_view key) {
  // A missing key gives nullopt, but an explicit null throws. A number is taken as its text.
  const auto node = json.find(key);
  if (!node) return std::nullopt;
  const parser::Value value = node->asValue();
  if (value.kind() == parser::Kind::Null) throw parser::null_value(value.path());
  return std::string(value.text());
}

std::uint32_t uidOf(const std::string& uri, const char* problem) {
  if (const auto uid = uriToUid(uri)) return *uid;
  throw invalid_event(problem + uri);
}

// Makes an enum a plain number for the writer and keeps unset as unset.
template <typename E>
std::optional<unsigned> numberOf(const std::optional<E>& value) {
  return value ? std::optional<unsigned>(*value) : std::nullopt;
}

template <typename E>
void readRange(const parser::Object& json, const char* key, E first, E last,
               std::optional<E>& result) {
  const auto value = json.getOptional<std::underlying_type_t<E>>(key);
  // A missing key leaves the result as it is, so an unset field stays unset. Both bounds are
  // allowed values, and the number is checked before it becomes an enum.
  if (!value) return;
  if (*value < first || *value > last) {
    throw invalid_event(std::string("Invalid value for ") + key +
                        "; value=" + std::to_string(*value));
  }
  result = static_cast<E>(*value);
}

}  // namespace

Event::Event(const data::TimeZoneConverter& zones, const parser::Object& json, std::string givenUri)
    : uri(std::move(givenUri)), timeZoneConverter_(zones) {
  // Uses the member, because givenUri has been moved from.
  uid = uidOf(uri, "Failed to get UID from uri=");
  try {
    prv_readJson(json);
  } catch (const parser::exception& e) {
    // The constructor promises invalid_event, so the parser's own exceptions must not get out.
    throw invalid_event(e.what());
  }
  // Has to follow the reading, as both calls work on the fields that it sets.
  prv_checkTimes();
  prv_complete("JSON");
}

void Event::prv_readJson(const parser::Object& json) {
  // Without the key the status stays at its default, Busy.
  status = json.getOptional<cical::Status::type>("freeBusyStatus").value_or(status);
  start = json.get("start").asUint32();
  end = json.get("end").asUint32();
  summary = json.get("subject").asString();
  location = textOf(json, "location").value_or("");
  description = textOf(json, "notes").value_or("");
  // A record that is too large reaches nobody.
  utils::truncateUtf8(summary, 1023);
  utils::truncateUtf8(location, 1023);
  utils::truncateUtf8(description, 36000);
  if (const auto node = json.find("conference")) {
    const parser::Object info = node->asObject();
    const auto read = [&](auto& phone, const char* phoneKey, auto& code, const char* codeKey) {
      phone = info.getOptionalString(phoneKey);
      // An access code is read only together with its phone number; a code alone is ignored.
      if (phone) code = info.getOptionalString(codeKey);
      for (auto* number : {&phone, &code}) {
        if (*number) utils::truncateUtf8(**number, 255);
      }
    };
    read(conference.moderatorPhone, "moderatorPhone", conference.moderatorAccessCode,
         "moderatorAccessCode");
    read(conference.participantPhone, "participantPhone", conference.participantAccessCode,
         "participantAccessCode");
  }
  allDay = json.getOptionalBool("allDayEvent").value_or(false);
  // A missing, zero or negative reminder means none. toJson writes -1 for that case, which is read
  // here as none again.
  if (const std::int64_t reminder = json.getOptionalInt64("reminder").value_or(0); reminder > 0) {
    trigger = static_cast<std::uint32_t>(reminder);
    // Finds what the cast has cut off: 4294967296 becomes 0, which differs from the reminder, so
    // it throws.
    if (*trigger != reminder) {
      throw invalid_event("Reminder value is too large for std::uint32_t; value=" +
                          std::to_string(reminder));
    }
  }
  if (const auto name = textOf(json, "sensitivity")) {
    const auto known = std::ranges::find(kSensitivities, *name);
    // An unknown name isn't an error; the event then stays public.
    if (known != kSensitivities.end()) {
      sensitivity = static_cast<cical::Sensitivity::type>(known - kSensitivities.begin());
    }
  }
  if (const auto name = textOf(json, "timezone")) {
    timeZone = *name;
    // Name and index are set together, since toJson writes the one and toCiCal the other. Without
    // the key both keep their defaults.
    timeZoneIndex = getTimeZoneId(timeZone);
    if (timeZoneIndex == kNoTimeZoneId) throw invalid_event("Unknown timezone; value=" + timeZone);
  }
  parentUri = textOf(json, "parentUri").value_or("");
  const auto recurrence = json.find("recurrence");
  // An empty parentUri counts as a missing one.
  if (parentUri.empty()) {
    if (!recurrence) return;
    recurrenceId = json.getOptionalUint32("recurrenceId");
    // toJson writes 0 when there is no recurrenceId, so 0 is read as unset.
    if (recurrenceId == 0U) recurrenceId.reset();
    prv_readRecurrence(recurrence->asObject());
  } else {
    relatedTo = uidOf(parentUri, "Failed to get RelatedTo UID from parentUri=");
    // Without optional, unlike above: a child has to say which occurrence it replaces.
    recurrenceId = json.get("recurrenceId").asUint32();
    if (recurrence) {
      YUL_LOG(3) << "kgx::calendar::Event: Ignoring recurrence information for child event; uri="
                 << uri << "; parentUri=" << parentUri;
    }
  }
}

void Event::prv_readRecurrence(const parser::Object& json) {
  // toJson writes an empty object for an event that doesn't repeat, so this must be accepted and
  // not fail for want of a frequency.
  if (!json.size()) return;
  if (const auto type = textOf(json, "type"); type && *type != "ActiveSync") {
    throw invalid_event("Invalid value for type; value=" + *type);
  }
  const std::string frequency = json.get("frequency").asString();
  const auto found = std::ranges::find(kFrequencies, frequency) - kFrequencies.begin();
  if (found == std::ssize(kFrequencies))
    throw invalid_event("Invalid frequency value=" + frequency);
  const bool isRelative = found >= 4;
  // The enum counts from 1 and has no relative values. "weekly" at 1 becomes 2; "monthly" at 2 and
  // "monthly-relative" at 4 both become 3, and the week position tells them apart later.
  recurrenceFrequency =
      static_cast<cical::RecurrenceFrequency::type>(found + (isRelative ? -1 : 1));
  // For the other frequencies weekInMonth isn't even read, because a week position alone would
  // make prv_createRecurrence choose the relative kind.
  if (isRelative) {
    using Week = cical::WeekOfMonth;
    // Taken as it is, ahead of the range check that applies to the other weeks.
    if (json.getOptional<std::uint16_t>("weekInMonth") == Week::DeprecatedLast) {
      recurrenceBySetPosition = Week::DeprecatedLast;
    } else {
      readRange(json, "weekInMonth", Week::First, Week::Last, recurrenceBySetPosition);
    }
    if (!recurrenceBySetPosition) {
      throw invalid_event("Missing required weekInMonth value for recurrence frequency=" +
                          frequency);
    }
  }
  // These may be given for any frequency. prv_createRecurrence later drops the days and months
  // that the kind of series has no use for, and throws if a needed one is missing.
  readRange(json, "dayInWeek", cical::DayOfWeek::Sunday, cical::DayOfWeek::AnyDay,
            recurrenceDayOfWeek);
  readRange(json, "weekStart", cical::WeekDay::Sunday, cical::WeekDay::Saturday,
            recurrenceWeekStart);
  readRange(json, "monthInYear", cical::Month::January, cical::Month::December, recurrenceMonth);
  // Giving both this and "until" is rejected, though not here but in prv_createRecurrence.
  recurrenceCount = json.getOptionalUint32("numOccurrences");
  recurrenceUntil = json.getOptionalUint32("until");
  recurrenceInterval = json.getOptionalUint32("interval");
  if (const auto day = json.getOptionalInt64("dayInMonth")) {
    if (*day < -1) {
      throw invalid_event("Invalid recurrenceDayOfMonth value=" + std::to_string(*day));
    }
    // -1 means the last day and is kept as 31, and so is anything above: 40 gives 31. addMonths
    // turns a 31 into the last day of a shorter month.
    recurrenceDayOfMonth = *day == -1 ? 31 : std::min<std::int64_t>(*day, 31);
  }
  if (const auto list = json.find("exception")) {
    // The set drops repeated times and sorts them.
    for (const parser::Node& time : list->asArray()) exclusions.insert(time.asUint32());
  }
}

void Event::toJson(yul::json::Object& element, const List& children,
                   const std::string& syncVersion) const {
  // The first occurrence's times go out, which for a series needn't be the start and end that were
  // read.
  element.add("uri", uri)
      .add("freeBusyStatus", nameOf(status))
      .addNumber("start", firstStart)
      .addNumber("end", firstEnd)
      .add("subject", summary)
      .add("location", location)
      .add("notes", description);
  // Access codes without any phone number don't lead to a conference object.
  if (conference.moderatorPhone || conference.participantPhone) {
    element.addObject("conference")
        .addOptional("moderatorPhone", conference.moderatorPhone)
        .addOptional("moderatorAccessCode", conference.moderatorAccessCode)
        .addOptional("participantPhone", conference.participantPhone)
        .addOptional("participantAccessCode", conference.participantAccessCode);
  }
  // Five kinds become two: "personal" and "confidential" go out as "private", sensitivity_x as
  // "public". What is read back can therefore differ from what the event held.
  const bool isPublic =
      sensitivity == cical::Sensitivity::Public || sensitivity == cical::Sensitivity::SensitivityX;
  element.add("allDayEvent", allDay)
      .addNumber("reminder", trigger ? std::int64_t{*trigger} : -1)
      .add("sensitivity", isPublic ? "public" : "private");
  if (!parentUri.empty()) element.add("parentUri", parentUri);
  element.addNumber("recurrenceId", recurrenceId.value_or(0));
  {
    // Added for single events too, then empty. The braces end its life before element gets its
    // next members.
    auto json = element.addObject("recurrence");
    if (recurrenceFrequency) {
      // Reverses the sum in prv_readRecurrence: weekly is 2 and gives 1, relative monthly is 3 and
      // gives 4. It holds because completion leaves a week position on relative series only; on a
      // daily one it would give 2, "monthly".
      const int frequency = *recurrenceFrequency + (recurrenceBySetPosition ? 1 : -1);
      // After completion a count has become recurrenceUntil, so "until" normally stands in for
      // "numOccurrences".
      json.add("type", "ActiveSync")
          .add("frequency", kFrequencies[frequency])
          .addOptionalNumber("numOccurrences", recurrenceCount)
          .addOptionalNumber("until", recurrenceUntil)
          .addOptionalNumber("interval", recurrenceInterval)
          .addOptionalNumber("weekStart", numberOf(recurrenceWeekStart))
          .addOptionalNumber("dayInWeek", numberOf(recurrenceDayOfWeek))
          .addOptionalNumber("dayInMonth", recurrenceDayOfMonth)
          .addOptionalNumber("weekInMonth", numberOf(recurrenceBySetPosition))
          .addOptionalNumber("monthInYear", numberOf(recurrenceMonth));
      if (!exclusions.empty()) {
        auto times = json.addArray("exception");
        for (const std::uint32_t time : exclusions) times.addNumber(time);
      }
      if (!children.empty()) {
        auto uris = json.addArray("childUris");
        for (const auto& child : children) uris.add(child->uri);
      }
    }
  }
  element.add("timezone", timeZone).add("syncVersion", syncVersion);
}

}  // namespace kgx::calendar
