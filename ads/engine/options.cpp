/*
 * Declares the keys of the configuration file with their types and defaults, and reads them into
 * Options. The four services share one set of keys, told apart by a prefix. The overrides of
 * settings are listed once, in forEachOverride, which is run first to declare the keys and then to
 * read them, so that both agree on names and types. They have no defaults: a key that isn't given
 * leaves its field empty.
 */
#include "ads/engine/options.h"

#include "ads/fetching/backoff.h"
#include "protocol/name_table.h"
#include "runtime/json/errors.h"
#include "runtime/log/log.h"
#include "runtime/main/config.h"
#include "runtime/main/declaration.h"

namespace kmxads::ads {
namespace {

namespace po = boost::program_options;
using namespace std::chrono_literals;
using data::Setback;
using Fields = data::Settings::Fields;
using Path = std::filesystem::path;
using yul::main::Config;

// Deployment values.
constexpr auto advertisingUrl = "https://ads.invalid";
constexpr auto channelsUrl = "https://channels.invalid/kmxchannels";
constexpr auto servicePassword = "Hn8Ze1Ld8Jj1Yt8Aq3Ay5Rj4Aq2Wb8Yg8Ad5Tn1Lh2M=";
constexpr auto defaultUidKey = "7cQ2xLr9Vb4Tn0Ge8Kd5Wm1Zs6Hy3Pfa";

// The keys that override settings, their fields, and the units of those that are durations.
void forEachOverride(Fields& fields, const auto& visit) {
  visit("settings.configRequestDelay", fields.configRequestDelay, 1min);
  visit("settings.viewThreshold", fields.viewThreshold, 1ms);
  visit("settings.postFrequency", fields.postFrequency);
  visit("settings.enablePostAdPrefetch", fields.enablePostAdPrefetch);
  visit("settings.scrollEnabled", fields.scrollEnabled);
  visit("settings.scrollBatchSize", fields.scrollBatchSize);
  visit("settings.scrollFrequency", fields.scrollFrequency);
  visit("settings.scrollOpenSpaceFetchThreshold", fields.scrollOpenSpaceFetchThreshold);
  visit("settings.scrollUnrenderedFetchThreshold", fields.scrollUnrenderedFetchThreshold);
  visit("settings.featuredChannelsFeedEnabled", fields.featuredChannelsFeedEnabled);
  visit("settings.featuredChannelsFeedIndex", fields.featuredChannelsFeedIndex);
  visit("settings.featuredChannelsFeedHighActivityTimeFreq",
        fields.featuredChannelsFeedHighActivityTimeFreq, 1s);
  visit("settings.featuredChannelsFeedHighActivityFreq",
        fields.featuredChannelsFeedHighActivityFreq);
  visit("settings.featuredChannelsFeedLowActivityTimeFreq",
        fields.featuredChannelsFeedLowActivityTimeFreq, 1s);
  visit("settings.enableChatListAds", fields.enableChatListAds);
  visit("settings.uiSettings", fields.uiSettings);
  // Both tables are taken as plain text at this point. readOverrides checks them afterwards.
  visit("settings.backoffTablePostAdFetchTimeSinceLastFailure",
        fields.postBackoffTables[Setback::LastFailure]);
  visit("settings.backoffTablePostAdFetchTimeSinceNotFoundError",
        fields.postBackoffTables[Setback::NotFound]);
  visit("settings.minPostAdFetchTimeSinceLastRender", fields.minPostAdFetchTimeSinceLastRender, 1s);
  visit("settings.postAdCacheExpiryBuffer", fields.postAdCacheExpiryBuffer, 1s);
  visit("settings.maxPostAdRenderTime", fields.maxPostAdRenderTime, 1s);
  visit("settings.invites.requestSuccessDelay", fields.invitesRequestSuccessDelay, 1min);
  visit("settings.invites.requestFailureDelay", fields.invitesRequestFailureDelay, 1min);
  visit("settings.invites.maxCountPerRetrievalPeriod", fields.invitesMaxCountPerRetrievalPeriod);
  visit("settings.invites.retrievalPeriodDuration", fields.invitesRetrievalPeriodDuration, 1min);
}

// The type in which the file gives a field's value.
template <class T>
using InFile =
    std::conditional_t<std::is_same_v<T, Duration>, std::uint32_t,
                       std::conditional_t<std::is_same_v<T, OptionalText>, std::string, T>>;

void addOptions(po::options_description& options) {
  const yul::main::Declaration option{options};
  option("database.filename", Path("ads.db"));
  // Key and prefix are joined, as in "ads.urlPrefix" or "channels.responseTimeout". readService
  // puts the names together in the same way, so a change to a key has to be made in both.
  for (const std::string service : {"ads", "tag", "block", "channels"}) {
    const auto declare = [&](const char* key, const auto& value) {
      option((service + key).c_str(), value);
    };
    const bool isChannels = service == "channels";
    declare(".urlPrefix", isChannels ? channelsUrl : advertisingUrl);
    declare(".username", std::string(isChannels ? "Device-Marlow" : "kmx:ads"));
    // Without this key for the channels, readService falls back to an empty password.
    if (!isChannels) declare(".password", servicePassword);
    // The u matters: the option's type follows from its default, and readService asks for an
    // unsigned number. The value is in seconds.
    declare(".responseTimeout", 30u);
    declare(".maxResponseSize", 524288u);
    declare(".verifyCertificate", true);
  }
  option("ads.uidKey", defaultUidKey);
  option("ads.maxImageSize", 2097152u);
  option("ads.imageCachePath", Path("adsImages"));
  option("ads.imageCertPath", "certs/adImage.pem");
  option("tag.lowPriorityTagThrottleThreshold", 250u);

  // forEachOverride doesn't list this key, so readOverrides never passes its value on.
  options.add_options()("settings.isEnabled", po::value<bool>());  // only the service decides that
  Fields fields;
  // The empty fields only lend each key its type, and the units aren't needed yet. Since no
  // default is given, readOverrides can tell a key that was set from one that wasn't.
  forEachOverride(fields, [&]<class T>(const std::string& key, std::optional<T>&, auto...) {
    options.add_options()(key.c_str(), po::value<InFile<T>>());
  });
}

// The name is the prefix of the keys: "tag" reads "tag.responseTimeout", and its default of 30
// becomes 30 seconds. Apart from the password, the values are required, which the defaults in
// addOptions take care of.
Options::Service readService(const Config& config, const std::string& name) {
  return {.userName = config.get<std::string>(name + ".username"),
          .password = config.getOptional<std::string>(name + ".password").value_or(""),
          .timeout = std::chrono::seconds(config.get<std::uint32_t>(name + ".responseTimeout")),
          .maxResponseSize = config.get<std::uint32_t>(name + ".maxResponseSize"),
          .baseUrl = config.get<std::string>(name + ".urlPrefix"),
          .verifyCertificate = config.get<bool>(name + ".verifyCertificate")};
}

// One unreadable table costs only that override, not the whole configuration. The handler covers
// the parser's exceptions; others go on to whoever constructs the Options.
void dropIfInvalid(OptionalText& table, const char* name) try {
  if (table) checkBackoffTable(*table);
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(5) << "kmxads::ads::Ads: Failed to parse " << name << ": " << error.what();
  table.reset();
}

Fields readOverrides(const Config& config) {
  Fields fields;
  forEachOverride(fields,
                  [&]<class T>(const std::string& key, std::optional<T>& field, auto... unit) {
                    // The fold multiplies by the unit if there is one and otherwise leaves the
                    // value as it is: 30 with a unit of 1s becomes 30 seconds, while a bool or a
                    // text is just converted to the field's type. A key that isn't there leaves
                    // the field empty, which is not the same as a 0 or false in the file.
                    if (config.has(key)) field = T((config.get<InFile<T>>(key) * ... * unit));
                  });
  // Logged only if the file sets the value, be it true or false.
  if (fields.enablePostAdPrefetch) {
    YUL_LOG(5) << "kmxads::ads::Ads: Prefetching post ad is "
               << (*fields.enablePostAdPrefetch ? "enabled" : "disabled");
  }
  // Has to follow the reading above, which fills the tables. An empty table is skipped.
  dropIfInvalid(fields.postBackoffTables[Setback::LastFailure],
                "backoffTablePostAdFetchTimeSinceLastFailureInSec");
  dropIfInvalid(fields.postBackoffTables[Setback::NotFound],
                "backoffTablePostAdFetchTimeSinceNotFoundError");
  return fields;
}

}  // namespace

// The order is fixed: the keys are declared, then the file is parsed against them, then the values
// are copied out. The 0 and nullptr stand for an empty command line, so values come from the file
// or the defaults.
Options::Options(const Path& dataDirectory, const Path& resourceDirectory, bool readFile) {
  po::options_description declared;
  addOptions(declared);
  const Config config(0, nullptr, {}, declared, {}, dataDirectory / "kmxads.cfg", readFile);
  // A relative path is taken from the data directory. An absolute one in the file replaces that
  // directory altogether, as the path operator does; the same goes for the two other paths below.
  databaseFile = dataDirectory / config.get<Path>("database.filename");
  imageCachePath = dataDirectory / config.get<Path>("ads.imageCachePath");
  ads = readService(config, "ads");
  tag = readService(config, "tag");
  block = readService(config, "block");
  channels = readService(config, "channels");
  uidKey = config.get<std::string>("ads.uidKey");
  maxImageSize = config.get<std::uint32_t>("ads.maxImageSize");
  // Unlike the database and the images, the certificate is looked for among the resources.
  imageCertPath = resourceDirectory / config.get<std::string>("ads.imageCertPath");
  lowPriorityTagThrottleThreshold =
      config.get<std::uint32_t>("tag.lowPriorityTagThrottleThreshold");
  overrides = readOverrides(config);
}

// Upper and lower case don't matter, but other differences do: a slash at the end of just one of
// the URLs makes them unequal, and the file is used.
bool useConfigurationFile(const std::string& profileServiceUrl, const std::string& productionUrl) {
  if (!kmx::core::equalsNoCase(profileServiceUrl, productionUrl)) return true;
  YUL_LOG(5) << "kmxads::ads::Ads: Detected a production configuration";
  return false;
}

}  // namespace kmxads::ads
