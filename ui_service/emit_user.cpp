/*
 * Turns changes of a contact or of the own profile into a listChange for the user list, and sends
 * nothing if the element comes out empty.
 */
#include <array>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "store/people/emittable_user.h"

namespace kmx::data {

namespace {
void emit(kmxds::MessageSender& sender, const EmittableUser& user) {
  if (user.empty()) return;
  kmxds::sendList(sender, kmxds::ListMessage::listChange, kmxds::list::user, std::array{user});
}
}  // namespace

void EmittableUser::emitContactChange(kmxds::MessageSender& sender, const UserUri& uri,
                                      const Contact::Changes& changes,
                                      const std::optional<std::string>& vanityPin) {
  EmittableUser user(uri, changes);
  user.vanityPin = vanityPin;
  emit(sender, user);
}

void EmittableUser::emitProfileChange(kmxds::MessageSender& sender, const Profile& profile,
                                      const Profile::Changes& changes) {
  EmittableUser user(changes);
  // The shown status is read from the profile and not from the change, so the change must already
  // be applied to the profile.
  if (changes.statusId) {
    user.currentStatus = profile.currentStatus();
    user.isBusy = profile.isBusy();
  }
  emit(sender, user);
}

}  // namespace kmx::data
