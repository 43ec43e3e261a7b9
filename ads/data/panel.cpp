#include "ads/data/panel.h"

#include "ads/data/ads_db.h"
#include "ads/data/image_files.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"

namespace kmxads::data {

namespace {
constexpr std::string_view className = "kmxads::data::Panel";
}

Panel::Panel(AdsDb& db, std::int64_t adId, const JsonReader& object)
    : adId(adId),
      name(object.get("id").asString()),
      description(object.getOptionalString("description")),
      header(object.getOptionalString("header")),
      image(object.getOptionalString("imageUrl")),
      callToAction(object.getOptionalString("cta")) {
  YUL_LOG(6) << className << ": Adding new Panel record";
  checkImage(image);
  if (const auto node = object.find("content")) {
    const auto content = node->asObject();
    html = content.getOptionalString("html");
    nonNativeContentWidth = content.getOptionalUint32("w");
    nonNativeContentHeight = content.getOptionalUint32("h");
    readyJs = content.getOptionalString("ready");
    errorJs = content.getOptionalString("error");
  }
  id = Insert(db, "Panels")
           .put("AdId", adId)
           .put("Name", name)
           .put("Description", description)
           .put("Header", header)
           .put("Image", image)
           .put("CallToAction", callToAction)
           .put("Html", html)
           .put("NonNativeContentWidth", nonNativeContentWidth)
           .put("NonNativeContentHeight", nonNativeContentHeight)
           .put("ReadyJs", readyJs)
           .put("ErrorJs", errorJs)
           .run();
  for (const auto& action : object.get("actions").asArray()) {
    actions.emplace_back(db, id, action.asObject());
  }
  YUL_LOG(6) << className << ": Added new Panel record";
}

std::vector<Panel> Panel::loadForAd(AdsDb& db, std::int64_t adId) {
  Query rows(db,
             "select PanelId, AdId, Name, Description, Header, Image, CallToAction, Html, "
             "NonNativeContentWidth, NonNativeContentHeight, ReadyJs, ErrorJs from Panels "
             "where AdId = @adId order by PanelId");
  rows.bind("@adId", adId);
  std::vector<Panel> panels;
  while (rows.next()) {
    Panel& p = panels.emplace_back(Panel());
    rows >> p.id >> p.adId >> p.name >> p.description >> p.header >> p.image >> p.callToAction >>
        p.html >> p.nonNativeContentWidth >> p.nonNativeContentHeight >> p.readyJs >> p.errorJs;
    p.actions = Action::loadForPanel(db, p.id);
  }
  return panels;
}

void Panel::resolveNextPanels(AdsDb& db) {
  for (Action& action : actions) action.resolveNextPanel(db);
}

void Panel::updateHeader(AdsDb& db, const std::string& text) {
  yul::db::Update(db, "Panels").put("Header", text).where("PanelId", id).run();
  header = text;
}

void Panel::updateImage(AdsDb& db, const OptionalText& value) {
  checkImage(value);
  yul::db::Update(db, "Panels").put("Image", value).where("PanelId", id).run();
  image = value;
}

void Panel::checkImage(const OptionalText& image) {
  if (image && image->starts_with("file://")) {
    throw yul::db::db_error("ImageUrl cannot start with file://");
  }
}

void Panel::migrateImagePaths(AdsDb& db) {
  cutToFileNames(db, {className, "image", "Panels", "PanelId", "Image", false});
}

const Action* Panel::action(Action::Type::type type) const {
  for (const Action& action : actions) {
    if (action.type == type) return &action;
  }
  return nullptr;
}

std::string Panel::trackingUrls(Action::Type::type type) const {
  const Action* const found = action(type);
  return found ? found->trackingUrls : noUrls;
}

std::ostream& operator<<(std::ostream& out, const Panel& panel) {
  return out << className << "[id=" << panel.id << " adId=" << panel.adId << ']';
}

}  // namespace kmxads::data
