/*
 * Fetches the statistics of one channel, records them and sends them to the user interface.
 * requestChannelStats() asks for the channel's details with the time range in the query.
 * prv_onChannelStats() makes one record of the total counts and, for a range other than AllTime, a
 * second one that readMetric() fills from the metrics. Both go out in a single list; an answer
 * about another channel is dropped.
 */
#include "channels/client/channels_client.h"
#include "channels/steps.h"

// How a channel does.
namespace kmx::channels {
namespace {

using data::ChannelStats;
using TimeRange = ChannelStats::TimeRange;

// The text begins with "&" because channelDetailsPath() already ends in "?includeStats=true".
// AllTime adds nothing, as the total counts are read from the details themselves.
const char* queryOf(TimeRange::type range) {
  switch (range) {
    case TimeRange::LastDay:
      return "&timeRange=YESTERDAY_A";
    case TimeRange::LastWeek:
      return "&timeRange=LAST_7_DAYS_A";
    case TimeRange::Last4Weeks:
      return "&timeRange=LAST_4_WEEKS_A";
    case TimeRange::LastMonth:
      return "&timeRange=MONTH_A_last";
    case TimeRange::AllTime:
      break;
  }
  return "";
}

// Of several values the last one counts.
void readMetric(const std::string& name, const JsonArray& values, ChannelStats::Fields& stats) {
  using Fields = ChannelStats::Fields;
  // Pairs the name of a metric with the field it fills, so a further plain number needs just one
  // more line here.
  static constexpr std::pair<const char*, std::optional<std::uint64_t> Fields::*> numbers[] = {
      {"SUBSCRIBE_COUNT", &Fields::subscriberCount},
      {"VISIT_COUNT", &Fields::visitCount},
      {"POST_COUNT", &Fields::postCount},
      {"COMMENT_ENGAGEMENT_PC", &Fields::commentEngagementPC},
      {"HYPE_ENGAGEMENT_PC", &Fields::hypeEngagementPC},
      {"VISIT_ENGAGEMENT_PC", &Fields::visitEngagementPC}};
  for (const auto& [known, member] : numbers) {
    if (name != known) continue;
    // Each value overwrites the one before: of 3, 5 and 4 the field keeps 4.
    for (const auto& value : values) stats.*member = atLeastZero(value.asInt64());
  }
  // Names outside the table and these two are ignored, so the service can add metrics without
  // breaking this.
  if (name != "JOIN_METHOD_PC" && name != "JOIN_METHOD_COUNT") return;
  // Both metrics have the same shape, a list of methods with a name and values, and differ in the
  // setter alone.
  const auto set =
      name == "JOIN_METHOD_PC" ? &Fields::setJoinMethodPercentage : &Fields::setJoinMethodCount;
  for (const auto& element : values) {
    const auto method = element.asObject();
    const auto methodName = method.get("name").asString();
    for (const auto& value : method.get("values").asArray()) {
      (stats.*set)(methodName, value.asInt64());
    }
  }
}

}  // namespace

void ChannelsClient::requestChannelStats(std::function<void(const std::string&)> onNotFound,
                                         const ChannelUri& channel, TimeRange::type range) {
  const auto onResponse = [=, this](const Response& response) {
    if (response.status == 200) return prv_onChannelStats(channel, range, response.entity);
    // onNotFound is called without a test, so it must not be empty. Other statuses and a request
    // that can't be sent are logged without calling it.
    if (response.status == 404) onNotFound(response.entity);
    YUL_LOG(2) << className
               << ": Can't get channel statistics of channelId=" << inQuotes(channel.value())
               << ": " << response.status;
  };
  if (!get(channelDetailsPath(channel.value()) + queryOf(range), onResponse)) {
    YUL_LOG(2) << className
               << ": Can't request channel statistics for channelUri=" << inQuotes(channel.value());
  }
}

void ChannelsClient::prv_onChannelStats(const ChannelUri& channel, TimeRange::type range,
                                        const std::string& entity) try {
  const JsonReader answer(entity);
  const auto id = answer.get("id").asString();
  if (!isSameId(id, channel.value())) {
    YUL_LOG(2) << className << ": Returned channel statistics for channelId=" << inQuotes(id)
               << " does not match the requested channelId=" << inQuotes(channel.value());
    return;
  }
  std::vector<ChannelStats> stats;
  YUL_LOG(7) << className
             << ": Respond with updated ChannelStats real time counts from server for channelId="
             << id;
  // The totals are recorded whatever the range; timeRange is left at its default here.
  stats.emplace_back(core_.db,
                     ChannelStats::Fields{.uri = channel,
                                          .subscriberCount = countOf(answer, "subscriberCount"),
                                          .visitCount = countOf(answer, "visitCount"),
                                          .postCount = countOf(answer, "postCount")});
  if (range != TimeRange::AllTime) {
    ChannelStats::Fields fields{.uri = channel, .timeRange = range};
    for (const auto& element : answer.get("metrics").asArray()) {
      const auto metric = element.asObject();
      const auto name = metric.get("name").asString();
      // A metric without values is skipped and leaves its field as it was, instead of failing the
      // whole answer.
      if (const auto values = metric.find("values")) readMetric(name, values->asArray(), fields);
    }
    YUL_LOG(7)
        << className
        << ": Adding updated ChannelStats metrics from server for listElements for channelId="
        << id;
    stats.emplace_back(core_.db, fields);
  }
  sendList(core_.ui, listElements, list::channelStats, stats);
} catch (const json_error& e) {
  YUL_LOG(2) << className
             << ": Can't parse channel statistics of channelId=" << inQuotes(channel.value())
             << ": " << e.what();
}

}  // namespace kmx::channels
