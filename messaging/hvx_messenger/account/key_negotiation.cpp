#include "messaging/hvx_messenger/account/key_negotiation.h"

#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/account/service_state.h"
#include "ports/relay/transport.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/key_nego/key_nego.h"
#include "security/kp_crypto.h"
#include "store/id_generator.h"
#include "store/profile/profile.h"

namespace kmx::core {

using yul::hvx::Endpoint;

SetupFailure KeyNegotiation::sendKeyNegoNego() {
  if (negotiation_) {
    YUL_LOG(5) << owner_ << ": KeyNego in progress, Nego will not be sent";
    return {};
  }
  const key_nego::Nego nego(core_.profile->clientBundle);
  std::string payload;
  try {
    nego.write(payload);
  } catch (const key_nego::invalid_message& error) {
    YUL_LOG(2) << owner_ << ": Unable to send KeyNego Nego: " << error.what();
    return SetupError::PermanentServerError;
  }
  const Endpoint to{core_.profile.relayServiceAddress(), {}};
  YUL_LOG(5) << owner_ << ": Sending KeyNego Nego to " << to;
  YUL_LOG(7) << owner_ << ": Sending to " << to << ":\n" << nego;
  const auto id = prv_sendKeyNegoMessage("KeyNego Nego", to, payload);
  if (!id) return SetupError::PermanentServerError;
  negotiation_ = Negotiation{.start = Clock::now(), .negoId = id};
  owner_.requests->startTimer();
  return {};
}

std::optional<KeyNegotiation::Clock::time_point> KeyNegotiation::since() const {
  return negotiation_ ? std::optional(negotiation_->start) : std::nullopt;
}

bool KeyNegotiation::clear(bool force, Clock::time_point now) {
  if (!negotiation_) return false;
  const auto waited = now - negotiation_->start;
  if (!force && waited < owner_.options.retryDelay) return false;
  negotiation_.reset();
  YUL_LOG(5) << owner_ << ": Cleared KeyNego request that was sent "
             << waited / std::chrono::seconds(1) << " seconds ago, so it can be retried";
  return true;
}

void KeyNegotiation::receiveKeyNego(const yul::hvx::MessageIn& message) {
  if (yul::pin::isValid(message.from.address)) {
    YUL_LOG(4) << owner_ << ": Ignoring KEYNEGO from " << message.from << "; must be from a server";
  } else if (!negotiation_) {
    YUL_LOG(2) << owner_ << ": Received unexpected KeyNego " << message << " payload["
               << message.data.size() << " bytes]; ignoring";
  } else if (message.data.empty()) {
    prv_complete(message.from);
  } else {
    prv_receiveSerx(message);
  }
}

void KeyNegotiation::prv_receiveSerx(const yul::hvx::MessageIn& message) {
  std::optional<key_nego::Serx> serx;
  try {
    const auto* pos = reinterpret_cast<const std::uint8_t*>(message.data.data());
    serx.emplace(pos, pos + message.data.size(), core_.crypto,
                 owner_.options.keyTimeTolerance.count(), data::now());
  } catch (const key_nego::public_key_expired& error) {
    YUL_LOG(2) << owner_ << ": Received invalid KeyNego Serx: " << error.what();
    negotiation_.reset();
    return owner_.setup->fail(SetupError::VerifyDeviceTime);
  } catch (const key_nego::invalid_message& error) {
    YUL_LOG(2) << owner_ << ": Received invalid KeyNego Serx " << message << " payload["
               << message.data.size() << " bytes]: " << error.what() << "; ignoring";
    return;
  }
  YUL_LOG(5) << owner_ << ": Received KeyNego Serx from " << message.from;
  YUL_LOG(7) << owner_ << ": Received from " << message.from << ":\n" << *serx;
  if (!core_.profile.update({{.suid = message.from.qualifier}})) {
    YUL_LOG(2) << owner_ << ": Can't record SUID resulting from KeyNego";
    return owner_.setup->fail(SetupError::PermanentServerError);
  }
  owner_.setup->reportSetupResult(prv_sendKeyNegoDevy(*serx));
}

SetupFailure KeyNegotiation::prv_sendKeyNegoDevy(const key_nego::Serx& serx) {
  const auto draw = [&](std::string& key, const char* name) {
    try {
      core_.crypto.randomBytes(32, key);
      return true;
    } catch (const yul::crypto::crypto_error& error) {
      YUL_LOG(2) << owner_ << ": Unable to generate " << name
                 << " for KeyNego Devy: " << error.what();
      return false;
    }
  };
  std::string key, deviceAuthKey, payload;
  if (!draw(key, "encryption key") || !draw(deviceAuthKey, "device authentication key")) {
    return SetupError::PermanentServerError;
  }

  const auto &relay = core_.profile.relayServiceAddress(), &server = core_.profile.serverAddress();
  const auto to = server.empty() ? Endpoint{relay, {}} : Endpoint{server, relay};
  try {
    const key_nego::Devy devy(key, deviceAuthKey, serx.packetIntegrity(), serx.shortTermPublicKey(),
                              core_.crypto);
    devy.write(payload);
    YUL_LOG(5) << owner_ << ": Sending KeyNego Devy to " << to;
    YUL_LOG(7) << owner_ << ": Sending to " << to << ":\n" << devy;
  } catch (const key_nego::invalid_message& error) {
    YUL_LOG(2) << owner_ << ": Unable to send KeyNego Devy: " << error.what();
    return SetupError::PermanentServerError;
  }
  if (!prv_sendKeyNegoMessage("KeyNego Devy", to, payload)) return SetupError::PermanentServerError;
  negotiation_->key = key;
  return {};
}

void KeyNegotiation::prv_complete(const Endpoint& from) {
  if (negotiation_->key.empty()) {
    YUL_LOG(2) << owner_ << ": Received unexpected KeyNego Devy response; ignoring";
    return;
  }
  YUL_LOG(5) << owner_ << ": Received KeyNego Devy response from " << from;
  if (!core_.profile.update({{.keyNegoEncryptionKey = negotiation_->key}})) {
    YUL_LOG(2) << owner_ << ": Could not save KeyNego key";
    return owner_.setup->fail(SetupError::PermanentServerError);
  }
  YUL_LOG(5) << owner_ << ": KeyNego complete";
  negotiation_.reset();
  owner_.setup->doServerRequests();
}

void KeyNegotiation::onKeyNegoDeliveryInfo(const yul::hvx::DeliveryInfo& info) {
  YUL_LOG(6) << owner_ << ": Received " << info;
  owner_.serviceState->onDeliveryInfo(info, yul::hvx::content_type::keyNego);
  if (info.status != yul::hvx::DeliveryInfo::Status::Error) return;
  if (!negotiation_ || !negotiation_->negoId) return;

  if (core_.profile->isDisabled) {
    negotiation_->negoId.reset();
  } else if (negotiation_->negoId == info.id) {
    YUL_LOG(4) << owner_ << ": Received " << info << " for KeyNego";
    owner_.setup->fail(SetupError::PermanentServerError);
  } else {
    YUL_LOG(7) << owner_ << ": Received " << info << " with unrecognized messageId=" << info.id
               << "; ignoring";
  }
}

// The server can't make anything of an empty message; the error that comes back tells.
void KeyNegotiation::checkServiceDisabled() {
  constexpr std::chrono::seconds interval{60};
  const auto now = Clock::now();
  if (lastDisabledCheck_ && now < *lastDisabledCheck_ + interval) {
    YUL_LOG(6) << owner_
               << ": Outstanding request to check if KMX Service is still disabled; a new message "
                  "will not be sent";
    return;
  }
  const Endpoint to{core_.profile.relayServiceAddress(), {}};
  YUL_LOG(4) << owner_
             << ": Checking if KMX Service is still disabled; sending empty KeyNego Nego to " << to;
  owner_.serviceState->resumeAtOnce();
  if (prv_sendKeyNegoMessage("empty KeyNego Nego", to, "")) lastDisabledCheck_ = now;
}

std::optional<std::uint32_t> KeyNegotiation::prv_sendKeyNegoMessage(const char* name,
                                                                    const Endpoint& to,
                                                                    std::string_view payload) {
  auto message = yul::hvx::MessageOut::toEndpoint(to, core_.ids.next(), payload);
  message.mode = yul::hvx::DeliveryInfoMode::Acked;
  auto result = yul::hvx::SendResult::PermanentFailure;
  if (core_.profile->isBlocked) {
    YUL_LOG(3) << owner_ << ": Admin blocked; dropping outbound KeyNego message";
  } else {
    result = core_.transport.sendKeyNego(message);
  }
  if (result == yul::hvx::SendResult::Ok) return message.id;
  YUL_LOG(2) << owner_ << ": Unable to send " << name << ": " << result;
  return std::nullopt;
}

std::optional<std::string> KeyNegotiation::encrypt(const std::string& text, const std::string& what,
                                                   std::string_view request) const {
  try {
    std::string encrypted;
    core_.crypto.encryptToBase64(core_.profile->keyNegoEncryptionKey, text, encrypted, true);
    return encrypted;
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Unable to encrypt " << what
               << " using KeyNego encryption key: " << error.what() << "; " << request
               << " will not be sent";
    return std::nullopt;
  }
}

std::optional<std::string> KeyNegotiation::encryptPin(std::string_view request) const {
  const auto& pin = core_.profile.pin().text();
  return encrypt(pin, "pin=" + pin, request);
}

}  // namespace kmx::core
