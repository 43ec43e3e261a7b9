/*
 * Turns an event into its binary record and back. Both directions share one list, eachProperty:
 * the Writer goes through it to append tagged values, and for each known tag in the data a Reader
 * goes through it and fills the one field whose property matches. A zero byte ends the record.
 * After the loop, prv_readCiCal checks that the required properties came, derives the URIs and
 * compares the times; only then does the constructor complete the event and move the caller's
 * position.
 */
#include <bitset>

#include "groups/common/text.h"
#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/event.h"
#include "groups/media/calendar/recurrence.h"
#include "groups/media/calendar/time_zone_ids.h"
#include "protocol/bits.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "runtime/text/utf.h"

namespace kgx::calendar {
namespace {

namespace bits = yul::bits;
using Property = cical::CalendarProperties;
using bits::protocol::kTextFlag;

constexpr char kName[] = "kgx::calendar::Event";

// Shows every property to the visitor, in the order in which they are written: a value, perhaps
// with the range that it must keep to, or a text, perhaps with what separates the conference's
// details from it.
template <typename E, typename Visitor>
void eachProperty(E& event, Visitor visit) {
  // A new field needs its line here to be both read and written. E is Event for reading and const
  // Event for writing, so the Writer can't change a field.
  visit(Property::Component, event.component, cical::Component::VEvent, cical::Component::VEvent);
  visit(Property::Revision, event.revision);
  visit(Property::Sensitivity, event.sensitivity, cical::Sensitivity::Public,
        cical::Sensitivity::SensitivityX);
  visit(Property::StartTimestamp, event.start);
  visit(Property::EndTimestamp, event.end);
  // The summary has no separator, so conference details are neither put in front of it nor looked
  // for in it.
  visit(Property::Summary, event.summary);
  visit(Property::Location, event.location, ' ');
  visit(Property::Description, event.description, '\n');
  visit(Property::RecurrenceFrequency, event.recurrenceFrequency, cical::RecurrenceFrequency::Daily,
        cical::RecurrenceFrequency::Yearly);
  visit(Property::RecurrenceDayOfWeek, event.recurrenceDayOfWeek, cical::DayOfWeek::Sunday,
        cical::DayOfWeek::AnyDay);
  visit(Property::RecurrenceMonth, event.recurrenceMonth, cical::Month::January,
        cical::Month::December);
  visit(Property::RecurrenceDayOfMonth, event.recurrenceDayOfMonth);
  visit(Property::RecurrenceCount, event.recurrenceCount);
  visit(Property::RecurrenceInterval, event.recurrenceInterval);
  visit(Property::RecurrenceBySetPosition, event.recurrenceBySetPosition, cical::WeekOfMonth::First,
        cical::WeekOfMonth::Last);
  visit(Property::RecurrenceUntil, event.recurrenceUntil);
  visit(Property::RecurrenceWeekStart, event.recurrenceWeekStart, cical::WeekDay::Sunday,
        cical::WeekDay::Saturday);
  visit(Property::RecurrenceId, event.recurrenceId);
  visit(Property::Uid, event.uid);
  visit(Property::RelatedTo, event.relatedTo);
  visit(Property::AllDay, event.allDay);
  // The one property that may occur repeatedly in a record, once for each deleted occurrence.
  visit(Property::ExclusionTimestamp, event.exclusions);
  visit(Property::TimeZoneIndex, event.timeZoneIndex);
  visit(Property::Status, event.status, cical::Status::Free, cical::Status::OutOfOffice);
  visit(Property::Trigger, event.trigger);
}

bool isText(unsigned tag) {
  return tag == Property::Summary || tag == Property::Location || tag == Property::Description;
}

// Reads one property into its field.
class Reader {
 public:
  Reader(Property::type property, const bits::TleView& view, std::size_t offset, Event& event)
      : event_(event), property_(property), view_(view), offset_(offset) {}

  // Bytes of the value that no read has taken yet; prv_readCiCal expects 0 after the visit.
  std::size_t left() const { return view_.end - view_.begin; }

  // Called for every property of the list, but acts on one. Without a given range the defaults let
  // any number pass.
  void operator()(Property::type property, auto& field, unsigned first = 0, unsigned last = ~0U) {
    if (property == property_) prv_read(field, first, last);
  }

