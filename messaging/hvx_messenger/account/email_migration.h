#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "runtime/io/clock.h"

namespace yul::yul_im {
struct EmailAuthenticationResponse;
}

namespace kmx::core {

// Watches the user's mail for the server's token, where a platform can.
class EmailMigrationListener {
 public:
  // Makes one that calls the function, once, with the token.
  using Factory = std::function<std::unique_ptr<EmailMigrationListener>(
      std::function<void(const std::string& token)>)>;

  virtual ~EmailMigrationListener() = default;
  virtual void expect(const std::string& timeText) = 0;  // the last line of the mail to come
};

// Recovers an account by its e-mail address: the server is asked whether it knows the address, then
// to send a mail there, and for the token in that mail it names the account's old device.
class EmailMigration : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  SetupFailure sendEmailAuthenticationRequest();  // with the token, once there is one
  std::optional<std::string> encryptAddress(std::string_view request) const;

  void receiveEmailAuthenticationResponse(const EnvelopeIn& envelope,
                                          const yul::yul_im::EmailAuthenticationResponse& message,
                                          const yul::hvx::Endpoint& from);

  EmailMigrationListener::Factory makeListener;  // Android has none

 private:
  void prv_requestMail();
  void prv_recordEmailMigrationToken(const std::string& token);
  void prv_recordOldPin(const std::optional<std::string>& encrypted);

  std::shared_ptr<EmailMigrationListener> listener_;
  std::optional<yul::io::Clock::time_point> lastMail_;
};

}  // namespace kmx::core
