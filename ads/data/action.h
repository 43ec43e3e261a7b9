#pragma once

#include <iosfwd>

#include "ads/data/record.h"

namespace kmxads::data {

// What can happen to a panel, and the URLs that track it. A panel has at most one of each type.
struct Action {
  struct Type {
    YUL_IM_VALUES(std::int32_t, Next = 0, Block = 1, Subscribe = 2, Share = 3, Browse = 4, Hide = 5,
                  Render = 6, Resume = 7, Pause = 8, View = 9);
  };

  // Stores one of the ad server's. Throws yul::json::parser::exception too.
  Action(AdsDb& db, std::int64_t panelId, const JsonReader& object);
  static std::vector<Action> loadForPanel(AdsDb& db, std::int64_t panelId);

  // For a Next action: finds the panel of the same ad that it leads to, or throws as above.
  void resolveNextPanel(AdsDb& db);

  std::int64_t id = 0;
  std::int64_t panelId = 0;
  Type::type type = Type::Next;
  std::string trackingUrls = noUrls;
  OptionalText successUrl;  // where the user is taken when the action has succeeded
  std::string successTrackingUrls = noUrls;
  OptionalText javaScript;
  std::optional<Duration> timeOnScreen;             // Render, View
  std::optional<std::uint64_t> percentageOnScreen;  // Render, View
  OptionalText replacements;                        // JSON
  OptionalText nextPanelName;                       // Next
  std::optional<std::int64_t> nextPanelId;          // Next
  std::string channelId;                            // Subscribe
  OptionalText browseUrl;                           // Browse

 private:
  Action() = default;
  void prv_readSuccessAction(const JsonReader& object);
};

std::ostream& operator<<(std::ostream& out, const Action& action);

}  // namespace kmxads::data
