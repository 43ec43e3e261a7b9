#include "ui_service/ui_messenger/ui_messenger.h"

#include "runtime/unbuilt.h"
#include "ui_service/ui_messenger/app_requests.h"
#include "ui_service/ui_messenger/avatar_requests.h"
#include "ui_service/ui_messenger/blocked_items.h"
#include "ui_service/ui_messenger/contact_requests.h"
#include "ui_service/ui_messenger/exchange_requests.h"
#include "ui_service/ui_messenger/global_values.h"
#include "ui_service/ui_messenger/invitation_requests.h"
#include "ui_service/ui_messenger/list_editing.h"
#include "ui_service/ui_messenger/list_reading.h"
#include "ui_service/ui_messenger/message_requests.h"
#include "ui_service/ui_messenger/profile_requests.h"
#include "ui_service/ui_messenger/recent_updates.h"
#include "ui_service/ui_messenger/service_requests.h"
#include "ui_service/ui_messenger/setup_requests.h"

namespace kmx::core {

UiMessenger::UiMessenger(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      reading(std::make_unique<ListReading>(*this, core_)),
      editing(std::make_unique<ListEditing>(*this, core_)),
      globals(std::make_unique<GlobalValues>(*this, core_)),
      blockedItems(std::make_unique<BlockedItems>(*this, core_)),
      exchanges(std::make_unique<ExchangeRequests>(*this, core_)),
      recentUpdates(std::make_unique<RecentUpdates>(*this, core_)),
      profile(std::make_unique<ProfileRequests>(*this, core_)),
      contacts(std::make_unique<ContactRequests>(*this, core_)),
      avatars(std::make_unique<AvatarRequests>(*this, core_)),
      invitations(std::make_unique<InvitationRequests>(*this, core_)),
      messages(std::make_unique<MessageRequests>(*this, core_)),
      apps(std::make_unique<AppRequests>(*this, core_)),
      setup(std::make_unique<SetupRequests>(*this, core_)),
      services(std::make_unique<ServiceRequests>(*this, core_)) {}

UiMessenger::~UiMessenger() = default;

void UiMessenger::dispatch(const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::UiMessenger::dispatch");
}

bool UiMessenger::prv_handle(const UiRequest&) {
  yul::unbuilt("kmx::core::UiMessenger::prv_handle");
}

}  // namespace kmx::core
