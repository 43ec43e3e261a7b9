#pragma once

#include "ports/ui/message_sender.h"
#include "runtime/json/writer.h"

namespace kmx::kmxds {

// A change of a global whose value is a record.
template <class Record>
void sendGlobalRecord(MessageSender& sender, std::string_view name, const Record& record) {
  std::string element;
  {
    yul::json::Object object(element);
    auto value = object.add("name", name).addObject("value");
    record.toJson(value);
  }
  sender.sendGlobal(name, element);
}

}  // namespace kmx::kmxds
