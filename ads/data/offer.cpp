#include "ads/data/offer.h"

#include "ads/data/ads_db.h"
#include "runtime/json/writer.h"

namespace kmxads::data {

namespace {
constexpr std::string_view className = "kmxads::data::Offer";
constexpr Sql baseSelect =
    "select OfferId, PlacementId, OrderId, ImpressionId, ChannelId, Uri, TrackingUrls from Offers";
}  // namespace

Offer::Offer(AdsDb& db, const Ad& ad, const Action& subscribe)
    : placementId(ad.placementId),
      orderId(ad.orderId),
      impressionId(ad.impressionId),
      channelId(ad.channelId),
      uri(subscribe.successUrl.value()),
      trackingUrls(subscribe.successTrackingUrls) {
  id = Insert(db, "Offers")
           .put("PlacementId", placementId)
           .put("OrderId", orderId)
           .put("ImpressionId", impressionId)
           .put("ChannelId", channelId)
           .put("Uri", uri)
           .put("TrackingUrls", trackingUrls)
           .run();
}

void Offer::prv_read(Query& row) {
  row >> id >> placementId >> orderId >> impressionId >> channelId >> uri >> trackingUrls;
}

Offer::Offer(AdsDb& db, std::int64_t wanted) {
  Query row(db, baseSelect + " where OfferId = @id");
  if (!row.bind("@id", wanted).next()) {
    throw not_found("Offer id=" + std::to_string(wanted) + " not found");
  }
  prv_read(row);
}

bool Offer::loadAll(AdsDb& db, std::vector<Offer>& offers) {
  return succeeds(className, ": Error retrieving all Offers: ", [&] {
    Query rows(db, baseSelect);
    while (rows.next()) offers.emplace_back(Offer()).prv_read(rows);
  });
}

bool Offer::remove(AdsDb& db, std::int64_t id) {
  return succeeds(className, ": Failed to remove OfferId=" + std::to_string(id) + ": ", [&] {
    Query(db, "delete from Offers where OfferId = @id").bind("@id", id).run();
  });
}

void Offer::toJson(JsonWriter& element) const { element.addQuoted("id", id).add("offerUri", uri); }

std::ostream& operator<<(std::ostream& out, const Offer& offer) {
  return out << className << "[id=" << offer.id << ", uri=" << offer.uri << ']';
}

}  // namespace kmxads::data
