/*
 * Walks the lists of CollateralChanges in one place, eachList, so that the test for emptiness and
 * the printed summary cover the same lists.
 */
#include "store/people/collateral_changes.h"

namespace kmx::data {

namespace {

// Calls with each list's name and content, in the order in which they are told.
template <class Visit>
void eachList(const CollateralChanges& c, Visit visit) {
  // A list added to the struct must be added here as well, or empty and the output pass over it.
  // The visitor is called with lists of different element types, so it has to be generic.
  visit("affectedUsers", c.affectedUsers);
  visit("removedUsers", c.removedUsers);
  visit("addedBlockedItems", c.addedBlockedItems);
  visit("removedBlockedItems", c.removedBlockedItems);
  visit("movedContacts", c.movedContacts);
  visit("removedContacts", c.removedContacts);
  visit("updatedInvitations", c.updatedInvitations);
  visit("removedInvitations", c.removedInvitations);
  visit("removedChats", c.removedChats);
  visit("changedChats", c.changedChats);
  visit("removedUpdates", c.removedUpdates);
  visit("changedUpdates", c.changedUpdates);
  visit("pinsAffected", c.pinsAffected);
  visit("removedAppBoxes", c.removedAppBoxes);
  visit("removedAppBoxItems", c.removedAppBoxItems);
  visit("removedDownloadInvitations", c.removedDownloadInvitations);
  visit("removedSdkIgnoredUsers", c.removedSdkIgnoredUsers);
  visit("removedPinToUsers", c.removedPinToUsers);
  visit("addedPinToUsers", c.addedPinToUsers);
  visit("updatedPinToUsers", c.updatedPinToUsers);
}

}  // namespace

bool CollateralChanges::empty() const {
  // platform isn't among the visited lists and is tested by itself; hasKeysOfDevice and
  // removedKeyExchanges don't count.
  bool result = platform.empty();
  eachList(*this, [&](const char*, const auto& list) { result &= list.empty(); });
  return result;
}

std::ostream& operator<<(std::ostream& out, const CollateralChanges& changes) {
  out << "kmx::data::CollateralChanges {";
  eachList(changes, [&](const char* name, const auto& list) {
    // Sizes alone are printed, not the entries, which hold PINs and keys.
    out << "\n  " << name << ": " << list.size();
  });
  return out << "\n}";
}

}  // namespace kmx::data