  // Strings come here rather than to the overload above, since a plain function wins over an
  // equally good template.
  void operator()(Property::type property, std::string& text, char separator = 0) {
    if (property != property_) return;
    prv_readText(text);
    utils::truncateUtf8(text, property == Property::Description ? 1499 : 1023);
    if (!separator) return;
    // The Writer puts the details in front of both location and description. Those of the location
    // fill the event; those of the description end in this local and are dropped.
    ConferenceInfo repeated;  // of the location's details
    extractConferenceInfo(separator, text,
                          property == Property::Location ? event_.conference : repeated);
  }

 private:
  template <typename T>
  void prv_read(T& value, unsigned first, unsigned last) {
    // The field is set before it is checked. That does no harm, as a throw abandons the event
    // under construction.
    value = bits::read<T>(view_.begin, view_.end);
    const unsigned number = value;
    if (number >= first && number <= last) return;
    if (number == unsigned{cical::WeekOfMonth::DeprecatedLast}) return;
    throw invalid_event("Invalid value for enumerated type; value=" + std::to_string(number),
                        offset_);
  }
  template <typename T>
  void prv_read(std::optional<T>& value, unsigned first, unsigned last) {
    // The mere presence of the property sets the optional; the value is then read in place by the
    // overload for its type.
    prv_read(value.emplace(), first, last);
  }
  void prv_read(bool& value, unsigned, unsigned) {
    // Any byte but 0 means true.
    value = bits::read<std::uint8_t>(view_.begin, view_.end) != 0;
  }
  void prv_read(std::set<std::uint32_t>& values, unsigned, unsigned) {
    // A time that comes twice is kept once, and the set puts the times in ascending order whatever
    // their order in the data.
    values.insert(bits::read<std::uint32_t>(view_.begin, view_.end));
  }

  // UTF-8, UTF-16, or Windows-1252 of old clients.
  void prv_readText(std::string& text) {
    const auto tag = static_cast<std::uint8_t>(view_.type);
    const std::string_view bytes(reinterpret_cast<const char*>(view_.begin), left());
    const std::string forProperty = " for property tag=" + std::to_string(tag);
    // Without the flag there is no encoding byte and the tag's old text format applies. With it,
    // the first byte names the encoding: 0 for UTF-8, 1 for UTF-16. So the bytes 00 48 69 give
    // "Hi".
    if (!(tag & kTextFlag)) {
      bits::protocol::decodeString(tag, view_.begin, left(), text);
    } else if (bytes.empty()) {
      throw invalid_event("Missing Unicode encoding byte" + forProperty);
    } else if (bytes[0] == 0) {
      text = bytes.substr(1);
    } else if (bytes[0] != 1) {
      std::string scheme;
      yul::string::hex::encode(scheme, bytes.substr(0, 1));
      throw invalid_event("Unsupported Unicode Encoding Scheme=" + scheme + forProperty);
    } else if (!yul::string::utf16::toUtf8(text, bytes, 1, bytes.npos, true)) {
      throw invalid_event("Failed to convert tag=" + std::to_string(tag) + " from UTF-16 to UTF-8");
    }
    // The text was read through bytes, which doesn't move view_.begin. Without this line the whole
    // value would be reported as unconsumed.
    view_.begin = view_.end;
  }

  Event& event_;
  const Property::type property_;
  bits::TleView view_;  // begins at what is still to be read
  const std::size_t offset_;
};

class Writer {
 public:
  Writer(const Event& event, std::string& output) : event_(event), output_(output) {}

  // The range arguments are there to fit eachProperty's calls and are ignored: values are checked
  // on reading, not on writing.
  template <typename T>
  void operator()(Property::type property, const T& value, unsigned = 0, unsigned = 0) {
    bits::TleWriter tle(property, output_);
    bits::write(value, output_);
    tle.finish();
  }
  template <typename T>
  void operator()(Property::type property, const std::optional<T>& value, unsigned = 0,
                  unsigned = 0) {
    // An unset field leaves no trace in the record, so reading it gives an unset field again.
    if (value) (*this)(property, *value);
  }
  void operator()(Property::type property, bool value) {
    // False is left out, as allDay is false unless the record says otherwise.
    if (value) (*this)(property, std::uint8_t{1});
  }
  void operator()(Property::type property, const std::set<std::uint32_t>& values) {
    for (const std::uint32_t value : values) (*this)(property, value);
  }
  void operator()(Property::type property, const std::string& field, char separator = 0) {
    // Composed before the test for emptiness, so that the test sees the text with the conference's
    // details and not the bare field.
    const std::string text = separator ? event_.composeConferenceText(field, separator) : field;
    if (text.empty() && property != Property::Summary) return;  // readers require that one
    // The flag tells readers that an encoding byte comes first; a text written without it would be
    // decoded in the old format.
    bits::TleWriter tle(property | kTextFlag, output_);
    output_ += '\0';  // UTF-8
    output_ += text;
    tle.finish();
  }

