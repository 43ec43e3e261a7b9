#include "services/vanity_pins/vanity_pin_manager.h"

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/message_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "services/profile_service/bus_client.h"
#include "store/master_db.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

using SetResult = BusClient::SetVanityPinResult;

constexpr char logName[] = "kmx::core::VanityPinManager";

// The answer to one request of the user interface.
struct Reply {
  void operator()(std::string_view result, const std::optional<std::string>& pin = {},
                  const std::optional<std::string>& userUri = {}) const {
    std::string message;
    yul::json::Object(message)
        .addObject(name)
        .add("result", result)
        .add("vanityPin", vanityPin)
        .addOptional("pin", pin)
        .addOptional("userUri", userUri);
    ui.sendMessage(message, name, destination);
  }

  kmxds::MessageSender& ui;
  const char* name;
  std::string vanityPin, destination;
};

std::optional<std::string> uriOfKnownUser(db::MasterDb& db, const data::User::Fields& identities) {
  try {
    return data::User::find(db, identities).uri().text();
  } catch (const data::not_found&) {
  } catch (const yul::db::db_error& error) {
    YUL_LOG(3) << logName
               << ": Unable to determine if the user found by vanity pin is known locally: "
               << error.what() << "; ignoring";
  }
  return {};
}

}  // namespace

VanityPinManager::VanityPinManager(Neighbours neighbours) : core_(std::move(neighbours)) {}

void VanityPinManager::setVanityPin(const std::string& vanityPin, const std::string& source) {
  const Reply reply{core_.ui, "setVanityPinResult", vanityPin, source};
  if (const bool hasOne = core_.profile->vanityPin.has_value();
      hasOne || core_.dueRequests.vanityPin.dirty()) {
    YUL_LOG(4) << logName << ": Refusing to set vanity pin; "
               << (hasOne ? "user has a vanity pin=*sensitive* set"
                          : "currently in the process of restoring the user's vanity pin");
    return reply("Refused");
  }
  if (vanityPin == underWay_) return;  // whose answer is on its way
  const auto onResult = [this, reply](SetResult::type result, const auto& current) {
    underWay_.reset();
    if (result == SetResult::Updated) {
      YUL_LOG(4) << logName << ": Request to set vanity pin was refused, the server indicated the "
                 << "user's vanity pin has since been updated; applying updated value";
      return reply(prv_assign(current.value()) ? "Refused" : "TemporaryFailure");
    }
    if (result != SetResult::Success) {
      YUL_LOG(4) << logName << ": Failed to set vanity pin=*sensitive*; sending result=" << result;
      return reply(data::nameOf(result));
    }
    if (!prv_assign(reply.vanityPin)) return reply("TemporaryFailure");
    reply("Success");
    core_.hvxMessenger.profileBroadcast->broadcastProfileUpdate(
        yul::yul_im::NotificationSource::User);
  };
  YUL_LOG(5) << logName << ": Sending request to set vanity pin=*sensitive*";
  if (!core_.bus.setVanityPin(vanityPin, onResult)) return reply("TemporaryFailure");
  underWay_ = vanityPin;
}

bool VanityPinManager::prv_assign(const std::string& vanityPin) {
  auto user = core_.profile.assignVanityPin(vanityPin);
  if (!user) {
    YUL_LOG(4) << logName << ": Unable to record the vanity pin locally; "
               << "sending back a temporary failure to allow the user to try again";
    return false;
  }
  core_.users.process(*user);
  YUL_LOG(5) << logName << ": Successfully set vanity pin=*sensitive*";
  return true;
}

void VanityPinManager::resolveVanityPin(const std::string& vanityPin, const std::string& source) {
  const Reply reply{core_.ui, "resolveVanityPinResult", vanityPin, source};
  const auto onResult = [this, reply](bool success, std::optional<std::int64_t> regId,
                                      const std::optional<data::Pin>& pin) {
    if (!success) {
      YUL_LOG(4)
          << logName
          << ": Failed to request user for vanity pin=*sensitive*; sending temporary failure";
      return reply("TemporaryFailure");
    }
    YUL_LOG(5) << logName << ": Requested user for vanity pin=*sensitive* was"
               << (pin ? "" : " not") << " found";
    if (!pin) return reply("NotFound");
    reply("Success", std::string(pin->text()),
          uriOfKnownUser(core_.db, {.regId = regId, .pin = pin}));
  };
  YUL_LOG(5) << logName << ": Sending request to look up user for vanity pin=*sensitive*";
  if (!core_.bus.resolveVanityPin(vanityPin, onResult)) reply("TemporaryFailure");
}

void VanityPinManager::refreshVanityPin() {
  auto& flag = core_.dueRequests.vanityPin;
  if (!flag.dirty()) return;
  core_.bus.getVanityPin([this, due = data::ServerRequestsState::Flag::Copy(flag)](
                             bool success, const std::optional<std::string>& vanityPin) {
    if (success) return prv_restore(vanityPin, due);
    YUL_LOG(4) << logName << ": Failed to get the vanity pin, received status=TemporaryFailure"
               << "; will try again later";
  });
}

void VanityPinManager::prv_restore(const std::optional<std::string>& vanityPin,
                                   data::ServerRequestsState::Flag::Copy due) {
  yul::db::Transaction transaction(core_.db.database());
  auto user =
      vanityPin ? core_.profile.assignVanityPin(*vanityPin) : core_.profile.clearVanityPin();
  if (!user) {
    YUL_LOG(3) << logName << ": Failed to " << (vanityPin ? "record" : "clear")
               << " the vanity pin locally; will try again later";
    return;
  }
  due.clear();
  transaction.commit();
  core_.users.process(*user);
  YUL_LOG(5) << logName << ": Successfully restored vanity pin"
             << (vanityPin ? "=*sensitive*" : "; no value set");
}

void VanityPinManager::requestVanityPinRefresh() {
  YUL_LOG(5) << logName << ": Setting vanity pin request as needed";
  const auto markDue = [&] { core_.dueRequests.vanityPin.setDirty(true); };
  if (data::succeeds(logName, ": Failed to set vanity pin request as needed: ", markDue, 5)) {
    refreshVanityPin();
  }
}

}  // namespace kmx::core
