#pragma once

#include "ads/data/action.h"

namespace kmxads::data {

// One face of an ad: the summary in a list, or the full screen behind it.
struct Panel {
  // Stores one of the ad server's with its actions, in the transaction of its ad. Throws
  // yul::json::parser::exception too.
  Panel(AdsDb& db, std::int64_t adId, const JsonReader& object);
  static std::vector<Panel> loadForAd(AdsDb& db, std::int64_t adId);

  void resolveNextPanels(AdsDb& db);  // once all panels of the ad are stored
  void updateHeader(AdsDb& db, const std::string& header);
  void updateImage(AdsDb& db, const OptionalText& image);
  static void checkImage(const OptionalText& image);  // throws db_error for a "file://" URI
  // Early versions stored the whole paths of images: leaves their file names. Logs errors.
  static void migrateImagePaths(AdsDb& db);

  const Action* action(Action::Type::type type) const;        // null without one
  std::string trackingUrls(Action::Type::type action) const;  // noUrls without one

  std::int64_t id = 0;
  std::int64_t adId = 0;
  std::string name;  // unique in its ad
  OptionalText description, header;
  OptionalText image;  // a URL; once it is downloaded, a file in the ad's folder
  OptionalText callToAction;
  // Content that the user interface shows as a web page.
  OptionalText html;
  std::optional<std::uint32_t> nonNativeContentWidth, nonNativeContentHeight;
  OptionalText readyJs, errorJs;
  std::vector<Action> actions;

 private:
  Panel() = default;
};

std::ostream& operator<<(std::ostream& out, const Panel& panel);

}  // namespace kmxads::data
