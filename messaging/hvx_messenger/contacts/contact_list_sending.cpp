/*
 * Works through the stored queue of contact list changes and fetches, one request at a time, and
 * settles the server's answers. A pass turns the next unsent row into a message, sends it and
 * writes the request id into the row, by which the answer finds that row again. An accepted row is
 * removed in the same transaction that stores the new list version. A refused one is sent anew,
 * perhaps after a fetch, put behind others or dropped, depending on the code and on how often the
 * same refusal has come in a row.
 */
#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "protocol/contacts/contact_list.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "store/master_db.h"
#include "store/people/category.h"
#include "store/people/contact.h"
#include "store/people/contact_list_request.h"
#include "store/profile/profile.h"
#include "store/rows.h"

namespace kmx::core {
namespace {

namespace im = yul::yul_im;
using im::ResultCode;
using Queue = data::ContactListRequest;
using Type = Queue::Type;

// A row that can never be sent; the text says why.
struct unusable_row : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// The row may be fine, but the database has failed to give its category.
struct unreadable_category : yul::db::exception {
  // Being a database exception and not an unusable_row, it passes through prv_messageFor and ends
  // the pass in processContactListRequests, so the row is kept for a later try.
  unreadable_category()
      : std::runtime_error("Could not load Categories to lookup category names") {}
};

// A change of a contact and a change of the category itself have the same form: without a contact
// the list in the entry just stays empty.
std::unique_ptr<im::Category> categoryEntry(std::int64_t id, const std::string& name,
                                            bool isDefault, std::unique_ptr<im::Contact> contact) {
  im::List<im::Contact> contacts;
  if (contact) contacts.push_back(std::move(contact));
  return std::make_unique<im::Category>(
      static_cast<std::int32_t>(id), name,
      isDefault ? im::Category::Type::Default : im::Category::Type::Work, std::move(contacts));
}

// Of a move or a removal: one identity of the contact, or none for the category itself.
std::unique_ptr<im::Category> reference(const Queue& row) {
  // A Remove that names no contact means the category itself. A Move or RemoveOnce without one is
  // unusable; if the category is missing too, the text reads "missing fields: categoryId pin
  // registrationId".
  const bool namesContact = row.registrationId || row.serverPin || row.pin;
  const bool lacksContact = !namesContact && row.type != Type::Remove;
  if (!row.categoryId || lacksContact) {
    throw unusable_row(std::string("missing fields:") + (row.categoryId ? "" : " categoryId") +
                       (lacksContact ? " pin registrationId" : ""));
  }
  std::unique_ptr<im::Contact> contact;
  if (namesContact) {
    // One identity is enough, and the registrationId goes first: with it the pins stay blank.
    // Otherwise serverPin is preferred to pin.
    const auto pins = row.registrationId ? "" : row.serverPin.value_or(row.pin.value_or(""));
    contact.reset(new im::Contact(pins, {}, {}, {}, row.registrationId, {}, {}, {}));
  }
  // The id alone makes the reference. The blank name and the default type are the same for
  // whichever category is meant and say nothing about it.
  return categoryEntry(*row.categoryId, "", true, std::move(contact));
}

std::unique_ptr<im::Contact> contactEntry(const data::Contact& contact, const Queue& row) {
  const auto& user = contact.user;
  const auto pin = user.address().pin;
  // The serverPin stands in where the user has no PIN, and also in an Update without a regId,
  // where a PIN has to identify the contact. With a PIN and a regId, the user's own PIN is sent.
  const bool byServerPin =
      contact.serverPin && (!user.pin || (row.type == Type::Update && !user.regId));
  return std::make_unique<im::Contact>(byServerPin ? *contact.serverPin : pin,
                                       user.displayName.empty() ? pin : user.displayName,
                                       user.nickname, contact.registrationPassword, user.regId,
                                       static_cast<im::ClientVersion::type>(user.clientVersion),
                                       row.oldRegistrationId, contact.encryptedEncryptionKey);
}

// Of an addition or an update: the contact or category as it is now.
std::unique_ptr<im::Category> contents(db::MasterDb& db, const Queue& row) {
  auto categoryId = row.categoryId;
  std::unique_ptr<im::Contact> entry;
  if (row.contactId) {
    try {
      // Loaded when the row is sent, not when it was queued, so the message carries the latest
      // state. The contact's present category also replaces the one in the row.
      const auto contact = data::Contact::byId(db, *row.contactId);
      categoryId = contact.user.details.categoryId;
      entry = contactEntry(contact, row);
    } catch (const yul::db::db_error& error) {
      // An error about the record itself makes the row useless and gets it removed. Other database
      // errors go on to processContactListRequests, which keeps the row.
      if (!db::isAboutRecord(error)) throw;
      throw unusable_row(error.what());
    }
  }
  if (!categoryId) throw unusable_row("no contactId or categoryId");
  try {
    const data::Category category(db, *categoryId);
    return categoryEntry(category.id, category.name, category.isDefault, std::move(entry));
  } catch (const data::not_found&) {
    throw unusable_row("unknown categoryId=" + std::to_string(*categoryId));
  } catch (const yul::db::db_error&) {
    throw unreadable_category();
  }
}

// Turns a false result into an exception, so that a caller inside a transaction, such as
// prv_settle, leaves before its commit.
void require(bool isStored) {
  if (!isStored) throw yul::db::db_error("Can't record the state of the contact list");
}

// It may be the row that the server can't digest.
bool isFaultOfServer(ResultCode::type code) {
  return code == ResultCode::InternalServerError ||
         code == ResultCode::PlatformRegistrationTemporaryFailure;
}

// Decides in prv_onRefused whether a refused change is kept. A code that isn't named here costs
// the row its place once the contact list is set up.
bool isTemporary(ResultCode::type code) {
  return code == ResultCode::ServerBusy || code == ResultCode::DatabaseDown ||
         code == ResultCode::TemporaryServerFailure ||
         code == ResultCode::ContactListVersionMismatch || isFaultOfServer(code);
}

}  // namespace

// Queues and publishes under the id of the category as stored. Nothing is sent from here: the
// request waits for the next call of processContactListRequests.
void ContactList::addDefaultCategory() {
  const auto category = data::Category::addOrUpdate(core_.db, 1, "Contacts", true).first;
  Queue::addCategoryRequest(core_.db, category.id, Type::Add);
  publishCategory(core_, category, true);
}

void ContactList::queueRestore() { prv_queueFetch(std::nullopt); }

// It takes the place of an earlier one, whose answer nobody waits for any more.
void ContactList::prv_queueFetch(std::optional<std::uint32_t> upToVersion) {
  // With a version the transaction log is fetched, without one the complete list. The row must be
  // stored before the outstanding request is forgotten; if storing fails, require throws and that
  // request remains awaited.
  require(Queue::addPriority(core_.db, upToVersion ? Type::TransactionLog : Type::Restore,
                             upToVersion));
  owner_.requests->forgetType(im::Message::ContactListUpdateRequest);
}

void ContactList::prv_fetch(std::optional<std::uint32_t> upToVersion) {
  prv_queueFetch(upToVersion);
  processContactListRequests();
}

// The loop goes on only past rows that give no message; the first one sent ends it. True means
// that the queue has nothing unsent, that a request was accepted for sending, or that another is
// still outstanding. The row is then left as it is.
bool ContactList::processContactListRequests() try {
  std::optional<std::int64_t> removed;
  while (const auto row = Queue::loadNextUnsent(core_.db)) {
    // If removeById has failed, loadNextUnsent brings the same row again. Without this check the
    // loop would never end.
    if (row->id == removed) return false;  // it wasn't
    YUL_LOG(6) << owner_ << ": Processing ContactListRequest[id=" << row->id
               << "] of type=" << row->type;
    pieces_ = {};
    if (const auto message = prv_messageFor(*row)) {
      using Result = OutstandingRequests::Result;
      const auto result = owner_.requests->sendYulImServerRequest(*message, false);
      // Relies on the order of the enumerators: those after Queued mean that this message wasn't
      // taken.
      if (result > Result::Queued) return result == Result::MessageOutstanding;
      const auto id = message->requestId();
      // The row still looks unsent although its request is on the way. Remembering the id keeps
      // receiveContactListUpdateResponse from starting a pass on that answer, which would send the
      // same change once more.
      if (!Queue::setRequestId(core_.db, row->id, id)) unrecorded_ = id;
      return true;
    }
    Queue::removeById(core_.db, *(removed = row->id));
  }
  return true;
} catch (const yul::db::exception& error) {
  YUL_LOG(2) << owner_ << ": " << error.what() << "; ContactListRequest will be re-tried later";
  return false;
}

// Null for a row that is of no use.
std::unique_ptr<im::ServerMessageTle> ContactList::prv_messageFor(const Row& row) try {
  using Operation = im::ContactListOperation;
  const auto& profile = core_.profile;
  // A change is sent as the version after ours, and the transaction log is asked for from there:
  // with version 41 stored, both use 42.
  const auto nextVersion = static_cast<std::int32_t>(profile->contactListVersion + 1);
  const auto fetch = [&](Operation::type operation, std::optional<std::int32_t> from = {}) {
    return std::make_unique<im::ContactListUpdateRequest>(operation, owner_.requests->nextId(),
                                                          profile->registrationId,
                                                          profile->encryptedRegistrationKey, from);
  };
  const auto change = [&](im::UpdateAction::type action, std::unique_ptr<im::Category> category) {
    im::List<im::Category> categories;
    categories.push_back(std::move(category));
    std::unique_ptr<Update> update(new Update(owner_.requests->nextId(), profile->registrationId,
                                              profile->encryptedRegistrationKey,
                                              std::move(categories), {}, true, nextVersion, action,
                                              Operation::DeltaUpdate, {}, {}, {}, {}));
    if (row.inviteMethod) update->inviteMethod = im::InviteMethod::type{*row.inviteMethod};
    try {
      std::string bytes;
      // Written as a trial, and the bytes are dropped. A message that can't be written thus
      // becomes an unusable_row, and its row is removed instead of holding up those behind it.
      update->write(bytes);
    } catch (const im::invalid_message& error) {  // as a contact's texts may be too long
      throw unusable_row(error.what());
    }
    return update;
  };

  // Additions and updates carry current data, moves and removals a mere reference. RemoveOnce goes
  // out just like Remove; they part ways when the server refuses. There is no default case, so an
  // unknown stored type falls through to the log and is removed.
  switch (row.type) {
    case Type::Add:
      return change(im::UpdateAction::Add, contents(core_.db, row));
    case Type::Update:
      return change(im::UpdateAction::Update, contents(core_.db, row));
    case Type::Move:
      return change(im::UpdateAction::Move, reference(row));
    case Type::Remove:
    case Type::RemoveOnce:
      return change(im::UpdateAction::Remove, reference(row));
    case Type::Restore:
      return fetch(Operation::GetContactList);
    case Type::Version:
      return fetch(Operation::GetContactListVersion);
    case Type::TransactionLog:
      return fetch(Operation::GetTransactionLog, nextVersion);
  }
  YUL_LOG(2) << owner_ << ": Can't process ContactListRequest of unknown type=" << row.type
             << "; removing";
  return nullptr;
} catch (const unusable_row& reason) {
  YUL_LOG(2) << owner_ << ": Can't process ContactListRequest type=" << row.type << " due to "
             << reason.what() << "; removing";
  return nullptr;
}

void ContactList::receiveContactListUpdateResponse(const EnvelopeIn&,
                                                   const im::ContactListUpdateResponse& message,
                                                   const yul::hvx::Endpoint&) {
  const auto requestId = static_cast<std::uint32_t>(message.requestId);
  std::optional<Row> row;
  try {
    row = Queue::loadNextSent(core_.db);
  } catch (const yul::db::db_error& error) {
    YUL_LOG(4) << owner_
               << ": Failed to lookup request for ContactListUpdateResponse: " << error.what()
               << "; ignoring";
    return;
  }
  if (row && row->requestId == requestId) return prv_settle(*row, message);

  YUL_LOG(4) << owner_
             << ": Received ContactListUpdateResponse with unrecognized requestId=" << requestId
             << "; ignoring";
  // The next change has waited for it. After one that couldn't be recorded it would be the same.
  if (requestId != unrecorded_) processContactListRequests();
}

void ContactList::prv_settle(const Row& row, const im::ContactListUpdateResponse& answer) {
  if (answer.resultCode != ResultCode::Ok) return prv_onRefused(row, answer);
  refusals_ = 0;
  // The row and the version change together or not at all. A removed row with the old version
  // would let the next change go out with a number that the server has already used.
  yul::db::Transaction transaction(core_.db.database());
  require(Queue::removeByRequestId(core_.db, *row.requestId));
  const auto version = static_cast<std::uint32_t>(answer.contactListVersion);
  require(core_.profile.update({{.contactListVersion = version}}));
  transaction.commit();
  owner_.setup->doServerRequests();
}

unsigned ContactList::prv_countRefusals(const Row& row,
                                        const im::ContactListUpdateResponse& answer) {
  const std::tuple refusal(row.id, std::int32_t{answer.resultCode}, answer.contactListVersion);
  // Counts equal refusals in a row, where row, code and version must all match. Three equal ones
  // give 1, 2, 3; a fourth with another version starts again at 1.
  if (std::exchange(refusal_, refusal) != refusal) refusals_ = 0;
  return ++refusals_;
}

// What the server hasn't taken stays queued, and goes again once the changes are here that the
// phone had missed. When that brings the same refusal, it waits for the next pass.
void ContactList::prv_onRefused(const Row& row, const im::ContactListUpdateResponse& answer) {
  const auto code = answer.resultCode;
  const auto version = static_cast<std::uint32_t>(answer.contactListVersion);
  const auto log = [&](const auto&... consequence) {
    YUL_LOG(4) << owner_ << ": Received ContactListUpdateResponse with resultCode=" << code
               << yul::string::printed(consequence...);
  };
  // True for the 2nd, 4th, 6th equal refusal. So a fetch is tried after odd ones, and after even
  // ones the change isn't retried at once, which keeps the two sides from endless rounds.
  const bool isRepeated = prv_countRefusals(row, answer) % 2 == 0;

  if (code == ResultCode::ContactListNotInSync && row.type == Type::RemoveOnce) {
    log("; ignoring since this is due to a RemoveOnce request");
    Queue::removeById(core_.db, row.id);
  } else if (code == ResultCode::ContactListVersionMismatch && !isRepeated) {
    // The missed changes have arrived since the request was made. Clearing the id makes the row
    // unsent, and the pass below builds it anew with the version after the current one.
    if (version == core_.profile->contactListVersion) {
      log("; that version is here by now");
      Queue::clearRequestId(core_.db, *row.requestId);
    } else {
      log("; requesting transaction log");
      prv_queueFetch(version);
    }
    processContactListRequests();
  } else if ((code == ResultCode::ContactListNotInSync ||
              code == ResultCode::TransactionIdExists) &&
             !isRepeated) {
    const bool isAll = code == ResultCode::ContactListNotInSync;
    isAll ? log(" for ", row, "; requesting complete contact list")
          : log("; requesting transaction log");
    prv_queueFetch(isAll ? std::nullopt : std::optional(version));
    processContactListRequests();
  } else {
    log("; ignoring");
    // A set-up doesn't end before the server has taken its first change.
    const bool isLost = !isTemporary(code) && core_.profile.isContactListSetUp();
    if (isLost) {
      Queue::removeById(core_.db, row.id);
    } else if (isFaultOfServer(code) && refusals_ % 3 == 0) {
      // The first and second equal fault leave the row in its place, the third moves it back, so
      // one row that the server fails on can't block the rest for good.
      row.moveBehindOthers(core_.db);
    } else {
      Queue::clearRequestId(core_.db, *row.requestId);
    }
    owner_.setup->fail(SetupError::TemporaryServerError, code);
    // Goes on at once only when the row is gone. Otherwise the same change could be sent again
    // straight away, to the same refusal.
    if (isLost) processContactListRequests();
  }
}

}  // namespace kmx::core
