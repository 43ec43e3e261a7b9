#pragma once

#include <filesystem>

#include "ads/data/settings.h"
#include "services/digest/qaid_digest_client.h"

namespace kmxads::ads {

// What "kmxads.cfg" can say.
struct Options {
  using Service = yul::pavane::QaidDigestClient::Options;

  // Without readFile all have their defaults. Throws for what the file may not hold.
  Options(const std::filesystem::path& dataDirectory,
          const std::filesystem::path& resourceDirectory, bool readFile);

  std::filesystem::path databaseFile, imageCachePath;
  Service ads, tag, block;
  Service channels;    // its password is the token's secret
  std::string uidKey;  // keeps advertisers from telling the account by its uid
  std::uint32_t maxImageSize;
  std::filesystem::path imageCertPath;
  std::uint32_t lowPriorityTagThrottleThreshold;
  data::Settings::Fields overrides;
};

// Not where the profile service is the one of production.
bool useConfigurationFile(const std::string& profileServiceUrl, const std::string& productionUrl);

}  // namespace kmxads::ads
