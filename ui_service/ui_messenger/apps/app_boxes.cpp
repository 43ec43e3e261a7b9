#include <map>

#include "ports/analytics/emitter.h"
#include "ports/device/sdk_receiver.h"
#include "store/apps/app.h"
#include "store/apps/app_box.h"
#include "store/master_db.h"
#include "store/people/contact.h"
#include "store/query.h"
#include "ui_service/ui_messenger/apps/app_requests.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using data::AppBox;
using data::AppBoxItem;

void AppRequests::profileBoxesRead(const UiRequest& request) {
  std::vector<AppBox::Changes> changes;
  forEachElement(
      request.body.get("ids").asArray(),
      [&](const JsonNode& id) {
        AppBox box(core_.db, id.as<data::AppBoxUri>());
        const AppBox::Changes change{.id = box.id, .read = true};
        if (box.isRead) {
          YUL_LOG(6) << owner_ << ": Already marked " << box
                     << " as read; Skip updating Read flag in database";
        } else if (!box.apply(core_.db, change)) {
          YUL_LOG(3) << owner_ << ": Unable to mark " << box << " as read; continuing";
          return;
        }
        changes.push_back(change);
      },
      [&](const JsonNode& id, const char* error) {
        YUL_LOG(3) << owner_ << ": Unable to mark AppBox as read for id=" << id << ": " << error
                   << "; continuing";
      });
  sendList(core_.ui, ListMessage::listChange, list::profileBox, changes);
}

void AppRequests::profileBoxItemsRead(const UiRequest& request) {
  std::vector<AppBoxItem::Changes> changes;
  for (const auto& id : request.body.get("ids").asArray()) {
    const auto skip = [&](int level, const char* error) {
      YUL_LOG(level) << owner_ << ": Unable to mark AppBoxItem as read for id=" << id << ": "
                     << error << "; continuing";
    };
    try {
      AppBoxItem item(core_.db, id.as<data::AppBoxItemUri>());
      const AppBoxItem::Changes change{.id = item.id, .read = true};
      if (item.setRead(core_.db, change)) {
        changes.push_back(change);
      } else {
        YUL_LOG(2) << owner_ << ": Unable to mark AppBoxItem " << item << " as read; continuing";
      }
    } catch (const JsonError& error) {
      skip(4, error.what());
    } catch (const DbError& error) {
      skip(2, error.what());
    }
  }
  sendList(core_.ui, ListMessage::listChange, list::profileBoxItem, changes);
}

void AppRequests::requestProfileBoxItems(const UiRequest& request) try {
  const auto uri = request.body.get("userUri").as<data::UserUri>();
  if (uri.value() == 0) {
    YUL_LOG(6) << owner_ << ": Ignoring requestProfileBoxItems request for user's URI";
    return;
  }
  data::Contact contact(core_.db, uri);
  core_.sdk.requestContactAppBoxItems(data::ContactWithPin(contact.user));
} catch (const data::not_found& error) {
  YUL_LOG(4) << owner_ << ": Ignoring requestProfileBoxItems for unknown user:" << error.what();
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to handle requestProfileBoxItems: " << error.what();
}

void AppRequests::requestProfileBoxImage(const UiRequest& request) {
  const auto streamId = request.body.get("streamId").asString();
  const auto itemId = request.body.get("itemId").asString();
  try {
    const AppBoxItem item(core_.db, data::AppBoxItemUri::parse(itemId));
    const auto image = item.iconId ? data::AppBoxItemIcon(core_.db, *item.iconId).data : "";
    return core_.ui.sendStream(streamId, request.source, image.value_or(""));
  } catch (const protocol::invalid_uri& error) {
    YUL_LOG(4) << owner_ << ": Error loading AppBoxItem itemId=" << itemId
               << " for streamId=" << streamId << ": " << error.what();
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Error loading either AppBoxItem or AppBoxItemIcon itemId=" << itemId
               << " for streamId=" << streamId << ": " << error.what();
  }
  core_.ui.sendStreamError(streamId, request.source);
}

void AppRequests::removeAppBoxItems(const data::ListRequest& request, const JsonArray& elements) {
  std::vector<JsonNode> removed;
  std::map<std::int64_t, std::uint32_t> counts;  // by pcid
  forEachElement(
      elements,
      [&](const JsonNode& element) {
        YUL_LOG(6) << owner_ << ": Removing AppBoxItem; json=" << element;
        const AppBoxItem item(request, element.asObject());
        if (!prv_removeAppBoxItem(item)) return;
        removed.push_back(element);
        ++counts[item.pcid];
        core_.sdk.appBoxItemRemoved(item);
      },
      [&](const JsonNode& element, const char* error) {
        YUL_LOG(3) << owner_ << ": Ignoring AppBoxItem " << element << ": " << error;
      });
  for (const auto& [pcid, count] : counts) core_.emitter.removePBoxItems(pcid, count, "/kmxui");
  sendList(core_.ui, ListMessage::listRemove, list::profileBoxItem, removed, answerTo(request));
}

// Of the user's own boxes only. The box gets a new version, by which contacts learn of it.
bool AppRequests::prv_removeAppBoxItem(const AppBoxItem& item) {
  if (item.id.second()) {
    YUL_LOG(5) << owner_ << ": Unable to delete " << item << "; continuing";
    return false;
  }
  auto& db = core_.db;
  db::Transaction transaction(db);
  if (!data::ProfileApp::update(db, {.dname = data::ProfileApp(db, item.pcid).dname,
                                     .appBoxVersion = static_cast<std::uint32_t>(data::now())})) {
    YUL_LOG(2) << owner_
               << ": Unable to delete profileAppBoxItems. Failed to update AppBoxVersion in "
                  "ProfileApp";
    return false;
  }
  if (!AppBoxItem::remove(db, item.id)) {
    YUL_LOG(3) << owner_ << ": Failed to remove item:" << item.id;
    return false;
  }
  transaction.commit();
  return true;
}

}  // namespace kmx::core
