#include "messaging/client_status/client_status_manager.h"

#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/account/platform_control.h"
#include "protocol/contacts/notifications.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/text/printed.h"
#include "store/apps/app.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;
using Result = PluginCommandResult;

constexpr auto name = "kmx::core::ClientStatusManager";
constexpr auto refusing = ": Refusing to handle app blocking and unblocking received via ";
constexpr std::int64_t ownPcid = 1;

}  // namespace

ClientStatusManager::ClientStatusManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

ClientStatusManager::~ClientStatusManager() {
  if (timer_) timer_->cancel();
}

// The daily report.

void ClientStatusManager::start() {
  if (timer_ || core_.profile.isWhitelabel()) return;
  const auto last = core_.profile->clientStatusTimestamp;
  const std::chrono::seconds elapsed(data::now() - last);
  if (last == 0 || elapsed.count() < 0) {
    prv_recordTime();
    prv_schedule("first", options_.sendDelay);
  } else if (elapsed > options_.sendDelay) {
    prv_schedule("initial next (using retry delay since it's been a long time)",
                 options_.retryDelay);
  } else {
    prv_schedule("initial next (using normal delay)", options_.sendDelay - elapsed);
  }
}

void ClientStatusManager::prv_schedule(const char* label, std::chrono::seconds delay) {
  if (timer_) timer_->cancel();
  YUL_LOG(6) << name << ": Scheduling " << label << " ClientStatus message in " << delay.count()
             << " seconds";
  timer_ = core_.loop.schedule([this] { yul::guarded(name, [this] { prv_send(); }); },
                               "Send ClientStatus", delay);
}

void ClientStatusManager::prv_send() try {
  const auto& profile = core_.profile;
  List<PluginInfo> entries;
  entries.emplace_back(new PluginInfo(ownPcid, profile->appInstanceId, {}, {}, {}, {}, {}, {},
                                      profile->isBlocked, {}));
  std::vector<data::ProfileApp> apps;
  if (!data::ProfileApp::loadForClientStatus(core_.db, apps)) {
    YUL_LOG(2) << name
               << ": Can't load ProfileApps when attempting to create a ClientStatus message in "
                  "order to send throttling parameters to KMX Server";
    apps.clear();
  }
  for (const auto& app : apps) {
    entries.emplace_back(pluginInfoOf(app, app.ppid, {}))->blocked = app.kmxServerRegStatus != 0;
  }

  const ClientStatus status(std::move(entries), profile->registrationId,
                            profile->encryptedRegistrationKey);
  const auto onDequeue = [this](const auto&, auto reason) {
    if (reason == yul::hvx::RateLimiter::DequeueReason::Sent) return prv_onSent();
    prv_schedule("dequeue failure retry", options_.retryDelay);
  };
  const auto outcome = core_.sender.sendToServer(status, false, onDequeue, true);
  if (!outcome) {
    prv_schedule("first", options_.retryDelay);
  } else if (outcome.result == hvx::YulImSender::Result::Sent) {
    prv_onSent();
  } else {
    YUL_LOG(6) << name << ": Sending ClientStatus message: " << outcome.result;
  }
} catch (const invalid_message& error) {
  YUL_LOG(2) << name << ": Unable to build ClientStatus message: " << error.what();
  prv_schedule("first", options_.retryDelay);
}

void ClientStatusManager::prv_onSent() {
  prv_recordTime();
  prv_schedule("next", options_.sendDelay);
}

void ClientStatusManager::prv_recordTime() {
  if (!core_.profile.update({{.clientStatusTimestamp = data::now()}})) {
    YUL_LOG(2) << name << ": Could not update Profile's ClientStatusTimestamp";
  }
}

// The server's orders.

