#include "messaging/hvx_messenger/account/service_state.h"

#include <utility>

#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "ports/device/sdk_receiver.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/os/text.h"
#include "runtime/text/printed.h"
#include "store/profile/profile.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {

using yul::hvx::DeliveryInfo;
using Error = DeliveryInfo::Error;
using Status = DeliveryInfo::Status;

ServiceState::~ServiceState() {
  if (timer_) timer_->cancel();
}

void ServiceState::onDeliveryInfo(const DeliveryInfo& info, const char* contentType) {
  if (info.status == Status::Acked) return;  // the relay takes everything
  updateServiceDisabled(info.status == Status::Error ? info.error : Error::GeneralFailure,
                        contentType, &info);
}

void ServiceState::updateServiceDisabled(Error::type error, const char* source,
                                         const DeliveryInfo* info) {
  const bool isDisabled = error == Error::Disabled || error == Error::MfhServiceBlocked;
  if (isDisabled == core_.profile->isDisabled) return;

  auto cause = yul::string::printed(" KMX Service after receiving ", source, " error=", error);
  if (info) cause += yul::string::printed(" info=", *info);
  YUL_LOG(4) << owner_ << (isDisabled ? ": Disabling" : ": Enabling") << cause;
  if (!core_.profile.update({{.isDisabled = isDisabled}})) {
    YUL_LOG(2) << owner_ << ": Failed to " << (isDisabled ? "disable" : "enable") << cause;
    return;
  }
  core_.uiMessenger.globals->publish("setupState");
  core_.sdk.serviceDisabledChanged(isDisabled);
  if (!isDisabled) prv_resume();
}

void ServiceState::resumeAtOnce() {
  lastResumed_.reset();
  if (timer_) std::exchange(timer_, nullptr)->cancel();
}

// Sends all that waits, but not at each report: the server may refuse one part of it as disabled,
// and the relay another, whose report then says that the service is back.
void ServiceState::prv_resume() {
  if (timer_) return;
  const auto now = yul::io::Clock::now();
  const auto delay = owner_.options.retryDelay;
  if (lastResumed_ && now - *lastResumed_ < delay) {
    timer_ = core_.loop.schedule(
        [this] {
          timer_ = nullptr;
          if (!core_.profile->isDisabled) yul::guarded(owner_, [this] { prv_resume(); });
        },
        "Service is back", delay, *lastResumed_);
    return;
  }
  lastResumed_ = now;
  owner_.requests->clearOutstandingRequests(false);
  owner_.setup->doServerRequests();
}

void ServiceState::onYulImDeliveryInfo(const DeliveryInfo& info) {
  const auto request =
      info.status == Status::Error ? owner_.requests->carriedBy(info.id) : std::nullopt;
  onDeliveryInfo(info, yul::hvx::content_type::yulIm);
  if (!request) return;

  owner_.requests->forget(request->requestId);
  if (core_.profile->isDisabled) return;
  YUL_LOG(4) << owner_ << ": Received " << info << " to outstanding " << request->type;
  if (info.error == Error::HvxTimeout && prv_findNewServer(info, *request)) return;
  owner_.setup->fail(SetupError::TemporaryServerError);
}

// The relay's service knows one, and the account registers there.
bool ServiceState::prv_findNewServer(const DeliveryInfo& info, const ServerRequest& request) {
  const auto now = yul::io::Clock::now();
  const auto delay = owner_.options.reconnectDelay;
  if (lastServerReset_ && now - *lastServerReset_ < delay) {
    YUL_LOG(4) << owner_ << ": Ignoring " << info << " for " << request
               << " because we reconnected less than " << yul::os::durationText(delay) << " ago";
    return false;
  }
  if (!core_.profile.resetServer()) {
    YUL_LOG(2) << owner_ << ": Unable to reset KMX Server info in response to " << info << " for "
               << request;
    return false;
  }
  YUL_LOG(4) << owner_ << ": Reset KMX Server info for " << info << " of " << request
             << "; attempting to connect to a new KMX Server";
  lastServerReset_ = now;
  owner_.requests->clearOutstandingRequests(true, now);
  owner_.setup->doServerRequests();
  return true;
}

}  // namespace kmx::core
