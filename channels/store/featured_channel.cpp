#include "channels/store/featured_channel.h"

#include "channels/store/sequence.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;

namespace {
constexpr std::string_view className = "kmx::channels::data::FeaturedChannel";
}

bool FeaturedChannel::exists(MasterDb& db, const std::string& channelExternalId) {
  return Query(db, "select 1 from FeaturedChannels where ChannelExternalId = @externalChannelId")
      .bind("@externalChannelId", channelExternalId)
      .next();
}

bool FeaturedChannel::remove(MasterDb& db, const std::string& channelExternalId,
                             std::optional<ChannelExternalUri>& removed) {
  const auto text = ": Can't remove FeaturedChannel for channelId=" + channelExternalId + ": ";
  return succeeds(
      className, text,
      [&] {
        Query(db, "delete from FeaturedChannels where ChannelExternalId = @externalChannelId")
            .bind("@externalChannelId", channelExternalId)
            .run();
        ChannelData::removeIfUnreferenced(db, channelExternalId, removed);
      },
      6);
}

bool FeaturedChannel::loadAll(MasterDb& db, std::vector<FeaturedChannel>& channels) {
  channels.clear();
  return succeeds(className, ": Error retrieving FeaturedChannels: ", [&] {
    Query rows(db,
               "select F.ChannelExternalId, F.PromotedType from FeaturedChannels F"
               " left join ChannelData D on F.ChannelExternalId = D.ExternalId"
               " left join Channels C on D.ChannelDataId = C.ChannelId"
               " order by coalesce(C.IsSubscriber, 0), F.Rank");
    while (rows.next()) {
      auto& channel = channels.emplace_back();
      std::string externalId;
      rows >> externalId >> channel.promotedType;
      channel.uri = ChannelExternalUri(std::move(externalId));
    }
  });
}

bool FeaturedChannel::replaceAll(MasterDb& db, const List& channels,
                                 std::vector<ChannelExternalUri>& removed) {
  return succeeds(className, ": Error replacing the featured channel list: ", [&] {
    db::Transaction transaction(db);
    Query(db, "delete from FeaturedChannels").run();
    for (const auto& [channel, fields] : channels) {
      if (!fields.externalId) {
        YUL_LOG(4) << className << ": Skipping FeaturedChannel with no ExternalId";
        continue;
      }
      const auto& externalId = *fields.externalId;
      if (externalId != channel.uri.value()) {
        YUL_LOG(4) << className << ": Skipping FeaturedChannel which have externalId different"
                   << " from the associated channel data";
        continue;
      }
      if (ChannelData::exists(db, externalId)) {
        if (!ChannelData::apply(db, fields)) {
          throw yul::db::db_error("Can't update ChannelData record with channelId=" + externalId);
        }
      } else {
        ChannelData(db, fields);
      }
      if (!exists(db, externalId)) {
        db::Insert(db, "FeaturedChannels")
            .put("ChannelExternalId", externalId)
            .put("PromotedType", channel.promotedType)
            .run();
      }
    }
    transaction.commit();
    ChannelData::removeUnreferenced(db, removed);
  });
}

void FeaturedChannel::toJson(JsonWriter& element) const {
  element.add("uri", uri.text());
  if (promotedType) element.add("promotedType", printed(*promotedType));
}

FeaturedPost::FeaturedPost(const std::string& channelExternalId, std::string post,
                           std::uint64_t timePosted)
    : channelUri(channelExternalId),
      postExternalId(std::move(post)),
      timePosted(timePosted),
      id(makeSequence(timePosted, postExternalId)) {}

void FeaturedPost::toJson(JsonWriter& element) const {
  element.add("channelUri", channelUri.text()).add("id", id);
}

bool LocalChannel::loadAll(const ListRequest& request, std::vector<LocalChannel>& channels) {
  channels.clear();
  return succeeds("kmx::channels::data::LocalChannel", ": Error retrieving channel URIs: ", [&] {
    Query rows(request.db,
               "select C.ChannelId, D.ExternalId from Channels C"
               " join ChannelData D on C.ChannelId = D.ChannelDataId");
    while (rows.next()) {
      std::int64_t id;
      std::optional<std::string> externalId;
      rows >> id >> externalId;
      channels.push_back({externalId ? ChannelUri(ChannelExternalUri(*externalId))
                                     : ChannelUri(ChannelInternalUri(id))});
    }
  });
}

void LocalChannel::toJson(JsonWriter& element) const { element.add("uri", uri.text()); }

}  // namespace kmx::channels::data
