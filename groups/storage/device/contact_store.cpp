#include "groups/storage/device/contact_store.h"

#include <algorithm>

#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/storage/connection.h"
#include "runtime/db/transaction.h"

namespace kgx::database {

namespace {

using data::Contact;
using yul::db::Query;
using yul::db::Sql;
using yul::pin::Pin;

constexpr const char* logName = "KGX::database::GeneralDatabase";

const yul::db::SqlText selectContacts = Sql("select ") + Contact::columns + " from KGXContacts";

Contact readContact(Query& row) { return Contact(row); }

// Who has no PIN has an empty one.
std::string stored(const Pin& pin) { return pin == Pin() ? "" : pin.text(); }

// When a member says that it was told something. Later news must not count as older only because
// its clock was ahead then; a minute is no more than clocks differ.
std::uint64_t believable(std::uint64_t time) {
  return std::min(time, utils::certainNowMs() + 60000);
}

}  // namespace

bool ContactStore::createKGXSelfContact() {
  YUL_LOG(6) << managerName << "::createKGXSelfContact: regId=" << profile_.registrationId
             << ", PIN=" << profile_.pin;
  return succeeds(Failure(2, "::createKGXSelfContact: "), [&] {
    yul::db::Transaction transaction(db_.database(), true);
    Query(db_,
          "delete from KGXContacts where ContactId = 1 or RegistrationId = @registrationId "
          "or Pin = @pin")
        .bind("@registrationId", profile_.registrationId)
        .bind("@pin", profile_.pin)
        .run();
    const std::uint64_t now = utils::nowMs();
    Query(db_,
          "insert into KGXContacts (ContactId, RegistrationId, RegistrationIdTime, Pin, Name, "
          "NameTime, Avatar, AvatarTime) values (1, @registrationId, @now, @pin, @name, @now, "
          "'', 0)")
        .bind("@registrationId", profile_.registrationId)
        .bind("@now", now)
        .bind("@pin", profile_.pin)
        .bind("@name", profile_.displayName)
        .run();
    transaction.commit();
  });
}

void ContactStore::createKGXContact(const NewContact& contact) {
  YUL_LOG(6) << managerName << "::createKGXContact: regId=" << contact.registrationId
             << ",PIN=" << contact.pin;
  if (!contact.registrationId) {
    YUL_LOG(2) << logName
               << "::createKGXContact: error, attempt to create a contact without a regId";
    return;
  }
  if (contact.registrationId == profile_.registrationId ||
      (contact.pin == profile_.pin && contact.pin != Pin())) {
    YUL_LOG(3) << logName
               << "::createKGXContact: error, attempt to create a contact with self info";
    return;
  }
  succeeds(Failure(2, "::createKGXContact: "), [&] {
    yul::db::Transaction transaction(db_.database(), true);
    std::string pin = stored(contact.pin);
    const auto holder = pin.empty() ? std::nullopt : getKGXContact(contact.pin);
    if (holder && contact.registrationIdTime < holder->registrationIdTime) {
      if (holder->registrationId == contact.registrationId) {
        YUL_LOG(5) << logName
                   << "::createKGXContact: Not creating due to older data than existing provided.";
        return;
      }
      YUL_LOG(5) << logName
                 << "::createKGXContact: performing an insert or update using an empty pin";
      pin.clear();
    }
    if (!pin.empty()) prv_clearPin(contact.pin);
    Query(db_, prv_exists(contact.registrationId)
                   ? Sql("update KGXContacts set RegistrationIdTime = @registrationIdTime, "
                         "Pin = @pin, Name = @name, NameTime = @nameTime, Avatar = @avatar, "
                         "AvatarTime = @avatarTime where RegistrationId = @registrationId")
                   : Sql("insert into KGXContacts (RegistrationId, RegistrationIdTime, Pin, Name, "
                         "NameTime, Avatar, AvatarTime) values (@registrationId, "
                         "@registrationIdTime, @pin, @name, @nameTime, @avatar, @avatarTime)"))
        .bind("@registrationId", contact.registrationId)
        .bind("@registrationIdTime", believable(contact.registrationIdTime))
        .bind("@pin", pin)
        .bind("@name", contact.name.value_or(""))
        .bind("@nameTime", believable(contact.nameTime))
        .bind("@avatar", contact.avatar.value_or(""))
        .bind("@avatarTime", believable(contact.avatarTime))
        .run();
    transaction.commit();
  });
}

std::optional<Contact> ContactStore::getKGXContact(std::int64_t registrationId) {
  return orElse(std::optional<Contact>(), Failure(2, "::getKGXContact(regId): "), [&] {
    Query row(db_, selectContacts + " where RegistrationId = @id");
    return firstRow(row.bind("@id", registrationId), readContact);
  });
}

std::optional<Contact> ContactStore::getKGXContact(const Pin& pin) {
  return orElse(std::optional<Contact>(), Failure(2, "::getKGXContact(pin): "), [&] {
    Query row(db_, selectContacts + " where Pin = @pin");
    return firstRow(row.bind("@pin", pin), readContact);
  });
}

std::optional<Contact> ContactStore::getKGXContactById(std::uint32_t contactId) {
  return orElse(std::optional<Contact>(), Failure(2, "::getKGXContact(contactId): "), [&] {
    Query row(db_, selectContacts + " where ContactId = @id");
    auto contact = firstRow(row.bind("@id", contactId), readContact);
    if (!contact) {
      YUL_LOG(4) << logName << "::getKGXContact: no contact located for contactId=" << contactId;
    }
    return contact;
  });
}

std::optional<std::uint32_t> ContactStore::getKGXContactId(std::int64_t registrationId) {
  return orElse(std::optional<std::uint32_t>(), Failure(2, "::getKGXContactId: "), [&] {
    Query row(db_, "select ContactId from KGXContacts where RegistrationId = @id");
    std::optional<std::uint32_t> contactId;
    if (row.bind("@id", registrationId).next()) row >> contactId;
    return contactId;
  });
}

bool ContactStore::getAllContacts(std::vector<Contact>& contacts) {
  return succeeds(Failure(2, "::getAllContacts: "), [&] {
    Query rows(db_, selectContacts);
    forEachRow(rows, Failure(2, "::getAllContacts: "), [&] { contacts.emplace_back(rows); });
  });
}

bool ContactStore::prv_exists(std::int64_t registrationId) {
  return Query(db_, "select 1 from KGXContacts where RegistrationId = @id")
      .bind("@id", registrationId)
      .next();
}

bool ContactStore::GroupsContactExists(std::int64_t registrationId) {
  return orElse(false,
                Failure(3, "::kgxContactExists: failed to get contact count for RegistrationId=",
                        registrationId, ": "),
                [&] { return prv_exists(registrationId); });
}

void ContactStore::prv_clearPin(const Pin& pin) {
  Query(db_, "update KGXContacts set Pin = '' where Pin = @pin").bind("@pin", pin).run();
}

void ContactStore::setKGXContactName(std::int64_t registrationId, const std::string& name,
                                     std::uint64_t time) {
  if (!registrationId) {
    YUL_LOG(2) << managerName << "::setKGXContactName: no registrationId";
    return;
  }
  if (name.empty()) {
    YUL_LOG(3) << logName << "::setKGXContactName: regId=" << registrationId
               << ", setting name empty.";
  }
  succeeds(Failure(2, "::setKGXContactName: "), [&] {
    Query(db_, "update KGXContacts set Name = @name, NameTime = @time where RegistrationId = @id")
        .bind("@name", name)
        .bind("@time", believable(time))
        .bind("@id", registrationId)
        .run();
  });
}

void ContactStore::setKGXContactAvatar(std::int64_t registrationId, const std::string& path,
                                       std::uint64_t time) {
  if (!registrationId) {
    YUL_LOG(2) << managerName << "::setKGXContactAvatar: no registrationId";
    return;
  }
  if (path.empty()) {
    YUL_LOG(5) << logName << "::setKGXContactAvatar: regId=" << registrationId
               << ", setting path empty.";
  }
  succeeds(Failure(2, "::setKGXContactAvatar: "), [&] {
    Query(db_,
          "update KGXContacts set Avatar = @path, AvatarTime = @time where RegistrationId = @id")
        .bind("@path", path)
        .bind("@time", believable(time))
        .bind("@id", registrationId)
        .run();
  });
}

void ContactStore::setKGXContactPin(std::int64_t registrationId, const Pin& pin,
                                    std::uint64_t time) {
  if (!registrationId) {
    YUL_LOG(2) << managerName << "::setKGXContactPin: no registrationId";
    return;
  }
  succeeds(Failure(2, "::setKGXContactPin: "), [&] {
    if (!prv_exists(registrationId)) {
      YUL_LOG(2) << logName << "::setKGXContactPIN: Trying to set pin on non-existent regId: regId="
                 << registrationId;
      return;
    }
    Pin written = pin;
    if (registrationId == profile_.registrationId) {
      if (pin != profile_.pin) {
        YUL_LOG(2) << logName
                   << "::setKGXContactPIN: Attempt to set our own pin to an incorrect PIN=" << pin;
        written = profile_.pin;
      }
    } else if (pin == profile_.pin) {
      YUL_LOG(2) << logName << "::setKGXContactPIN: Trying to set self pin to someone else.";
      return;
    }
    yul::db::Transaction transaction(db_.database(), true);
    prv_clearPin(written);
    Query(db_,
          "update KGXContacts set Pin = @pin, RegistrationIdTime = @time "
          "where RegistrationId = @id")
        .bind("@pin", stored(written))
        .bind("@time", believable(time))
        .bind("@id", registrationId)
        .run();
    transaction.commit();
  });
}

void ContactStore::setKGXContactRegistrationIdTimestamp(std::int64_t registrationId,
                                                        std::uint64_t time) {
  if (!registrationId) {
    YUL_LOG(2) << managerName << "::setKGXContactRegistrationIdTimestamp: no registrationId";
    return;
  }
  succeeds(Failure(2, "::setKGXContactRegistrationIdTimestamp: "), [&] {
    if (!Query(db_, "update KGXContacts set RegistrationIdTime = @time where RegistrationId = @id")
             .bind("@time", believable(time))
             .bind("@id", registrationId)
             .run()) {
      YUL_LOG(2) << logName
                 << "::setKGXContactRegistrationIdTimestamp: Trying to set time on non-existent "
                    "regId: regId="
                 << registrationId;
    }
  });
}

void ContactStore::clearKGXContactsTable() {
  succeeds(Failure(2, "::clearKGXContactsTable: "), [&] {
    yul::db::Transaction transaction(db_.database(), true);
    Query(db_, "delete from KGXContacts").run();
    Query(db_, "delete from sqlite_sequence where name = 'KGXContacts'").run();
    transaction.commit();
  });
}

}  // namespace kgx::database
