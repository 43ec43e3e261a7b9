#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/sequence.h"
#include "ports/ui/message_sender.h"

namespace kmx::channels::data {
class Channel;
}

namespace kmx::channels {

// Hands the requests for lists to who keeps them; false for a list that isn't the channels'.
// Answers those for channels itself.
class ChannelLists : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  bool requestListAll(const core::UiRequest& request);
  bool requestListAdd(const core::UiRequest& request);
  bool requestListChange(const core::UiRequest& request);
  bool requestListRemove(const core::UiRequest& request);
  bool requestListElements(const core::UiRequest& request);
  bool requestSparseElements(const core::UiRequest& request);

  void requestAllLocalChannels(const core::UiRequest& request);  // [cookie]

  // Which part of a list of posts or comments is wanted.
  struct Range {
    kmxds::SendArgs args;  // both bounds are the given one, or empty
    bool isAscending;
    std::optional<data::PostKey> from = {};
    std::uint64_t limit;
    std::string query = {};  // asks the service for it
  };
  // Nothing for a request that was refused, and answered.
  std::optional<Range> parseSparseRequest(const core::UiRequest& request);

 private:
  using Elements = yul::json::parser::Array;
  struct ListElementsForChannelResults;

  void prv_listElementsChannel(const kmxds::SendArgs& args, const Elements& elements);
  void prv_fetchChannel(const std::string& channelId,
                        std::shared_ptr<ListElementsForChannelResults> results);
  std::optional<data::Channel> prv_readDetails(const std::string& channelId,
                                               const yul::http::Response& response);
  void prv_listElementsLocalChannel(const kmxds::SendArgs& args, const Elements& elements);
  void prv_listElementsChannelStats(const kmxds::SendArgs& args, const Elements& elements);
};

}  // namespace kmx::channels