 private:
  const Event& event_;
  std::string& output_;
};

}  // namespace

Event::Event(const data::TimeZoneConverter& zones, const std::uint8_t*& pos,
             const std::uint8_t* end)
    : timeZoneConverter_(zones) {
  // Works on a copy, because prv_complete can still throw after the record has been read to its
  // end, and pos must then be where it was.
  const std::uint8_t* cursor = pos;
  prv_readCiCal(cursor, end);
  prv_complete("CiCal data");
  pos = cursor;
}

void Event::prv_readCiCal(const std::uint8_t*& pos, const std::uint8_t* const last) {
  const std::uint8_t* const begin = pos;
  std::bitset<128> seen;
  for (;;) {
    const std::size_t offset = pos - begin;
    // Also catches empty data. It must come before the marker is looked for, since *pos may not be
    // read at the end.
    if (pos == last) {
      throw invalid_event("End of data reached before end of component marker was found", offset);
    }
    if (*pos == 0) break;
    bits::TleView view;
    bits::readTle(view, pos, last);
    // Steps over the whole property at once, so one that is skipped below needs no further care.
    pos = view.end;

    // The flag is removed from text tags alone. A summary in the old format and one with an
    // encoding byte are thus the same property, and having both is a duplicate.
    const unsigned plain = view.type & ~unsigned{kTextFlag};
    const auto property = static_cast<Property::type>(isText(plain) ? plain : view.type);
    const std::string name(nameOf(property));
    if (name.empty()) continue;  // of a later version
    if (seen[property] && property != Property::ExclusionTimestamp) {
      throw invalid_event("Found duplicate property tag=" + name, offset);
    }
    // Indexed by property, which is why tags without a name have to be gone by now.
    seen.set(property);

    Reader reader(property, view, offset, *this);
    // The visitor's type is spelled out as a reference. Deduced, it would be a copy, and left()
    // would then ask a reader that has read nothing.
    eachProperty<Event, Reader&>(*this, reader);
    if (reader.left()) {
      throw invalid_event("Unconsumed data in TLE for property=" + name +
                              "; consumed=" + std::to_string(view.length - reader.left()) +
                              "; size=" + std::to_string(view.length),
                          view.begin - begin);
    }
  }
  // Steps over the end marker, so the next record can start at pos.
  ++pos;

  for (const auto property : {Property::Component, Property::Uid, Property::StartTimestamp,
                              Property::EndTimestamp, Property::Summary}) {
    if (!seen[property]) {
      throw invalid_event("Missing required property=" + std::string(nameOf(property)),
                          pos - begin);
    }
  }
  uri = uidToUri(uid);
  if (relatedTo) parentUri = uidToUri(*relatedTo);
  prv_checkTimes();
  // Only a child or a repeated event has a use for recurrenceId.
  if (recurrenceId && !relatedTo && !recurrenceFrequency) {
    YUL_LOG(5) << kName << ": Dropping recurrenceId=" << *recurrenceId << " for non-child event";
    recurrenceId.reset();
  }
  if (relatedTo && !recurrenceId) {
    YUL_LOG(5) << kName << ": Dropping relatedTo=" << *relatedTo
               << " for event with no recurrenceId";
    relatedTo.reset();
  }
  // An index without a name leaves the zone at GMT, but the index itself is kept and written back
  // unchanged.
  if (const char* zone = getTimeZoneName(timeZoneIndex)) timeZone = zone;
}

void Event::toCiCal(std::string& output) const {
  // The Writer may be copied here, as it holds just references to the event and the output.
  eachProperty(*this, Writer(*this, output));
  // The end marker, without which prv_readCiCal would run on into the next record or the end of
  // the data.
  output += '\0';
}

}  // namespace kgx::calendar
