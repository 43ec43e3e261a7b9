#include "ports/analytics/event.h"

namespace kmx::ztl {

Event& Event::Insert(const std::string& key, const std::string& value, Pii pii) {
  using Flag = ZTL::Event::PIIFlag;
  event_.Insert(key, value,
                pii == Pii::Pin     ? Flag::Pin
                : pii == Pii::EcoId ? Flag::EcoId
                                    : Flag::None);
  return *this;
}

Event& Event::InsertTime(const std::string& key, std::time_t time) {
  std::tm calendar;
  char text[256];
  const bool isReadable = ::gmtime_r(&time, &calendar) &&
                          std::strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S", &calendar);
  return Insert(key, isReadable ? text : "", Pii::None);
}

std::ostream& operator<<(std::ostream& out, const Event& event) {
  return out << "kmx::ztl::Event[" << event.event_.GetName() << ']';
}

}  // namespace kmx::ztl