// What the commands of one request make of this client; each is judged by how it stood before.
struct ClientStatusManager::Order {
  Result::type apply(BlockCommand::type command, std::int64_t pcid, std::int64_t appInstId) {
    const auto via = yul::string::printed(" via ", request, " with pcid=", pcid, " appInstId=0x",
                                          std::hex, appInstId);
    if (command == BlockCommand::Block && !wasBlocked) {
      YUL_LOG(1) << name << ": Blocking ourselves on KMX Server request" << via
                 << "; all outbound traffic will fail";
      changes = true;
    } else if (command == BlockCommand::Block) {
      YUL_LOG(4) << name << ": KMX Server requested that this client remain blocked" << via;
    } else if (command == BlockCommand::Unblock && wasBlocked) {
      YUL_LOG(4) << name << ": Unblocking ourselves on KMX Server request" << via
                 << "; all outbound traffic will now proceed normally";
      changes = true;
    } else if (command == BlockCommand::Unblock) {
      YUL_LOG(4) << name << ": Nothing to do for request from KMX Server to be unblocked" << via
                 << "; already not blocked";
    } else {
      YUL_LOG(3) << name << ": Failing unknown command=" << command << " from KMX Server" << via;
      return Result::InvalidParameter;
    }
    return Result::Ok;
  }

  std::string_view request;
  bool wasBlocked;
  bool changes = false;
};

bool ClientStatusManager::prv_isThisClient(std::int64_t pcid, std::int64_t appInstId) const {
  if (appInstId == core_.profile->appInstanceId) return pcid == 0 || pcid == ownPcid;
  return appInstId == 0 && pcid == ownPcid;
}

// A blocked client can't answer.
void ClientStatusManager::prv_obey(const Order& order, const std::function<void()>& answer) {
  if (order.changes && order.wasBlocked) core_.profile.setBlocked(false);
  answer();
  if (order.changes && !order.wasBlocked) core_.profile.setBlocked(true);
}

void ClientStatusManager::receivePlatformControlRequest(const EnvelopeIn&,
                                                        const PlatformControlRequest& message,
                                                        const yul::hvx::Endpoint&) {
  const auto& target = *message.pluginInfo;
  Order order{message.name(), core_.profile->isBlocked};
  auto result = Result::PluginNotFound;
  if (prv_isThisClient(target.pcid, target.appInstId)) {
    result = order.apply(message.command, target.pcid, target.appInstId);
  } else {
    YUL_LOG(3) << name << refusing << message.name();
  }
  prv_obey(order, [&] {
    YUL_LOG(5) << name << ": Responding to requestId=" << message.requestId
               << " with PlatformControlResponse result=" << result;
    core_.sender.sendToServer(PlatformControlResponse(message.requestId, result), false, {}, true);
  });
}

void ClientStatusManager::receivePlatformControlMultiRequest(
    const EnvelopeIn&, const PlatformControlMultiRequest& message, const yul::hvx::Endpoint&) {
  Order order{message.name(), core_.profile->isBlocked};
  const auto resultOf = [&](const PluginInfoCommand& command) {
    if (!prv_isThisClient(command.pcid, command.appInstId)) {
      if (!data::ProfileApp::exists(core_.db, command.pcid, {})) return Result::PluginNotFound;
      YUL_LOG(3) << name << refusing << message.name();
      return Result::Ok;
    }
    if (command.blockCommand) {
      return order.apply(*command.blockCommand, command.pcid, command.appInstId);
    }
    YUL_LOG(5) << name << ": KMX Server sent " << message.name() << " with pcid=" << command.pcid
               << " with appInstId=0x" << yul::string::printed(std::hex, command.appInstId)
               << " without blockCommand field; failing with " << Result::InvalidParameter;
    return Result::InvalidParameter;
  };
  List<PluginInfoCommandResponse> results;
  for (const auto& command : message.pluginInfoCmd) {
    results.push_back(std::make_unique<PluginInfoCommandResponse>(
        command->requestId, command->pcid, command->appInstId, resultOf(*command)));
  }

  prv_obey(order, [&] {
    try {
      const PlatformControlMultiResponse response(message.packetId, std::move(results));
      if (core_.sender.sendToServer(response, false, {}, true)) return;
      YUL_LOG(2) << name
                 << ": Unable to send PlatformControlMultiResponse message for corresponding "
                    "PlatformControlMultiRequest with packet id="
                 << message.packetId;
    } catch (const invalid_message& error) {
      YUL_LOG(2) << name
                 << ": Unable to build PlatformControlMultiResponse message: " << error.what();
    }
  });
}

}  // namespace kmx::core
