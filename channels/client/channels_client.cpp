#include "channels/client/channels_client.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

ChannelsClient::ChannelsClient(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

bool ChannelsClient::send(Request) { yul::unbuilt("kmx::channels::ChannelsClient::send"); }

const std::string& ChannelsClient::urlPrefix() const {
  yul::unbuilt("kmx::channels::ChannelsClient::urlPrefix", urlPrefix_);
}

void ChannelsClient::appendChannelPath(std::string&, const std::string&) const {
  yul::unbuilt("kmx::channels::ChannelsClient::appendChannelPath");
}

void ChannelsClient::appendChannelStatsPath(std::string&, const std::string&) const {
  yul::unbuilt("kmx::channels::ChannelsClient::appendChannelStatsPath");
}

void ChannelsClient::appendChannelOwnersPath(std::string&, bool) const {
  yul::unbuilt("kmx::channels::ChannelsClient::appendChannelOwnersPath");
}

void ChannelsClient::appendFeedsPath(std::string&, const std::string&,
                                     const std::optional<std::string>&) const {
  yul::unbuilt("kmx::channels::ChannelsClient::appendFeedsPath");
}

void ChannelsClient::appendPostCommentsPath(std::string&, const std::string&,
                                            const std::string&) const {
  yul::unbuilt("kmx::channels::ChannelsClient::appendPostCommentsPath");
}

void ChannelsClient::requestCategories() {
  yul::unbuilt("kmx::channels::ChannelsClient::requestCategories");
}

void ChannelsClient::requestChannelStats(
    std::function<void(const std::string& entity, const std::string& channelId)>, const ChannelUri&,
    std::int32_t) {
  yul::unbuilt("kmx::channels::ChannelsClient::requestChannelStats");
}

void ChannelsClient::setLocale(const std::string&) {
  yul::unbuilt("kmx::channels::ChannelsClient::setLocale");
}

void ChannelsClient::setOobeCountry(const std::string&) {
  yul::unbuilt("kmx::channels::ChannelsClient::setOobeCountry");
}

void ChannelsClient::refreshDeviceDescriptor() {
  yul::unbuilt("kmx::channels::ChannelsClient::refreshDeviceDescriptor");
}

}  // namespace kmx::channels
