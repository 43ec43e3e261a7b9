#include "host/ui_message_router.h"

#include "runtime/guarded.h"
#include "runtime/log/log.h"

namespace kmx::marlow {

UiMessageRouter::UiMessageRouter(Handler core, Handler groups, Handler ads)
    : core_(std::move(core)), groups_(std::move(groups)), ads_(std::move(ads)) {}

void UiMessageRouter::route(const std::string& message, Service::MessageType::type type) const {
  YUL_LOG(6) << *this << ": Received " << type << " message";
  using Type = Service::MessageType;
  const Handler* const handler = type == Type::Core     ? &core_
                                 : type == Type::Groups ? &groups_
                                 : type == Type::Ads    ? &ads_
                                                        : nullptr;
  if (!handler) {
    YUL_LOG(4) << *this << ": Ignoring message of type=" << type;
    return;
  }
  static const std::string sender = "kmxui";
  yul::guarded(*this, [&] { (*handler)(sender, message); });
}

std::ostream& operator<<(std::ostream& out, const UiMessageRouter&) {
  return out << "kmx::marlow::UiMessageRouter";
}

}  // namespace kmx::marlow
