/*
 * Takes the server's contact list updates and brings the stored list up to their version. A change
 * that the server tells of by itself is applied if it is the next one, and otherwise leads to a
 * fetch. Answers must match the request that was sent last; their pieces gather in pieces_ until
 * the set is complete, and then go through prv_apply as one list. prv_finish closes a request both
 * among the outstanding ones and in the database.
 */
#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "protocol/contacts/contact_list.h"
#include "runtime/log/log.h"
#include "store/master_db.h"
#include "store/people/contact_list_request.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;
using Operation = ContactListOperation;

constexpr auto missing = ": ContactListUpdate missing required fields:";

// Needs a message whose version is set; receiveContactListUpdate turns away those without one
// before anything here is called.
std::uint32_t versionOf(const ContactListUpdate& message) {
  return static_cast<std::uint32_t>(*message.lastModifiedVersion);
}

}  // namespace

void ContactList::receiveContactListUpdate(const EnvelopeIn&, const Update& message,
                                           const yul::hvx::Endpoint&) {
  const auto& type = message.requestType;
  if (!type || !message.lastModifiedVersion) {
    YUL_LOG(4) << owner_ << missing << (type ? "" : " requestType")
               << (message.lastModifiedVersion ? "" : " lastModifiedVersion");
    return owner_.setup->fail(SetupError::TemporaryServerError);
  }
  // A delta answers no request of ours, so it has to branch off before the request id is checked.
  if (type == Operation::DeltaUpdate) return prv_receiveContactListDelta(message);

  const auto requestId = static_cast<std::uint32_t>(message.requestId);
  std::optional<Row> request;
  try {
    if (owner_.requests->typeOf(requestId) == Message::ContactListUpdateRequest) {
      request = Row::loadNextSent(core_.db);
    }
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << owner_ << ": Unable to handle ContactListUpdate could not verify requestId: "
               << error.what();
    return;
  }
  // The id must be known as a contact list request and also be that of the row sent last; a late
  // answer to an earlier one is dropped.
  if (!request || request->requestId != requestId) {
    YUL_LOG(4) << owner_ << ": Received ContactListUpdate with unrecognized requestId=" << requestId
               << "; ignoring";
  } else if (type == Operation::GetContactListVersion) {
    prv_receiveVersion(message);
  } else if (type == Operation::GetContactList || type == Operation::GetTransactionLog) {
    prv_receivePiece(message, *request);
  }
}

// A change that the server tells of by itself.
void ContactList::prv_receiveContactListDelta(const Update& message) {
  const auto& code = message.resultCode;
  if (code == ResultCode::TransactionIdTooLarge || code == ResultCode::TransactionIdExpired) {
    YUL_LOG(5) << owner_ << ": Received ContactListUpdate resultCode=" << *code
               << " restoring from the KMX Server";
    return prv_fetch(std::nullopt);
  }
  if (!code || !message.action) {
    YUL_LOG(4) << owner_ << missing << (code ? "" : " resultCode")
               << (message.action ? "" : " action");
    return;
  }

  // With version 7 stored, 8 is applied, 10 means that something was missed and fetches the log up
  // to 10, and 7 or less fetches the whole list.
  const auto version = versionOf(message), expected = core_.profile->contactListVersion + 1;
  if (version > expected) {
    YUL_LOG(5) << owner_
               << ": Detected a missed ContactListUpdate requesting contact list transaction log";
    prv_fetch(version);
  } else if (version < expected) {
    YUL_LOG(5)
        << owner_
        << ": Received ContactListUpdate with lastModifiedVersion that indicates the contact "
           "list is out of sync restoring from the KMX Server";
    prv_fetch(std::nullopt);
  } else if (prv_canApply(message)) {
    ServerList list;
    list.append(message);
    // One change is no full list, so it says nothing about contacts that it doesn't name.
    prv_apply(message, list, false);
  }
}

