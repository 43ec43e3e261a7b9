#include "channels/messenger/membership/channel_removal.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

bool ChannelRemoval::removeLocalChannel(data::Channel&, const kmx::kmxds::SendArgs&, bool) {
  yul::unbuilt("kmx::channels::ChannelRemoval::removeLocalChannel");
}

bool ChannelRemoval::handleChannelNotFound(const std::string&, const std::string&,
                                           const std::optional<std::string>&) {
  yul::unbuilt("kmx::channels::ChannelRemoval::handleChannelNotFound");
}

bool ChannelRemoval::check(const std::string&, const yul::http::Response&, std::string*) {
  yul::unbuilt("kmx::channels::ChannelRemoval::check");
}

}  // namespace kmx::channels
