/*
 * Writes the figures of one channel for one time range to the database, reads them back and turns
 * them into JSON. The constructor from Fields stores them if the channel has an id; the one from a
 * URI and a time range loads a row or throws not_found. A single list of join methods and a single
 * walk over the nullable columns serve both the insert and the select, so names, columns and
 * values can't drift apart. Figures that aren't known stay empty optionals, which is not the same
 * as 0.
 */
#include "channels/store/stats.h"

#include <algorithm>

#include "channels/store/channel_data.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;
using db::Sql;
using db::SqlText;

namespace {

// The name is what the setters look up and what toJson prints; the other two are columns of
// ChannelStats.
struct Method {
  std::string_view name;
  Sql percentage, count;
};

// In the order of elements.
constexpr Method methods[] = {
    {"nfc", "JoinMethodNFCPC", "JoinMethodNFCCount"},
    {"barcode", "JoinMethodBarcodePC", "JoinMethodBarcodeCount"},
    {"channelPIN", "JoinMethodChannelPinPC", "JoinMethodChannelPinCount"},
    {"socialInvitation", "JoinMethodSocialInvitationPC", "JoinMethodSocialInvitationCount"},
    {"search", "JoinMethodSearchPC", "JoinMethodSearchCount"},
    {"promotedPost", "JoinMethodPromotedPostPC", "JoinMethodPromotedPostCount"},
    {"promotedInvite", "JoinMethodPromotedInvitePC", "JoinMethodPromotedInviteCount"},
    {"promotedChannel", "JoinMethodPromotedPC", "JoinMethodPromotedCount"},
    {"featuredChannel", "JoinMethodFeaturedChannelPC", "JoinMethodFeaturedChannelCount"},
    {"activeText", "JoinMethodActiveTextPC", "JoinMethodActiveTextCount"},
    {"pushedChannel", "JoinMethodPushedChannelPC", "JoinMethodPushedChannelCount"},
    {"pushedInvitation", "JoinMethodPushedInvitationPC", "JoinMethodPushedInvitationCount"},
};
// An entry's position in methods is its index in joinMethods, so a method added only to the list
// would make the loops below run past the array.
static_assert(std::size(methods) == ChannelStats::joinMethodCount);

// All columns that may be null, with their values.
template <class Fields, class Visit>
void forEachColumn(Fields& fields, Visit visit) {
  // The select list and the reads from its row both follow this order, so a new nullable column
  // needs just one line here, besides its field and the column in the table.
  visit("SubscriberCount", fields.subscriberCount);
  visit("VisitCount", fields.visitCount);
  visit("PostCount", fields.postCount);
  visit("CommentEngagementPC", fields.commentEngagementPC);
  visit("HypeEngagementPC", fields.hypeEngagementPC);
  visit("VisitEngagementPC", fields.visitEngagementPC);
  // Twelve methods give 24 columns after the six above, 30 in all.
  for (std::size_t i = 0; i < std::size(methods); ++i) {
    visit(methods[i].percentage, fields.joinMethods[i].percentage);
    visit(methods[i].count, fields.joinMethods[i].count);
  }
}

// Gives a pointer into the caller's fields, or null for an unknown name. The comparison is exact:
// "channelPin" doesn't find "channelPIN".
ChannelStats::JoinMethod* find(ChannelStats::Fields& fields, std::string_view name) {
  const auto method = std::find_if(std::begin(methods), std::end(methods),
                                   [&](const Method& method) { return method.name == name; });
  // The distance from the start is the index: "search" is the fifth entry and gives
  // joinMethods[4].
  if (method != std::end(methods)) return &fields.joinMethods[method - std::begin(methods)];
  YUL_LOG(3) << "kmx::channels::data::ChannelStats::Fields: Not supported joinMethod=\"" << name
             << "\": ";
  return nullptr;
}

// The comparison has to be signed and come before the conversion, which would make
// 18446744073709551615 of -1.
std::uint64_t notNegative(std::int64_t value) { return std::max<std::int64_t>(value, 0); }

}  // namespace

ChannelStats::Fields& ChannelStats::Fields::setJoinMethodPercentage(std::string_view method,
                                                                    std::int64_t value) {
  // Even a negative value makes the figure known: -5 is kept as 0, not as empty.
  if (auto* found = find(*this, method)) found->percentage = notNegative(value);
  return *this;
}

