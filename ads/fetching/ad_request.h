#pragma once

#include "ads/data/ad.h"

namespace kmxads::ads {

// One request to the ad server, from its start to its answer.
struct AdRequest {
  bool forSharedAd() const { return sharedAdId.has_value(); }

  data::Ad::KmxdsType::type kind;
  bool prefetch = false;     // for later: no place on the screen waits for it
  OptionalText sender = {};  // the client of the user interface that waits for an answer
  OptionalText cookie = {};
  // An opportunity is a place for an ad, for which several providers may be asked in turn.
  OptionalText opportunityId = {};
  std::optional<std::uint32_t> requestOrdinal = {};  // once the server has answered: the next one
  OptionalText orderingIndex = {};
  std::optional<std::uint32_t> batchSize = {};
  std::optional<data::Ad::ConnectionType::type> connectionType = {};
  OptionalText adSp = {};
  std::optional<std::int64_t> sharedAdId = {};
};

}  // namespace kmxads::ads
