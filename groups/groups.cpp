#include "groups/groups.h"

#include "runtime/unbuilt.h"

namespace kmx::marlow {

Groups::Groups(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

Groups::~Groups() = default;

void Groups::receiveUiMessage(const std::string&, const std::string&) {
  yul::unbuilt("kmx::marlow::Groups::receiveUiMessage");
}

yul::hvx::DeliveryResult::type Groups::receiveKgxk(const yul::hvx::MessageIn&) {
  yul::unbuilt("kmx::marlow::Groups::receiveKgxk");
}

yul::hvx::DeliveryResult::type Groups::receiveKgxd(const yul::hvx::MessageIn&) {
  yul::unbuilt("kmx::marlow::Groups::receiveKgxd");
}

void Groups::onKgxkDeliveryInfo(const yul::hvx::DeliveryInfo&) {
  yul::unbuilt("kmx::marlow::Groups::onKgxkDeliveryInfo");
}

void Groups::onKgxdDeliveryInfo(const yul::hvx::DeliveryInfo&) {
  yul::unbuilt("kmx::marlow::Groups::onKgxdDeliveryInfo");
}

void Groups::onTransportConnected(bool) {
  yul::unbuilt("kmx::marlow::Groups::onTransportConnected");
}

void Groups::handleInboundYulIm(const yul::hvx::Endpoint&, std::string_view) {
  yul::unbuilt("kmx::marlow::Groups::handleInboundYulIm");
}

void Groups::handleInboundCmime(const yul::hvx::MessageIn&) {
  yul::unbuilt("kmx::marlow::Groups::handleInboundCmime");
}

void Groups::publishProfile(const data::Profile&, core::AvatarManager&) {
  yul::unbuilt("kmx::marlow::Groups::publishProfile");
}

void Groups::stickerPackReady(const std::string&) {
  yul::unbuilt("kmx::marlow::Groups::stickerPackReady");
}

void Groups::searchGroupNames(const std::string&, std::uint32_t, const search::Consumer&) {
  yul::unbuilt("kmx::marlow::Groups::searchGroupNames");
}

void Groups::searchConversationNames(const std::string&, std::uint32_t, const search::Consumer&) {
  yul::unbuilt("kmx::marlow::Groups::searchConversationNames");
}

void Groups::searchMessages(const std::string&, std::uint32_t, const search::Consumer&) {
  yul::unbuilt("kmx::marlow::Groups::searchMessages");
}

}  // namespace kmx::marlow
