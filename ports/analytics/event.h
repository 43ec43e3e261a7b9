#pragma once

#include <ctime>
#include <sstream>
#include <string>

#include "platform/ztl.h"

namespace kmx::ztl {

// An event for the analytics library, filled key by key.
class Event {
 public:
  enum class Pii { None, Pin, EcoId };  // what a value tells of a person

  explicit Event(const std::string& name, const std::string& appName = {}) : event_(name) {
    if (!appName.empty()) event_.SetAppName(appName);
  }
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;

  Event& Insert(const std::string& key, const std::string& value, Pii pii);

  // Numbers are decimal, true is 1, enumerations go by name.
  template <class T>
  Event& Insert(const std::string& key, const T& value) {
    std::ostringstream text;
    text << value;
    return Insert(key, text.str(), Pii::None);
  }
  Event& InsertTime(const std::string& key, std::time_t time);  // as 1970/01/01 00:00:00, in UTC

  ZTL::Event& get() { return event_; }

 private:
  friend std::ostream& operator<<(std::ostream& out, const Event& event);

  ZTL::Event event_;
};

}  // namespace kmx::ztl
