#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

class InvitationRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void contactInvitation(const UiRequest& request);
  void contactEmailInvitation(const UiRequest& request);
  void contactInvitationAccept(const UiRequest& request);
  void barcodeScreenState(const UiRequest& request);
  void inviteCreate(const UiRequest& request);
  void inviteSent(const UiRequest& request);
  void inviteCancelled(const UiRequest& request);
  void inviteReceived(const UiRequest& request);

 private:
  std::map<std::string, std::int64_t> nfcInvitations_;  // made and not yet sent, by client
};

}  // namespace kmx::core
