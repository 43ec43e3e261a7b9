#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>

// What the calendar throws.
namespace kgx::calendar {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kgx::calendar::exception") {}
};

// A calendar that can't be had. The message continues the name: it begins with "::".
struct bad_data_error : virtual exception {
  explicit bad_data_error(const std::string& message)
      : std::runtime_error("kgx::calendar::bad_data_error" + message) {}
};

// Bytes or JSON that are no calendar. Offsets count from the first byte of the data.
struct invalid_calendar : virtual exception {
  explicit invalid_calendar(const std::string& message)
      : std::runtime_error("kgx::calendar::invalid_calendar: " + message) {}
  invalid_calendar(const std::string& message, std::size_t offset)
      : invalid_calendar(message + "; offset=" + std::to_string(offset)) {}
};

// An event that breaks the rules. Offsets count from the event's own first byte.
struct invalid_event : virtual exception {
  explicit invalid_event(const std::string& message)
      : std::runtime_error("kgx::calendar::invalid_event: " + message) {}
  invalid_event(const std::string& message, std::size_t offset)
      : invalid_event(message + "; offset=" + std::to_string(offset)) {}
};

struct invalid_recurrence : virtual exception {
  explicit invalid_recurrence(const std::string& message)
      : std::runtime_error("kgx::calendar::invalid_recurrence: " + message) {}
};

}  // namespace kgx::calendar
