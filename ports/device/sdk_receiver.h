#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace yul::hvx {
struct Endpoint;
}
namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct AppBoxItemIconRequest;
struct AppBoxItemIconResponse;
struct AppBoxUpdateRequest;
struct AppBoxUpdateResponse;
struct AppIconRequest;
struct AppIconResponse;
struct ConnectionManageBlob;
struct PlatformNotification;
struct PlatformRegistrationResponse;
struct RegistrationResponse;
}  // namespace yul::yul_im
namespace kmx::data {
struct AppBoxItem;
struct ContactWithPin;
}  // namespace kmx::data

namespace kmx::core {

struct EnvelopeIn;

// The applications on the handset that use this client through an SDK, where a platform has one.
// The base stands for a platform without.
class SdkReceiver {
 public:
  virtual ~SdkReceiver() = default;
  using ContactWithPin = data::ContactWithPin;
  using Pin = yul::pin::Pin;

  // Messages that contacts' applications and the server send.
  virtual void receivePlatformNotification(const EnvelopeIn&,
                                           const yul::yul_im::PlatformNotification&,
                                           const ContactWithPin&) {}
  virtual void receiveConnectionManageBlob(const EnvelopeIn&,
                                           const yul::yul_im::ConnectionManageBlob&,
                                           const ContactWithPin&) {}
  virtual void receivePlatformRegistrationResponse(const EnvelopeIn&,
                                                   const yul::yul_im::PlatformRegistrationResponse&,
                                                   const yul::hvx::Endpoint&) {}
  virtual void receiveRegistrationResponse(const EnvelopeIn&,
                                           const yul::yul_im::RegistrationResponse&,
                                           const yul::hvx::Endpoint&) {}
  virtual void receiveAppBoxItemIconRequest(const EnvelopeIn&,
                                            const yul::yul_im::AppBoxItemIconRequest&, const Pin&) {
  }
  virtual void receiveAppBoxItemIconResponse(const EnvelopeIn&,
                                             const yul::yul_im::AppBoxItemIconResponse&,
                                             const Pin&) {}
  virtual void receiveAppBoxUpdateRequest(const EnvelopeIn&,
                                          const yul::yul_im::AppBoxUpdateRequest&, const Pin&) {}
  virtual void receiveAppBoxUpdateResponse(const EnvelopeIn&,
                                           const yul::yul_im::AppBoxUpdateResponse&,
                                           const ContactWithPin&) {}
  virtual void receive(const yul::yul_im::AppIconRequest&, const Pin&) {}
  virtual void receive(const yul::yul_im::AppIconResponse&, const Pin&) {}

  // What changed of the local user and of contacts.
  virtual void setupStateChanged(bool /*isSetUp*/) {}
  virtual void serviceDisabledChanged(bool /*isDisabled*/) {}
  virtual void profileChanged(const std::optional<std::string>& /*displayName*/,
                              const std::optional<std::string>& /*personalMessage*/,
                              const std::optional<std::string>& /*status*/,
                              std::optional<bool> /*busy*/) {}
  virtual void profileAvatarChanged(const std::string& /*hash*/) {}
  virtual void contactDisplayNameChanged(const ContactWithPin&, const std::string& /*name*/) {}
  virtual void contactAvatarChanged(const ContactWithPin&, const std::string& /*hash*/) {}
  virtual void contactClientVersionChanged(const ContactWithPin&) {}
  virtual void contactStatusChanged(const ContactWithPin&,
                                    const std::optional<std::string>& /*personalMessage*/,
                                    std::optional<std::int64_t> /*pcid*/,
                                    const std::optional<std::string>& /*status*/,
                                    std::optional<bool> /*busy*/) {}
  virtual void platformChanged(const std::vector<std::int64_t>& /*collateral*/) {}
  virtual void appBoxShared(std::int64_t /*pcid*/, const ContactWithPin&) {}
  virtual void appBoxItemRemoved(const data::AppBoxItem&) {}

  // What the user does with applications.
  virtual bool requestDownloadContactPicker(std::int64_t /*pcid*/) { return false; }
  virtual void contactPickerChoicesSelected(std::int64_t /*pcid*/,
                                            const std::vector<ContactWithPin>& /*choices*/) {}
  virtual void requestContactAppBoxItems(const ContactWithPin&) {}
  // Whether the launch has begun; then the function will be told how it ended.
  virtual bool launchApplication(std::int64_t /*pcid*/, bool& /*installed*/,
                                 const std::function<void(bool launched)>&) {
    return false;
  }
};

}  // namespace kmx::core
