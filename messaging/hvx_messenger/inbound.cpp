#include "messaging/hvx_messenger/inbound.h"

#include "protocol/bits.h"
#include "runtime/text/printed.h"
#include "security/crypto_error.h"
#include "store/profile/profile.h"

namespace kmx::core {

std::ostream& operator<<(std::ostream& out, const HvxMessenger&) {
  return out << "kmx::core::HvxMessenger";
}

std::optional<data::Pin> Inbound::peer(std::string_view name) const {
  if (!yul::pin::isValid(from.address)) {
    YUL_LOG(4) << messenger << ": Ignoring YUL_IM " << name << " from " << from
               << "; must be from a PIN";
    return std::nullopt;
  }
  if (!core.profile.isContactListSetUp()) {
    throw hvx::not_delivered(std::string(name) + " because contact list is not setup");
  }
  data::Pin pin(from.address);
  if (pin == core.profile.pin()) {
    YUL_LOG(4) << messenger << ": Ignoring peer message " << name << " from local PIN=" << pin;
    return std::nullopt;
  }
  return pin;
}

bool Inbound::isFromServer(std::string_view name) const {
  if (!yul::pin::isValid(from.address)) return true;
  YUL_LOG(4) << messenger << ": Ignoring YUL_IM " << name << " from " << from
             << "; must be from a server";
  return false;
}

bool Inbound::mayServerSend(std::string_view name) const {
  if (!core.profile.isWhitelabel()) return true;
  YUL_LOG(4) << messenger << ": Ignoring YUL_IM " << name << "; server messages not supported";
  return false;
}

bool Inbound::isAnswer(std::string_view name, std::uint32_t requestId, Type request) const {
  if (messenger.requests->take(requestId, request)) return true;
  YUL_LOG(4) << messenger << ": Received YUL_IM " << name
             << " with unrecognized requestId=" << requestId << " from " << from << "; ignoring";
  return false;
}

void Inbound::withUser(std::string_view name, const data::Pin& pin, bool create,
                       const std::function<void(data::User&)>& receiver) const {
  call(name, [&] {
    std::optional<ScopedUser> user;  // a new one stays when something refers to him then
    try {
      GetUserOptions options(&envelope);
      options.create = create;
      user.emplace(core.users, core.users.getUser(pin, options));
      receiver(**user);
    } catch (const data::not_found&) {
      YUL_LOG(4) << messenger << ": Ignoring YUL_IM " << name << " from non-contact " << pin;
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << messenger << ": Failed to process YUL_IM " << name << " from " << pin << ": "
                 << error.what();
      if (!user) throw hvx::not_delivered(error.what());
    }
  });
}

void Inbound::call(std::string_view name, const std::function<void()>& receiver) const {
  try {
    receiver();
  } catch (const yul::fatal_error&) {
    throw;
  } catch (const hvx::not_delivered&) {
    throw;
  } catch (const yul::yul_im::invalid_message&) {
    throw;
  } catch (const std::exception& error) {
    // Keys that fail inside a protected message are the business of who has unwrapped it.
    if (envelope.isProtected && dynamic_cast<const yul::crypto::crypto_error*>(&error)) throw;
    YUL_LOG(2) << messenger << ": Failed to process YUL_IM " << name << " from " << from << ": "
               << error.what();
  }
}

std::string_view Inbound::pass(const char* purpose) const {
  const auto* const begin = pos;
  yul::bits::TleView frame;
  try {
    yul::bits::readTle(frame, pos, end);
  } catch (const std::exception& error) {
    throw yul::yul_im::invalid_message(yul::string::printed(
        "can't ", purpose, " invalid TLE tag=", static_cast<Type>(*begin), ": ", error.what()));
  }
  pos = frame.end;
  return {reinterpret_cast<const char*>(begin), static_cast<std::size_t>(pos - begin)};
}

}  // namespace kmx::core
