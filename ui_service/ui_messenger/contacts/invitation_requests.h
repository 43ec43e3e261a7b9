#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Hands invitations to the InvitationManager, and keeps those that the user makes for a tag.
class InvitationRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  // pin or ecoId, greeting, [securityQuestion, securityAnswer], [categoryId], [nickname],
  // [displayName], [vanityPin]
  void contactInvitation(const UiRequest& request);
  // remoteAddress, accountId, localAddress, subject, body, [securityQuestion, securityAnswer],
  // [categoryId], [nickname]
  void contactEmailInvitation(const UiRequest& request);
  void contactInvitationAccept(const UiRequest& request);  // id, [securityAnswer], [categoryId]

  void barcodeScreenState(const UiRequest& request);  // state, hash
  void inviteCreate(const UiRequest& request);        // type, [securityQuestion, securityAnswer]
  void inviteSent(const UiRequest& request);          // id
  void inviteCancelled(const UiRequest& request);     // id
  void inviteReceived(const UiRequest& request);      // invite, type, autoAccept, [cookie]

  // For a host that knows when a client is gone: what it has made for a tag and not sent goes too.
  void onClientDisconnected(const std::string& source);

 private:
  std::int64_t prv_takeCached(const UiRequest& request);  // the id that it names
  void prv_removeCachedInvitation(std::int64_t id);

  std::map<std::string, std::int64_t> nfcInvitations_;  // made and not yet sent, by client
};

}  // namespace kmx::core
