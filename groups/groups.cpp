/*
 * Joins the groups engine to its host. The constructor packs the host's objects into one struct of
 * references and callbacks, and the engine built from it sends its messages, draws its ids and
 * looks up stickers and members through them. In the other direction, each public method passes
 * its call to one part of the engine, with at most a change of form, and returns that part's
 * answer where there is one. The only state is the host's references and the engine, and the
 * references must outlive the engine.
 */
#include "groups/groups.h"

#include "groups/core/chat/pending_sticker_manager.h"
#include "groups/core/conversations/conversation_search.h"
#include "groups/core/host/engine.h"
#include "messaging/cmime/cmime_messenger.h"
#include "messaging/hvx_messenger/account/service_state.h"
#include "ports/device/device_info.h"
#include "ports/device/service.h"
#include "ports/relay/transport.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/enumerations.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "services/goods/virtual_goods_manager.h"
#include "services/profile_service/bus_client.h"
#include "store/id_generator.h"
#include "store/profile/profile.h"
#include "store/stats.h"
#include "transfer/avatars/avatar_manager.h"

namespace kmx::marlow {

namespace {

// Log lines below are written under this name, not under that of Groups.
constexpr char coreLogName[] = "KGX::core::Core";

// The callbacks capture by reference, and `core` is itself a reference, so they lead to the
// caller's object and to nothing local to this function. That object must stay at its address for
// as long as the engine may call one of them.
kgx::core::Outside outsideOf(const Groups::Neighbours& core) {
  return {.loop = core.loop,
          .http = core.http,
          .sqlite = core.sqlite,
          .crypto = core.crypto,
          .keyStore = core.keyStore,
          .images = core.images,
          .analytics = &core.analytics,
          .sendUiMessage =
              [&](auto& json) { core.service.sendUiMessage(Service::MessageType::Groups, json); },
          .nextId = [&] { return core.ids.next(); },
          .count = [&](auto& name, auto& value) { core.stats.count(name, value); },
          .kgxk = {.send =
                       [&](auto& message, auto onDequeue) {
                         // The handler was taken by value and isn't needed here afterwards, so it
                         // is moved on.
                         return core.transport.sendKgxk(message, std::move(onDequeue), true);
                       },
                   .sendFromQueue = [&] { core.transport.sendKgxkFromQueue(); }},
          .kgxd = {.send =
                       [&](auto& message, auto onDequeue) {
                         return core.transport.sendKgxd(message, std::move(onDequeue), true);
                       },
                   .sendFromQueue = [&] { core.transport.sendKgxdFromQueue(); }},
          .sendYulIm =
              [&](auto& pins, auto frame) {
                // The engine gets the result as printed text and so doesn't depend on the sender's
                // result type.
                return yul::string::printed(core.sender.sendProxied(pins, frame).result);
              },
          .sendCmime = [&](auto& to, auto message) { return core.cmime.sendProxied(to, message); },
          .onRelayError =
              [&](auto error) {
                // The relay is shared with the core, so an error met by the engine goes to the
                // messenger's service state, labelled as one of groups.
                core.hvxMessenger.serviceState->updateServiceDisabled(error, "groups");
              },
          .getGroupMembers =
              [&](auto& id, auto lastRequest, auto& reason, auto handler) {
                core.bus.getGroupMembers(id, lastRequest, reason, std::move(handler));
              },
          .internalStickerId =
              [&](auto& pack, auto& sticker, bool fetch) {
                return core.goods.findOrRequestSticker(pack, sticker, fetch);
              },
          .externalStickerIds =
              [&](auto id, auto& pack, auto& sticker) {
                return core.goods.getExternalStickerIds(id, pack, sticker);
              }};
}

}  // namespace

// The callbacks are built on core_, not on `neighbours`, which has been moved from and ends with
// the constructor. The class declares core_ before engine_, so it is built first and destroyed
// last; swapping the two would leave the callbacks with a dead object while the engine shuts down.
Groups::Groups(Neighbours neighbours, Options options) : core_(std::move(neighbours)) {
  const auto& device = core_.service.deviceInfo();
  // Braces refuse a narrowing conversion, hence the casts of the display sizes.
  engine_ = std::make_unique<kgx::core::Engine>(
      outsideOf(core_), kgx::core::Engine::Options{
                            .dataDirectory = options.dataDirectory,
                            .configurationDirectory = options.configurationDirectory,
                            .appVersion = options.appVersion,
                            .databaseKey = options.databaseKey,
                            .maxSizeToPatchInMemory = options.maxSizeToPatchInMemory,
                            .displayWidth = static_cast<std::uint32_t>(device.displayWidth),
                            .displayHeight = static_cast<std::uint32_t>(device.displayHeight)});
}

// Defined here because the header only declares Engine, and unique_ptr needs the complete type to
// delete it.
Groups::~Groups() = default;

// Nothing is returned: what the engine has to say to the user interface leaves by the
// sendUiMessage callback.
void Groups::receiveUiMessage(const std::string& source, const std::string& text) {
  engine_->requests.receive(source, text);
}

yul::hvx::DeliveryResult::type Groups::receiveKgxk(const yul::hvx::MessageIn& message) {
  return engine_->kgxk.receiveMessage(message);
}

yul::hvx::DeliveryResult::type Groups::receiveKgxd(const yul::hvx::MessageIn& message) {
  return engine_->kgxd.receiveMessage(message);
}

void Groups::onKgxkDeliveryInfo(const yul::hvx::DeliveryInfo& info) {
  engine_->kgxk.receiveDeliveryNotification(info);
}

void Groups::onKgxdDeliveryInfo(const yul::hvx::DeliveryInfo& info) {
  engine_->kgxd.receiveDeliveryNotification(info);
}

void Groups::onTransportConnected(bool connected) { engine_->core.onTransportConnected(connected); }
void Groups::onTimeJumped() { engine_->core.onTimeJumped(); }

// Both inbound handlers end in the same proxy call, whose first argument tells which way the
// message came. This one is given sender and frame apart; the other takes them out of the message.
void Groups::handleInboundYulIm(const yul::hvx::Endpoint& from, std::string_view frame) {
  YUL_LOG(6) << coreLogName << "::handleInboundYulIm";
  engine_->proxy.handleInboundMessage(kgx::unsent::yulIm, from, frame);
}

void Groups::handleInboundCmime(const yul::hvx::MessageIn& message) {
  YUL_LOG(6) << coreLogName << "::handleInboundCmime";
  engine_->proxy.handleInboundMessage(kgx::unsent::cmime, message.from, message.data);
}

// Restates the whole profile in the engine's own terms on each call, not just what has changed.
void Groups::publishProfile(const data::Profile& profile, core::AvatarManager& avatars) {
  using Capabilities = yul::yul_im::Capabilities;
  // Tests one bit of the mask: with capabilities of 6, bit 2 gives true and bit 1 gives false.
  const auto can = [&](Capabilities::type bit) { return (profile->clientCapabilities & bit) != 0; };
  engine_->profileSubscriber.handleKmxProfileUpdate(
      {.pin = profile.pin(),
       .registrationId = profile->registrationId.value_or(0),
       .encryptedRegistrationKey = profile->encryptedRegistrationKey,
       .displayName = profile->displayName,
       .personalMessage = profile->personalMessage,
       .avatarHash = profile->avatarHash,
       .setupState = yul::string::printed(profile.setupState()),
       .blocked = profile->isBlocked,
       .guid = profile->guid,
       .isProtectionAllowed = can(Capabilities::ProtectionAllowed),
       .isAutoPassphraseSupported = can(Capabilities::ProtectionAutoPassphrase),
       .protectedMessageExpiry = profile->messageExpiry,
       .loadAvatar = [&](std::string& image) {
         // The picture is read only when the engine calls this. It refers to the caller's
         // `profile` and `avatars`, so it may be used only while both exist.
         return avatars.loadLocalAvatar(profile->avatarHash, image);
       }});
}

void Groups::eraseData() { engine_->core.eraseAllGroupsData(); }

void Groups::stickerPackReady(const std::string& packId) {
  YUL_LOG(6) << coreLogName << "::stickerPackReady: sticker pack name=" << packId;
  engine_->chats.stickers->stickerPackReady(packId);
}

// The three searches query the engine's database directly, without its managers. Hits go to
// `found` and aren't returned.
void Groups::searchGroupNames(const std::string& text, std::uint32_t limit,
                              const search::Consumer& found) {
  kgx::data::searchByGroupName(engine_->db, text, limit, found);
}

void Groups::searchConversationNames(const std::string& text, std::uint32_t limit,
                                     const search::Consumer& found) {
  kgx::data::searchByConversationName(engine_->db, text, limit, found);
}

void Groups::searchMessages(const std::string& text, std::uint32_t limit,
                            const search::Consumer& found) {
  kgx::data::searchByMessage(engine_->db, text, limit, found);
}

}  // namespace kmx::marlow
