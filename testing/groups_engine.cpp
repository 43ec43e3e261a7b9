/*
 * Runs a groups engine whose outside mostly just records: packets go to sent, frames to toServer
 * and messages for the screen to shown. A test feeds packets and delivery reports back through
 * receive() and report(). restart() builds the engine, for the constructor too, and sets up the
 * user and the connection each time. Folder, key store and records belong to the object around the
 * engine and so outlive it.
 */
#include "testing/groups_engine.h"

#include "runtime/text/files.h"

namespace testing_support {

using kgx::core::Engine;
using kgx::core::Outside;
using SendResult = yul::hvx::RateLimiter::SendResult;

TestEngine::TestEngine(yul::io::AsyncLoop& loop, const std::string& pin,
                       std::int64_t registrationId, const std::string& settings)
    : pin(pin),
      registrationId(registrationId),
      loop_(loop),
      http_(curl_, loop, {}),
      images_(folder_.path()) {
  // The file must be there before restart() builds the engine on this folder.
  yul::string::writeFile(folder_ / "kgxgroups.cfg", settings, 0600);
  keyStore_.generateKeyPairs();
  restart();
}

void TestEngine::restart() {
  // Ends the old engine before the new one is built on the same files.
  engine_.reset();
  // The callbacks work through this, so ids go on over a restart: if the last was 5, the next
  // engine's first is 6.
  engine_ = std::make_unique<Engine>(
      Outside{.loop = loop_,
              .http = http_,
              .sqlite = sqlite(),
              .crypto = crypto(),
              .keyStore = keyStore_,
              .images = images_,
              .analytics = nullptr,
              .sendUiMessage = [this](auto& json) { shown.push_back(json); },
              .nextId = [this] { return ++lastId_; },
              .count = [](auto&&...) {},
              .kgxk = prv_relay(kgx::unsent::kgxk),
              .kgxd = prv_relay(kgx::unsent::kgxd),
              .sendYulIm =
                  [this](auto&, auto frame) {
                    toServer.emplace_back(frame);
                    // Read anew for each frame, so a test can change the answer in between.
                    return resultToServer;
                  },
              .sendCmime = [](auto&&...) { return SendResult::Sent; },
              .onRelayError = [](auto) {},
              .getGroupMembers = [](auto&&...) {},
              .internalStickerId = [](auto&&...) { return std::nullopt; },
              .externalStickerIds = [](auto&&...) { return false; }},
      Engine::Options{.dataDirectory = folder_.path(), .configurationDirectory = folder_.path()});
  engine_->profileSubscriber.handleKmxProfileUpdate({.pin = pin,
                                                     .registrationId = registrationId,
                                                     .encryptedRegistrationKey = "key",
                                                     .displayName = "User " + pin.text(),
                                                     .personalMessage = {},
                                                     .avatarHash = {},
                                                     .setupState = "Success",
                                                     .blocked = false,
                                                     .guid = "KMX_P2P",
                                                     .isProtectionAllowed = true,
                                                     .isAutoPassphraseSupported = false,
                                                     .protectedMessageExpiry = {},
                                                     .loadAvatar = {}});
  engine_->core.onTransportConnected(true);
}

void TestEngine::receive(const std::string& from, const Packet& packet) {
  auto& connection = packet.type == kgx::unsent::kgxk ? engine_->kgxk : engine_->kgxd;
  // The packet's own recipients aren't looked at: the caller chooses the engine and names the
  // sender.
  connection.receiveMessage({{from, {}}, packet.id, packet.data, 0});
}

void TestEngine::report(const Packet& packet, yul::hvx::DeliveryInfo::Status status,
                        yul::hvx::DeliveryInfo::Error::type error) {
  auto& connection = packet.type == kgx::unsent::kgxk ? engine_->kgxk : engine_->kgxd;
  // One report covers all of packet.to; for a single recipient, pass a packet that lists only that
  // one.
  connection.receiveDeliveryNotification(
      {.id = packet.id, .status = status, .error = error, .destinations = packet.to});
}

Outside::Relay TestEngine::prv_relay(const char* type) {
  return {.send =
              [this, type](const yul::hvx::MessageOut& message, auto) {
                // The data is copied, as the packet stays in sent after this call.
                sent.push_back({type, message.qualifiers, message.id, std::string(message.data)});
                // Says only that the packet was taken; its delivery is for report() to tell.
                return SendResult::Sent;
              },
          .sendFromQueue = [] {}};
}

}  // namespace testing_support