void ContactList::prv_receiveVersion(const Update& message) {
  // The version request is closed first, so that the fetch queued below can be the next to go out.
  prv_finish(message.requestId);
  if (versionOf(message) != core_.profile->contactListVersion) {
    YUL_LOG(5) << owner_
               << ": KMX Server's contact list version is different from the device, requesting "
                  "contact list transaction log from KMX Server";
    prv_queueFetch(versionOf(message));
  }
  processContactListRequests();
}

// Pieces come in any order.
void ContactList::prv_receivePiece(const Update& message, const Row& request) {
  if (!message.serialId || !message.serialTotal) {
    YUL_LOG(4) << owner_ << missing << (message.serialId ? "" : " serialId")
               << (message.serialTotal ? "" : " serialTotal");
    return owner_.setup->fail(SetupError::TemporaryServerError);
  }
  // Checked before anything is counted or appended, so a piece that comes twice changes neither
  // the contacts nor the number of pieces.
  if (!pieces_.serialIds.insert(*message.serialId).second) {
    YUL_LOG(5) << owner_
               << ": Received ContactListUpdate with duplicate serialId=" << *message.serialId
               << "; ignoring";
    return;
  }
  owner_.requests->startWaiting(Message::ContactListUpdateRequest);

  std::size_t count = 0;
  for (const auto& category : message.categories) count += category->contacts.size();
  const auto limit = core_.db.config().maxContacts;
  // Dropped contacts count too, so once the limit is passed it stays passed. With a limit of 1000,
  // pieces of 600 and 500 make 1100 and the second is dropped; one of 10 after it is dropped as
  // well, and the last piece still sees that the list was cut.
  const bool isCut = (pieces_.contacts += count) > limit;
  if (isCut) {
    YUL_LOG(4) << owner_
               << ": Received ContactListUpdate that exceeds the maximum contact limit=" << limit
               << "; " << count << " contacts will be ignored";
  } else {
    pieces_.list.append(message);
  }
  // A total of zero doesn't wait for others; otherwise as many different serial ids must have come
  // as the total says.
  if (*message.serialTotal && std::ssize(pieces_.serialIds) != *message.serialTotal) return;
  if (!prv_canApply(message)) return;

  // Who isn't in a list that was cut may still be a contact.
  const bool isFull = message.requestType == Operation::GetContactList && !isCut;
  // The exchange empties pieces_ before the list is applied, so the next answer starts from
  // nothing whether this one succeeds or not.
  if (!prv_apply(message, std::exchange(pieces_, {}).list, isFull)) {
    return owner_.requests->forget(message.requestId);  // the next pass asks again
  }
  // A transaction log is a series of answers.
  if (!request.version || versionOf(message) >= *request.version) prv_finish(message.requestId);
  owner_.setup->doServerRequests();
}

bool ContactList::prv_canApply(const Update& message) const {
  // A message without an action is taken as an update.
  const auto action = message.action.value_or(UpdateAction::Update);
  if (action == UpdateAction::Add || action == UpdateAction::Update ||
      action == UpdateAction::Remove) {
    return true;
  }
  YUL_LOG(4) << owner_ << ": Received ContactListUpdate " << *message.requestType
             << " with unsupported action=" << action << "; ignoring";
  return false;
}

bool ContactList::prv_apply(const Update& message, const ServerList& list, bool isFull) {
  if (message.action == UpdateAction::Remove) {
    return applyContactListRemove(owner_, core_, list, versionOf(message));
  }
  const bool isApplied =
      applyContactListAddOrUpdate(owner_, core_, list, versionOf(message), isFull);
  // The list may have settled whose device a PIN is, so packets that waited for that can go on
  // now. A removal brings no such news and has returned above.
  owner_.accountPins->handleKnown();
  return isApplied;
}

void ContactList::prv_finish(std::uint32_t requestId) {
  owner_.requests->take(requestId, Message::ContactListUpdateRequest);
  Row::removeByRequestId(core_.db, requestId);
}

}  // namespace kmx::core
