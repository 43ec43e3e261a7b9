#include <array>

#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "ports/device/sdk_receiver.h"
#include "ports/ui/transaction.h"
#include "protocol/packet.h"
#include "store/apps/app.h"
#include "store/apps/app_box.h"
#include "store/people/contact.h"
#include "ui_service/ui_messenger/apps/app_requests.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {
namespace {

constexpr std::uint32_t platformIgnored = 4;  // a state in a PlatformNotification

data::DownloadInvitation invitationOf(db::MasterDb& db, const UiRequest& request) {
  return {data::ListRequest{db}, request.body};
}

}  // namespace

void AppRequests::tpaDownloadAccept(const UiRequest& request) try {
  const auto pcid = invitationOf(core_.db, request).pcid;
  const auto onDownloadLaunchResult = [this, pcid](bool launched) {
    if (launched) {
      prv_removeIncomingDownloadInvitations(pcid);
    } else {
      YUL_LOG(2) << owner_ << ": Unable to launch Vendmere with PCID=" << pcid;
    }
  };
  if (bool installed = false;
      !core_.sdk.launchApplication(pcid, installed, onDownloadLaunchResult)) {
    prv_removeIncomingDownloadInvitations(pcid);
  }
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to accept download invitation: " << error.what();
}

void AppRequests::tpaDownloadDecline(const UiRequest& request) try {
  auto& db = core_.db;
  const auto invitation = invitationOf(db, request);
  const data::User invitor(db, invitation.userId);
  const bool ignoreApp = request.body.getOptionalBool("ignoreApplication").value_or(false);
  const bool ignoreContact = request.body.getOptionalBool("ignoreContact").value_or(false);

  UiTransaction transaction(db, core_.ui);
  if (!prv_removeIncomingDownloadInvitations(invitation.pcid)) {
    YUL_LOG(2) << owner_ << ": Unable to decline " << invitation << "; failed to remove invitation";
    return;
  }
  if (ignoreApp) {
    const data::App::Changes change{.pcid = invitation.pcid, .isDownloadInvitationsIgnored = true};
    if (!data::App::update(db, change)) {
      YUL_LOG(2) << owner_ << ": Unable to decline " << invitation
                 << "; failed to ignore future download invitations";
      return;
    }
    sendList(core_.ui, ListMessage::listChange, list::tpa, std::array{change});
  }
  if (ignoreContact) {
    sendList(core_.ui, ListMessage::listAdd, list::platformIgnoredUsers,
             std::array{data::SdkIgnoredUser(db, invitor.id)});
  }
  transaction.commit();

  if (!ignoreContact || !invitor.pin) return;
  core_.hvxMessenger.profileBroadcast->sendPlatformNotification(
      {}, {invitor.address()}, platformIgnored, std::nullopt, false);
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to decline download invitation: " << error.what();
}

// An answer is one to all who have invited to that application.
bool AppRequests::prv_removeIncomingDownloadInvitations(std::int64_t pcid) {
  std::vector<data::DownloadInvitationUri> removed;
  if (!data::DownloadInvitation::removeIncoming(core_.db, pcid, removed)) return false;
  sendKeys(core_.ui, ListMessage::listRemove, list::tpaDownloadInvitation, "id", removed);
  return true;
}

}  // namespace kmx::core