ChannelStats::Fields& ChannelStats::Fields::setJoinMethodCount(std::string_view method,
                                                               std::int64_t value) {
  if (auto* found = find(*this, method)) found->count = notNegative(value);
  return *this;
}

std::ostream& operator<<(std::ostream& out, const ChannelStats& stats) {
  return out << "kmx::channels::data::ChannelStats [uri=" << stats.fields.uri << " timeRange=\""
             << stats.fields.timeRange << "\"]";
}

ChannelStats::ChannelStats(MasterDb& db, const Fields& given) : fields(given) {
  std::int64_t channelDataId;
  try {
    // Only the lookup is inside the try, so an error from the insert below reaches the caller.
    channelDataId = ChannelData::getId(db, fields.uri.value());
  } catch (const not_found&) {
    YUL_LOG(6) << *this << ": Created a transient ChannelStats";
    // The object is complete all the same and can go to toJson; its timeUpdated stays as given.
    return;
  }
  // Replaces whatever time the caller gave.
  fields.timeUpdated = nowInMilliseconds();
  Insert insert(db, "ChannelStats");
  // Replacing drops the whole former row, so old figures aren't merged with the new ones.
  insert.orReplace()
      .put("ChannelDataId", channelDataId)
      .put("TimeRange", fields.timeRange)
      .put("TimeUpdated", fields.timeUpdated);
  forEachColumn(fields, [&](Sql column, const auto& value) { insert.put(column, value); });
  insert.run();
}

ChannelStats::ChannelStats(MasterDb& db, const ChannelExternalUri& uri, TimeRange::type timeRange)
    : fields{.uri = uri, .timeRange = timeRange} {
  // Built once, at the first call. The empty Fields only lend their shape to the walk, since the
  // lambda ignores the values: "select TimeUpdated, SubscriberCount, VisitCount" and so on.
  static const SqlText sql = [] {
    SqlText text = Sql("select TimeUpdated");
    const Fields none;
    forEachColumn(none, [&](Sql column, const auto&) { text = std::move(text) + ", " + column; });
    return std::move(text) +
           " from ChannelStats where ChannelDataId = @channelDataId and TimeRange = @timeRange";
  }();
  Query row(db, sql);
  // A channel that isn't stored makes getId throw not_found, as a missing row does below.
  row.bind("@channelDataId", ChannelData::getId(db, uri.value())).bind("@timeRange", timeRange);
  if (!row.next()) {
    throw not_found("No ChannelStats with channelUri=" + uri.text() +
                    " and timeRange=" + printed(timeRange));
  }
  // Values come in the order of the select list, so TimeUpdated has to be read before the walk.
  row >> fields.timeUpdated;
  forEachColumn(fields, [&](Sql, auto& value) { row >> value; });
}

void ChannelStats::toJson(JsonWriter& element) const {
  element.addObject("id")
      .add("timeRange", printed(fields.timeRange))
      .add("channelUri", fields.uri.text());
  element.addOptionalQuoted("subscribeCount", fields.subscriberCount)
      .addOptionalQuoted("visitCount", fields.visitCount)
      .addOptionalQuoted("postCount", fields.postCount);

  // Tests whether a figure is there, not its size: a known 0 is listed, and with no figure at all
  // there is no empty array.
  if (fields.commentEngagementPC || fields.hypeEngagementPC || fields.visitEngagementPC) {
    auto engagement = element.addArray("engagement");
    const auto add = [&](const char* type, const std::optional<std::uint64_t>& percentage) {
      if (percentage) engagement.addObject().add("type", type).addQuoted("percentage", *percentage);
    };
    add("comment", fields.commentEngagementPC);
    add("hype", fields.hypeEngagementPC);
    add("visit", fields.visitEngagementPC);
  }

  const auto isKnown = [](const JoinMethod& method) { return method.percentage || method.count; };
  if (std::any_of(fields.joinMethods.begin(), fields.joinMethods.end(), isKnown)) {
    auto list = element.addArray("joinMethod");
    for (std::size_t i = 0; i < std::size(methods); ++i) {
      const auto& method = fields.joinMethods[i];
      // One of the two figures is enough for an entry. Skipped methods don't shift the others, as
      // i still picks the name.
      if (!isKnown(method)) continue;
      list.addObject()
          .add("method", methods[i].name)
          .addOptionalQuoted("percentage", method.percentage)
          .addOptionalQuoted("count", method.count);
    }
  }
}

}  // namespace kmx::channels::data
