/*
 * Turns an action of the ad server's JSON into a row of Actions, and such rows back into records.
 * The constructor reads the common members, then those of the action's type, and inserts the row
 * last. A Next action is linked in a second step, resolveNextPanel, which needs the panel it names
 * to be stored already.
 */
#include "ads/data/action.h"

#include <algorithm>
#include <array>

#include "ads/data/ads_db.h"
#include "runtime/json/reader.h"

namespace kmxads::data {
namespace {

// The position in the list is the value of the type: "subscribe" stands at index 2, and Subscribe
// is 2. The order must therefore follow Action::Type, where "open" gives Next.
Action::Type::type typeOf(const std::string& id) {
  constexpr std::array ids = {"open", "block",  "subscribe", "share", "browse",
                              "hide", "render", "resume",    "pause", "view"};  // by type
  const auto found = std::find(ids.begin(), ids.end(), id);
  if (found == ids.end()) throw yul::json::parser::exception("Unknown action id=\"" + id + '"');
  return static_cast<Action::Type::type>(found - ids.begin());
}

}  // namespace

// All reading comes before the insert, so a malformed action throws without leaving a row. Missing
// tracking URLs become noUrls.
Action::Action(AdsDb& db, std::int64_t panelId, const JsonReader& object)
    : panelId(panelId),
      type(typeOf(object.get("id").asString())),
      trackingUrls(jsonText(object, "trackingUrls").value_or(noUrls)),
      javaScript(object.getOptionalString("js")),
      replacements(jsonText(object, "r")) {
  if (const auto success = object.find("successAction")) prv_readSuccessAction(success->asObject());
  // Members that belong to another type are ignored and keep their defaults. A Next action must
  // name its panel and a Subscribe action its channel, while Browse may lack a URL.
  if (type == Type::Next) nextPanelName = object.get("panel").asString();
  if (type == Type::Subscribe) channelId = object.get("channelId").asString();
  if (type == Type::Browse) browseUrl = object.getOptionalString("url");
  if (type == Type::Render || type == Type::View) {
    timeOnScreen = fromColumn(object.getOptionalInt64("timeInMs"));
    percentageOnScreen = object.getOptionalUint64("percentage");
  }
  // The insert answers the new row's id, which resolveNextPanel needs later. NextPanelId isn't
  // written yet, as the panel may not exist at this point.
  id = Insert(db, "Actions")
           .put("PanelId", panelId)
           .put("Type", type)
           .put("TrackingUrls", trackingUrls)
           .put("SuccessUrl", successUrl)
           .put("SuccessTrackingUrls", successTrackingUrls)
           .put("JavaScript", javaScript)
           .put("TimeOnScreen", toColumn(timeOnScreen))
           .put("PercentageOnScreen", percentageOnScreen)
           .put("Replacements", replacements)
           .put("NextPanelName", nextPanelName)
           .put("ChannelId", channelId)
           .put("BrowseUrl", browseUrl)
           .run();
}

void Action::prv_readSuccessAction(const JsonReader& object) {
  if (const auto action = object.get("id").asString(); action != "browse") {
    throw yul::json::parser::exception("Invalid success action \"" + action +
                                       "\"; only 'browse' is permitted");
  }
  // Required here, unlike the URL of a Browse action itself.
  successUrl = object.get("url").asString();
  successTrackingUrls = jsonText(object, "trackingUrls").value_or(noUrls);
}

std::vector<Action> Action::loadForPanel(AdsDb& db, std::int64_t panelId) {
  // The columns must stand in the same order as the members in the chain of >> below.
  Query rows(db,
             "select ActionId, PanelId, Type, TrackingUrls, SuccessUrl, SuccessTrackingUrls, "
             "JavaScript, TimeOnScreen, PercentageOnScreen, Replacements, NextPanelName, "
             "NextPanelId, ChannelId, BrowseUrl from Actions where PanelId = @panelId "
             "order by ActionId");
  rows.bind("@panelId", panelId);
  std::vector<Action> actions;
  while (rows.next()) {
    // The default constructor is private, so the vector can't call it: the empty action is made
    // here and moved in.
    Action& a = actions.emplace_back(Action());
    std::optional<std::int64_t> timeOnScreen;
    rows >> a.id >> a.panelId >> a.type >> a.trackingUrls >> a.successUrl >>
        a.successTrackingUrls >> a.javaScript >> timeOnScreen >> a.percentageOnScreen >>
        a.replacements >> a.nextPanelName >> a.nextPanelId >> a.channelId >> a.browseUrl;
    a.timeOnScreen = fromColumn(timeOnScreen);
  }
  return actions;
}

void Action::resolveNextPanel(AdsDb& db) {
  if (type != Type::Next) return;
  {
    // Own finds the ad of this action's panel, and Next the panel of that ad with the wanted name.
    // For panel 7 of ad 3 and the name "more", it is the panel "more" with AdId 3. The inner block
    // ends the query before the update below writes.
    Query row(db,
              "select Next.PanelId from Panels Own join Panels Next on Next.AdId = Own.AdId "
              "where Own.PanelId = @panelId and Next.Name = @name");
    if (!row.bind("@panelId", panelId).bind("@name", nextPanelName).next()) {
      throw yul::json::parser::exception("Referenced next panel name not found");
    }
    row >> nextPanelId;
  }
  yul::db::Update(db, "Actions").set("NextPanelId", nextPanelId).where("ActionId", id).run();
}

std::ostream& operator<<(std::ostream& out, const Action& action) {
  return out << "kmxads::data::Action[id=" << action.id << " panelId=" << action.panelId
             << " type=" << action.type << ']';
}

}  // namespace kmxads::data
