#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Searches the service's channels, and the subscribers of an own one. Results are lists that the
// user interface has in part, by position; nothing of them is stored.
class ChannelSearch : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // What the user looks for is stored first, under the id of the list of its results.
  void addSearchQueries(const std::optional<std::string>& listId,
                        const yul::json::parser::Array& elements);

  // id, [cookie], [minId], [limit]
  void searchChannels(const core::UiRequest& request);
  void requestSubscribers(const core::UiRequest& request);

 private:
  void prv_sendChannels(kmxds::SendArgs args, const yul::json::parser::Object& page);
  bool prv_introduce(const std::string& channelId, const yul::json::parser::Object& channel,
                     const kmxds::SendArgs& args);
  void prv_sendSubscribers(kmxds::SendArgs args, const yul::json::parser::Object& page);
  using SendPage = void (ChannelSearch::*)(kmxds::SendArgs, const yul::json::parser::Object&);
  bool prv_request(const char* listType, const std::string& url, const kmxds::SendArgs& args,
                   SendPage send);
};

}  // namespace kmx::channels
