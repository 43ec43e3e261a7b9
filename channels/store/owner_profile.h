#pragma once

#include "channels/store/record.h"

namespace kmx::channels::data {

// The user as an owner of channels. As a change, it writes the members that are set.
struct ChannelOwnerProfile {
  ChannelOwnerProfile() = default;
  explicit ChannelOwnerProfile(MasterDb& db);

  static bool isCreatedOnServer(MasterDb& db);
  static bool update(MasterDb& db, const ChannelOwnerProfile& changes);
  void toJson(JsonWriter& element) const;  // with the global's name

  std::optional<bool> createdOnServer;
  std::optional<std::string> name;
  std::optional<std::string> businessName;
  std::optional<std::string> emailAddress;
  std::optional<std::string> secondaryEmailAddress;
  std::optional<std::string> phoneNumber;
  std::optional<std::string> street;
  std::optional<std::string> city;
  std::optional<std::string> region;
  std::optional<std::string> postalCode;
  std::optional<std::string> country;
};

}  // namespace kmx::channels::data
