#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Answers requests for lists; false for a list that isn't the channels'.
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

  // Which part of a list of posts or comments is wanted, and the query that asks the service for
  // it.
  struct Range {
    std::string query;
    bool isAscending;
    std::optional<std::int64_t> fromTimestamp;  // milliseconds
    std::optional<std::string> anchorId;
    std::uint64_t limit;
  };
  // Nothing for a request that was refused, and answered.
  std::optional<Range> parseSparseRequest(const core::UiRequest& request,
                                          kmx::kmxds::SendArgs& args);
};

}  // namespace kmx::channels
