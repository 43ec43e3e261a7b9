#include "protocol/contacts/app_box.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

SubMessageEnvelope::SubMessageEnvelope(std::string data) : data(std::move(data)) {}

void SubMessageEnvelope::describe(FieldVisitor& field) { field(1, "data", data, Bytes); }

AppIconRequest::AppIconRequest(std::vector<std::int64_t> pcids) : pcids(std::move(pcids)) {
  checkArguments();
}

void AppIconRequest::describe(FieldVisitor& field) { field(1, "pcids", pcids, Required); }

AppIcon::AppIcon(std::int64_t pcid, std::string imageData)
    : pcid(pcid), imageData(std::move(imageData)) {}

void AppIcon::describe(FieldVisitor& field) {
  field(1, "pcid", pcid);
  field(2, "imageData", imageData, Bytes);
}

AppIconResponse::AppIconResponse(List<AppIcon> icons) : icons(std::move(icons)) {
  checkArguments();
}

void AppIconResponse::describe(FieldVisitor& field) { field(1, "icons", icons); }

AppBoxItemIconRequest::AppBoxItemIconRequest(std::int64_t pcid,
                                             std::vector<std::int32_t> externalIconIds)
    : pcid(pcid), externalIconIds(std::move(externalIconIds)) {
  checkArguments();
}

void AppBoxItemIconRequest::describe(FieldVisitor& field) {
  field(1, "pcid", pcid);
  field(2, "externalIconIds", externalIconIds);
}

AppBoxItemIcon::AppBoxItemIcon(std::int32_t externalId, std::string imageData)
    : externalId(externalId), imageData(std::move(imageData)) {}

void AppBoxItemIcon::describe(FieldVisitor& field) {
  field(1, "externalId", externalId);
  field(2, "imageData", imageData, Bytes);
}

AppBoxItemIconResponse::AppBoxItemIconResponse(std::int64_t pcid, List<AppBoxItemIcon> icons)
    : pcid(pcid), icons(std::move(icons)) {
  checkArguments();
}

void AppBoxItemIconResponse::describe(FieldVisitor& field) {
  field(1, "pcid", pcid);
  field(2, "icons", icons);
}

AppBoxState::AppBoxState(std::int64_t pcid, std::int64_t version) : pcid(pcid), version(version) {}

void AppBoxState::describe(FieldVisitor& field) {
  field(1, "pcid", pcid);
  field(2, "version", version);
}

AppBoxUpdateRequest::AppBoxUpdateRequest(List<AppBoxState> boxes) : boxes(std::move(boxes)) {
  checkArguments();
}

void AppBoxUpdateRequest::describe(FieldVisitor& field) { field(2, "boxes", boxes); }

AppBoxItem::AppBoxItem(std::int64_t timestamp, std::int32_t itemId, std::string text,
                       std::int32_t iconId, std::optional<std::string> cookie)
    : timestamp(timestamp),
      itemId(itemId),
      text(std::move(text)),
      iconId(iconId),
      cookie(std::move(cookie)) {}

void AppBoxItem::describe(FieldVisitor& field) {
  field(1, "timestamp", timestamp);
  field(2, "itemId", itemId);
  field(3, "text", text);
  field(4, "iconId", iconId);
  field(5, "cookie", cookie);
}

AppBox::AppBox(std::int64_t pcid, std::int64_t version, List<AppBoxItem> items)
    : pcid(pcid), version(version), items(std::move(items)) {
  checkArguments();
}

void AppBox::describe(FieldVisitor& field) {
  field(1, "pcid", pcid);
  field(2, "version", version);
  field(3, "items", items);
}

AppBoxUpdateResponse::AppBoxUpdateResponse(List<AppBox> newBoxes, List<AppBox> updatedBoxes,
                                           std::vector<std::int64_t> removedBoxes)
    : newBoxes(std::move(newBoxes)),
      updatedBoxes(std::move(updatedBoxes)),
      removedBoxes(std::move(removedBoxes)) {
  checkArguments();
}

void AppBoxUpdateResponse::describe(FieldVisitor& field) {
  field(1, "newBoxes", newBoxes);
  field(2, "updatedBoxes", updatedBoxes);
  field(3, "removedBoxes", removedBoxes);
}

ServiceRequest::ServiceRequest(RequestCode::type requestCode,
                               std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)), requestCode(requestCode) {}

void ServiceRequest::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "requestCode", requestCode);
}

}  // namespace yul::yul_im
