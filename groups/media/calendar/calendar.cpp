/*
 * Reads a calendar from JSON or from stored bytes, writes it as bytes and joins changed
 * occurrences to their appointment. Event does the parsing of single events; the constructors here
 * turn its errors into invalid_calendar, so that callers catch one type. The bytes are command,
 * version, main event, children and a closing zero, an order that the second constructor and
 * toCiCal must share.
 */
#include "groups/media/calendar/calendar.h"

#include "groups/media/calendar/errors.h"
#include "protocol/bits.h"
#include "runtime/log/log.h"

namespace kgx::calendar {
namespace {

constexpr char kName[] = "kgx::calendar::Calendar";

}  // namespace

Calendar::Calendar(const data::TimeZoneConverter& zones, const yul::json::parser::Object& json,
                   const std::string& uri) {
  YUL_LOG(7) << kName << ": Calendar parsing of JSON data beginning";
  try {
    mainEvent_ = std::make_unique<Event>(zones, json, uri);
  } catch (const invalid_event& e) {
    throw invalid_calendar(e.what());
  }
  YUL_LOG(6) << kName << ": Constructed from JSON with 1 main event and 0 child events";
}

Calendar::Calendar(const data::TimeZoneConverter& zones, const std::uint8_t*& pos,
                   const std::uint8_t* const end) {
  YUL_LOG(7) << kName << ": Calendar parsing of CiCal data beginning";
  // pos stays at the start until the checks have passed; the offsets in the errors are counted
  // from it.
  const std::uint8_t* cursor = pos;
  const auto readByte = [&](const char* name) {
    if (cursor != end) return *cursor++;
    throw invalid_calendar(std::string("Failed to extract ") + name + " bit", cursor - pos);
  };
  command_ = readByte("command");
  version_ = readByte("version");
  // Event moves the cursor past its own bytes. A zero where its first tag would be ends the list.
  while (cursor != end && *cursor != 0) {
    const std::size_t offset = cursor - pos;
    try {
      auto event = std::make_unique<Event>(zones, cursor, end);
      if (mainEvent_) {
        children_.push_back(std::move(event));
      } else {
        mainEvent_ = std::move(event);
      }
    } catch (const invalid_event& e) {
      throw invalid_calendar(
          std::string("Failed to parse calendar component data block; ") + e.what(), offset);
    } catch (const yul::bits::exception& e) {
      throw invalid_calendar(std::string("Failed to parse CiCal calendar: ") + e.what());
    }
  }
  // The closing zero may be missing at the end of the input, and more zeros may follow it; pos
  // stops before those.
  if (cursor != end) ++cursor;
  if (!yul::bits::allZero(cursor, end)) {
    throw invalid_calendar("Unexpected data found at the end of the CiCAL data; pos=" +
                           std::to_string(cursor - pos) + "; refusing Calendar");
  }
  if (!mainEvent_) throw invalid_calendar("No events parsed from CiCal calendar");
  pos = cursor;
  YUL_LOG(6) << kName << ": Constructed from CiCal data with 1 main event and " << children_.size()
             << " child events";
}

void Calendar::toCiCal(std::string& output) const {
  output += static_cast<char>(command_);
  output += static_cast<char>(version_);
  mainEvent_->toCiCal(output);
  for (const auto& child : children_) child->toCiCal(output);
  output += '\0';
}

// A child without a parentUri is judged by its own URI. Refusal changes neither calendar; success
// moves the event out, so the child's mainEvent() and getUri() would then dereference null.
bool Calendar::addChild(Calendar& child) {
  const Event& event = child.mainEvent();
  const char* problem = (event.parentUri.empty() ? event.uri : event.parentUri) != getUri()
                            ? "that is not our own"
                        : !child.children_.empty() ? "with children"
                                                   : nullptr;
  if (problem) {
    YUL_LOG(3) << kName << ": Refusing to add child " << problem << "; child uri=" << event.uri;
    return false;
  }
  children_.push_back(std::move(child.mainEvent_));
  return true;
}

}  // namespace kgx::calendar
