#pragma once

#include <functional>
#include <iosfwd>
#include <string>

#include "ports/device/service.h"

namespace kmx::marlow {

// Takes each message of the user interface to the engine that it is for. One that fails there is
// logged and dropped.
class UiMessageRouter {
 public:
  // `from` names the client that sent the message: always "kmxui", the one user interface. Answers
  // bear it as their destination.
  using Handler = std::function<void(const std::string& from, const std::string& message)>;

  UiMessageRouter(Handler core, Handler groups, Handler ads);

  void route(const std::string& message, Service::MessageType::type type) const;

 private:
  const Handler core_, groups_, ads_;
};

std::ostream& operator<<(std::ostream& out, const UiMessageRouter& router);

}  // namespace kmx::marlow
