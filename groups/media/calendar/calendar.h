#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "groups/media/calendar/event.h"

namespace kgx::calendar {

// An appointment with the changed occurrences that it has taken in. It always has a main event,
// except after it was added to another one.
class Calendar {
 public:
  // One event, without children. Throws `invalid_calendar`, as the other does.
  Calendar(const data::TimeZoneConverter& zones, const yul::json::parser::Object& json,
           const std::string& uri);
  // As `toCiCal` writes it. Moves pos behind it, unless it throws.
  Calendar(const data::TimeZoneConverter& zones, const std::uint8_t*& pos, const std::uint8_t* end);

  const Event& mainEvent() const { return *mainEvent_; }
  const Event::List& children() const { return children_; }
  const std::string& getUri() const { return mainEvent_->uri; }

  void toCiCal(std::string& output) const;  // appends

  // Takes the other's event as a child, if it is one of this calendar's and has no children itself.
  // The other one is then of no more use.
  bool addChild(Calendar& child);

 private:
  std::unique_ptr<Event> mainEvent_;
  Event::List children_;
  std::uint8_t command_ = 22;
  std::uint8_t version_ = 16;
};

}  // namespace kgx::calendar
