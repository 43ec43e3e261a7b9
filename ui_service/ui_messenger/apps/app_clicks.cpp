#include <charconv>

#include "ports/analytics/emitter.h"
#include "ports/device/sdk_receiver.h"
#include "store/apps/app.h"
#include "store/apps/app_box.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"
#include "ui_service/ui_messenger/apps/app_requests.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {
namespace {

using Core = UiMessenger::Neighbours;
using IdType = metrics::Emitter::IdType;

// Opens an application, or its page in the store. Answers whether it is installed; nothing when
// neither can be opened.
std::optional<bool> launch(const UiMessenger& self, const Core& core, std::int64_t pcid,
                           const UiRequest& request) {
  const auto onLaunchResult = [&self, pcid, name = std::string(request.name)](bool launched) {
    if (launched) return;
    YUL_LOG(2) << self << ": Vendmere failed to be launched for request " << name
               << ", pcid=" << pcid;
  };
  bool installed = false;
  if (!core.sdk.launchApplication(pcid, installed, onLaunchResult)) return std::nullopt;
  return installed;
}

// Names the owner of a box for statistics.
struct HashedId {
  std::string id;
  IdType::type type;
};

std::optional<HashedId> lookupHashedId(const UiMessenger& self, const Core& core,
                                       std::int64_t userId, std::int64_t pcid) {
  if (userId == 0) {
    const auto ecoId = core.profile->ecoId.value_or("");
    return ecoId.empty() ? HashedId{core.profile.pin().text(), IdType::Pin}
                         : HashedId{ecoId, IdType::EcoId};
  }
  const char* sought = "EcoId";
  try {
    try {
      const auto ppid = data::ContactApp(core.db, userId, pcid).ppid;
      const auto ecoId = ppid ? data::ContactApp::ecoIdOfPpid(core.db, *ppid) : std::nullopt;
      if (ecoId && !ecoId->empty()) return HashedId{*ecoId, IdType::EcoId};
    } catch (const data::not_found&) {
    }
    sought = "PIN";
    data::Contact contact(core.db, data::UserUri(userId));
    return HashedId{data::ContactWithPin(contact.user).user.pin->text(), IdType::Pin};
  } catch (const DbError& error) {
    YUL_LOG(2) << self << ": Failed to lookup " << sought << " for contact userId=" << userId
               << " with pcid=" << pcid << ": " << error.what();
    return std::nullopt;
  }
}

}  // namespace

void AppRequests::tagClicked(const UiRequest& request) {
  constexpr char function[] = "::prv_handleTagClicked(): ";
  const auto uri = request.body.get("tpaUri").as<data::AppUri>();
  try {
    if (const auto installed = launch(owner_, core_, uri.value(), request)) {
      return core_.emitter.clickTpaTag(uri.value(), *installed);
    }
    YUL_LOG(6) << owner_ << function
               << "cannot launch application or the application's page in vendmere. Ignoring.";
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << function << "Unable to process " << request.name
               << " for tpaUri=" << uri << ": " << error.what();
  }
}

void AppRequests::profileBoxClicked(const UiRequest& request) {
  constexpr char function[] = "::prv_handleAppBoxClicked(): ";
  try {
    const data::AppBox box({core_.db}, request.body);
    YUL_LOG(6) << owner_ << function << box;
    if (const auto installed = launch(owner_, core_, box.pcid, request); !installed) {
      YUL_LOG(6) << owner_ << function
                 << "cannot launch application or the application's page in vendmere. Ignoring.";
    } else if (const auto owner = lookupHashedId(owner_, core_, box.userId, box.pcid)) {
      core_.emitter.clickPBox(box.pcid, *installed, owner->id, owner->type);
    } else {
      YUL_LOG(2) << owner_ << function << "Unable to determine PIN or EcoId; not emitting metrics.";
    }
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << function << "Unable to process " << request.name << ": "
               << error.what();
  }
}

void AppRequests::profileBoxItemClicked(const UiRequest& request) try {
  const data::AppBoxItem item({core_.db}, request.body);
  if (const auto installed = launch(owner_, core_, item.pcid, request); !installed) {
    YUL_LOG(4) << owner_ << ": Cannot launch application pcid=" << item.pcid
               << " or the application's page in vendmere; ignoring";
  } else if (const auto owner = lookupHashedId(owner_, core_, item.userId, item.pcid)) {
    const auto iconId = item.externalId.value_or("");
    std::int32_t icon = -1;  // none
    std::from_chars(iconId.data(), iconId.data() + iconId.size(), icon);
    core_.emitter.clickPBoxItem(item.pcid, *installed, owner->id, owner->type, icon);
  } else {
    YUL_LOG(2) << owner_ << ": Unable to determine PIN or EcoId; not emitting metrics";
  }
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to process " << request.name << ": " << error.what();
}

void AppRequests::requestTpaIcon(const UiRequest& request) {
  const auto uri = request.body.get("tpaUri").as<data::AppUri>();
  const auto streamId = request.body.get("streamId").asString();
  try {
    const data::AppIcon icon(core_.db, data::App(core_.db, uri.value()).id);
    core_.ui.sendStream(streamId, request.source, icon.data.value_or(""));
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Unable to handle requestTpaIcon for uri=" << uri << ": "
               << error.what();
    core_.ui.sendStreamError(streamId, request.source);
  }
}

}  // namespace kmx::core
