/*
 * Answers who is a member or an admin of a group, and which account and name belong to a PIN. A
 * membership is a record in TableId::GroupMembers with the PIN as its key; facts about the person
 * are in TableId::MemberInfo under the PIN and a suffix, "/R" for the registration id and "/N" or
 * "/T" for the name. Queries get from one table to the other by adding or cutting those two
 * characters. Such facts do not prove a membership, so methods that need one ask GroupMembers as
 * well.
 */
#include <algorithm>

#include "groups/common/errors.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/storage/connection.h"
#include "groups/storage/records/shared_database.h"

namespace kgx::database {

namespace {

using yul::db::Query;
using yul::pin::Pin;

constexpr const char* logName = "KGX::database::SharedDatabase";

// The bytes of a member's "/R" record; false for a text.
bool readRegistrationId(const Record& record, std::int64_t& id) {
  // On false, id is left as it was, so a caller that set it to 0 before can return it either way.
  if (record.type() != Record::Type::ByteArray) return false;
  id = utils::toUint64(record.bytes() ? *record.bytes() : std::string());
  return true;
}

// Of that record, as it is stored.
std::string valueOf(std::int64_t registrationId) {
  // The key plays no part in the encoding. The result is the kind byte 5 and then the bytes of the
  // id, so SQL can compare it with the whole stored value.
  return Record::ofBytes("", utils::fromUint64(registrationId)).encodeValue();
}

// The "/R" records of an account, where their subject is a member.
constexpr yul::db::Sql memberships =
    " from KGXRecords Info join KGXRecords Member on Member.GroupId = Info.GroupId"
    " and Member.TableId = @memberId and Member.Key = substr(Info.Key, 1, length(Info.Key) - 2)"
    " where Info.TableId = @infoId and Info.Value = @value";

// Binds the three parameters that memberships names. Its text ends inside the where clause:
// callers append further conditions with "and" and bind those parameters themselves.
Query& bindMemberships(Query& rows, const std::string& value) {
  return rows.bind("@infoId", TableId::MemberInfo)
      .bind("@memberId", TableId::GroupMembers)
      .bind("@value", yul::db::Bytes{value});
}

}  // namespace

bool SharedDatabase::isMemberInAnyGroup(const Pin& pin) {
  // The default PIN stands for nobody, so the answer is known without a query.
  if (pin == Pin()) {
    YUL_LOG(6) << managerName << "::isMemberInAnyGroup: pin=0!";
    return false;
  }
  return orElse(false, Failure(2, "::isMemberInAnyGroup: "), [&] {
    return Query(db_, "select 1 from KGXRecords where TableId = @tableId and Key = @pin limit 1")
        .bind("@tableId", TableId::GroupMembers)
        .bind("@pin", pin)
        .next();
  });
}

bool SharedDatabase::isMemberInGroup(std::uint32_t groupId, const Pin& pin,
                                     bool withRegistrationId) {
  if (pin == Pin()) {
    YUL_LOG(6) << managerName << "::isMemberInGroup: pin=0!";
    return false;
  }
  // The second lookup is made only for a member. As hasRecord answers false when the database
  // fails, a failure reads as "not a member" here.
  const bool exists =
      hasRecord(groupId, TableId::GroupMembers, pin.text()) &&
      (!withRegistrationId || hasRecord(groupId, TableId::MemberInfo, pin.text() + "/R"));
  YUL_LOG(6) << managerName << "::isMemberInGroup: group=" << groupId << " contact_pin=" << pin
             << " exists=" << (exists ? "true" : "false");
  return exists;
}

bool SharedDatabase::isMemberAdmin(std::uint32_t groupId, const Pin& pin) {
  // Looks at the admin record alone: someone who has left the group but still has the record
  // counts as an admin here, though not in getNumAdmins.
  return pin != Pin() && hasRecord(groupId, TableId::Admin, keys::adminPrefix + pin.text());
}

int SharedDatabase::getNumAdmins(std::uint32_t groupId) {
  // A failure gives -1, so that it can be told from a group without admins.
  return orElse(-1, Failure(2, "::getNumAdmins: "), [&] {
    int count = 0;
    // Selects the key without its prefix. Positions in substr start at 1, so after a prefix of 6
    // characters the PIN begins at the 7th.
    Query rows(db_,
               "select substr(Key, length(@prefix) + 1) from KGXRecords where TableId = @tableId "
               "and GroupId = @groupId and substr(Key, 1, length(@prefix)) = @prefix");
    rows.bind("@tableId", TableId::Admin).bind("@groupId", groupId);
    rows.bind("@prefix", keys::adminPrefix);
    while (rows.next()) {
      std::string pin;
      rows >> pin;
      // The text is checked before a Pin is made of it. An admin record whose subject is no longer
      // a member is not counted, so the result can be lower than the number of records.
      if (!yul::pin::isValid(pin)) {
        YUL_LOG(2) << logName << "::getNumAdmins: invalid pin=" << pin;
      } else if (isMemberInGroup(groupId, Pin(pin))) {
        ++count;
      }
    }
    YUL_LOG(6) << logName << "::getNumAdmins: group=" << groupId << ", count=" << count;
    return count;
  });
}

bool SharedDatabase::listGroupMemberPins(std::uint32_t groupId, utils::PinSet& pins,
                                         bool withUser) {
  return succeeds(Failure(2, "::listGroupMemberPins: "), [&] {
    Query rows(db_, "select Key from KGXRecords where TableId = @tableId and GroupId = @groupId");
    rows.bind("@tableId", TableId::GroupMembers).bind("@groupId", groupId);
    while (rows.next()) {
      // The try is inside the loop, so a key that cannot be read as a PIN costs only its own row.
      // An error from next() is outside it and ends the listing as a failure.
      try {
        Pin pin;
        rows >> pin;
        if (withUser || pin != profile_.pin) pins.add(pin);
      } catch (const yul::db::db_error& e) {
        YUL_LOG(2) << logName << "::listGroupMemberPins: " << e.what();
      }
    }
    // The set is not cleared before, so this number includes pins the caller had put in.
    YUL_LOG(6) << logName << "::listGroupMemberPins: found " << pins.pins().size() << " pins";
  });
}

bool SharedDatabase::listMembers(std::uint32_t groupId, utils::MemberSet& members) {
  return succeeds(Failure(2, "::listMembers: "), [&] {
    // A member without a "/R" record has no partner in this join and is left out without a log
    // line.
    Query rows(db_,
               "select Member.Key, Info.Value from KGXRecords Member join KGXRecords Info "
               "on Info.GroupId = Member.GroupId and Info.TableId = @infoId "
               "and Info.Key = Member.Key || '/R' "
               "where Member.GroupId = @groupId and Member.TableId = @memberId");
    rows.bind("@infoId", TableId::MemberInfo).bind("@memberId", TableId::GroupMembers);
    rows.bind("@groupId", groupId);
    while (rows.next()) {
      try {
        // The query selects the member's key, not that of the "/R" record, so record.key is the
        // bare PIN. The order, key and then value, is the one readKeyAndValue expects.
        const Record record = Record::readKeyAndValue(rows);
        std::int64_t registrationId;
        if (readRegistrationId(record, registrationId)) {
          YUL_LOG(6) << logName << "::listMembers: add Member, regId=" << registrationId
                     << ", and pin=" << record.key;
          members.push_back(registrationId, record.key);
        } else {
          YUL_LOG(2) << logName
                     << "::listMembers: could not get registrationId for PIN=" << record.key;
        }
      } catch (const yul::db::db_error& e) {
        YUL_LOG(6) << logName << "::listMembers: " << e.what();
      }
    }
    YUL_LOG(6) << logName << "::listMembers: found " << members.members().size() << " members";
  });
}

std::string SharedDatabase::getContactNameFromPinOrNothing(std::uint32_t groupId, const Pin& pin) {
  return orElse(std::string(), Failure(2, "::getContactNameFromPinOrNothing: "), [&] {
    auto record = prv_getRecord(groupId, TableId::MemberInfo, pin.text() + "/N");
    // "/T" is tried only when there is no "/N" record at all. An "/N" record without a text gives
    // an empty name, not the one under "/T".
    if (!record) record = prv_getRecord(groupId, TableId::MemberInfo, pin.text() + "/T");
    if (record && record->text()) return *record->text();
    YUL_LOG(6) << logName << "::getContactNameFromPinOrNothing: no name found for PIN=" << pin;
    return std::string();
  });
}

std::int64_t SharedDatabase::getRegistrationIdFromPin(std::uint32_t groupId, const Pin& pin) {
  // The user's own id comes from the profile, whatever the group, and even if the group has no
  // record of it.
  if (pin == profile_.pin) return profile_.registrationId;
  return orElse(std::int64_t{0}, Failure(2, "::getRegistrationIdFromPin: "), [&] {
    // Stays 0 when the record is missing or holds a text, which is also the answer after a
    // database error.
    std::int64_t id = 0;
    const auto record = prv_getRecord(groupId, TableId::MemberInfo, pin.text() + "/R");
    if (!record) {
      YUL_LOG(6) << logName
                 << "::getRegistrationIdFromPin: could not get registrationId for PIN=" << pin;
    } else if (!readRegistrationId(*record, id)) {
      YUL_LOG(2) << logName
                 << "::getRegistrationIdFromPin: could not get registrationId for PIN=" << pin
                 << ":  record has wrong type.";
    } else {
      YUL_LOG(6) << logName << "::getRegistrationIdFromPin: reg: " << id;
    }
    return id;
  });
}

bool SharedDatabase::getRegistrationIdInfo(std::vector<RegistrationIdInfo>& found) {
  // Grouping by the stored value gives one row for each account, however many groups and PINs it
  // occurs under, and max(Time) picks the newest of them.
  return succeeds(Failure(2, "::getRegistrationIdInfo error, migration failed: "), [&] {
    // With max(), the other columns are those of the row that has the maximum.
    Query rows(db_,
               "select GroupId, Key, max(Time), Value from KGXRecords "
               "where TableId = @tableId and Key like '%/R' group by Value");
    rows.bind("@tableId", TableId::MemberInfo);
    while (rows.next()) {
      RegistrationIdInfo info{};
      std::string key, value;
      rows >> info.groupId >> key >> info.time >> yul::db::blob(value);
      Record record(key);
      // A value that cannot be decoded leaves the new record without one, because decodeValue
      // throws before it changes anything. The test below then skips it together with texts and
      // missing values.
      try {
        record.decodeValue(value);
      } catch (const utils::corrupt_record_error&) {
      }
      if (!record.bytes()) {
        YUL_LOG(2) << logName << "::getRegistrationIdInfo: could not get registrationId for record";
        continue;
      }
      info.registrationId = utils::toUint64(*record.bytes());
      // The PIN is the first eight characters of the key: "ABCD1234/R" gives "ABCD1234".
      info.pin = utils::pin::fromString(key.substr(0, 8));
      // The list may hold entries from before the call. For an id that is already there, the old
      // entry stays, even if this one is newer.
      if (std::ranges::find(found, info.registrationId, &RegistrationIdInfo::registrationId) ==
          found.end()) {
        found.push_back(info);
      }
    }
  });
}

std::vector<SharedDatabase::RegistrationIdInfo> SharedDatabase::findMemberships(
    std::int64_t registrationId) {
  std::vector<RegistrationIdInfo> found;
  // The result is not checked: after an error, the answer is what was found until then, which may
  // be nothing.
  succeeds(Failure(2, "::findMemberships: "), [&] {
    const std::string value = valueOf(registrationId);
    // The value alone could also occur under another suffix, hence the condition on the key. The
    // join cuts two characters, so "ABCD1234/R" leads to the member "ABCD1234".
    Query rows(db_, yul::db::Sql("select Info.GroupId, Member.Key, Info.Time") + memberships +
                        " and Info.Key like '%/R' order by Info.Time desc");
    bindMemberships(rows, value);
    while (rows.next()) {
      RegistrationIdInfo info{.registrationId = registrationId};
      rows >> info.groupId >> info.pin >> info.time;
      found.push_back(info);
    }
  });
  return found;
}

bool SharedDatabase::isMemberElsewhere(std::int64_t registrationId, const Pin& pin,
                                       std::uint32_t groupId) {
  return orElse(false, Failure(2, "::isMemberElsewhere: "), [&] {
    const std::string value = valueOf(registrationId);
    // The key fixes the PIN and the value fixes the account. The join adds that this PIN must be a
    // member of the other group, so a leftover "/R" record there is not enough.
    Query row(db_, yul::db::Sql("select 1") + memberships +
                       " and Info.Key = @key and Info.GroupId != @groupId limit 1");
    return bindMemberships(row, value)
        .bind("@key", pin.text() + "/R")
        .bind("@groupId", groupId)
        .next();
  });
}

// The other records about members are large: only these are read.
std::vector<SharedDatabase::RegistrationIdInfo> SharedDatabase::findHolders(
    std::uint32_t groupId, std::int64_t registrationId) {
  std::vector<RegistrationIdInfo> found;
  succeeds(Failure(2, "::findHolders: "), [&] {
    // Unlike findMemberships, this does not join the members. The account is not part of the
    // condition either: each "/R" record of the group is decoded and compared below.
    Query rows(db_,
               "select Key, Time, Value from KGXRecords "
               "where GroupId = @groupId and TableId = @id and Key like '%/R'");
    rows.bind("@groupId", groupId).bind("@id", TableId::MemberInfo);
    while (rows.next()) {
      RegistrationIdInfo info{.groupId = groupId};
      std::string key, value;
      rows >> key >> info.time >> yul::db::blob(value);
      Record record(key);
      // A damaged record is passed over, so that it does not hide the other holders.
      try {
        record.decodeValue(value);
      } catch (const utils::corrupt_record_error&) {
        continue;
      }
      // The ids are compared as numbers. A record that holds a text is skipped like one of another
      // account.
      if (!readRegistrationId(record, info.registrationId) || info.registrationId != registrationId)
        continue;
      info.pin = utils::pin::fromString(key.substr(0, 8));
      found.push_back(info);
    }
  });
  return found;
}

bool SharedDatabase::getMemberKeyRecords(std::uint32_t groupId, Records& records) {
  // These are the membership records themselves, from the table that isMemberInGroup asks.
  return check(getRecords(groupId, TableId::GroupMembers, records), 2,
               "::getMemberKeyRecords: could not load member key records for group ", groupId);
}

bool SharedDatabase::prv_readKey(std::uint32_t groupId, const char* record, const char* name,
                                 std::string& key) {
  // Cleared first, so that after a failure the caller does not go on with a key from before.
  key.clear();
  const auto found = getRecord(groupId, tables::settings, record);
  // Only bytes are taken as a key; a text under this name counts as missing.
  if (found && found->bytes()) key = *found->bytes();
  // An empty key is treated like one that is not there. The log gets the length, not the key.
  key.empty()
      ? YUL_LOG(2) << logName << "::readMemberPrivate" << name << "Key: " << name
                   << "PrivateKey could not be read from record"
      : YUL_LOG(7) << logName << "::readMemberPrivate" << name << "Key: read length=" << key.size();
  return !key.empty();
}

bool SharedDatabase::readMemberPrivateSigningKey(std::uint32_t groupId, std::string& key) {
  return prv_readKey(groupId, keys::signingKey, "Signing", key);
}

bool SharedDatabase::readMemberPrivateEncryptingKey(std::uint32_t groupId, std::string& key) {
  return prv_readKey(groupId, keys::encryptingKey, "Encrypting", key);
}

bool SharedDatabase::deleteFormerGroupMember(std::uint32_t groupId, const Pin& pin) {
  // Removes only the entry among the inactive contacts; the membership and the facts in MemberInfo
  // are not touched.
  return deleteRecord(groupId, tables::inactiveContacts, pin.text());
}

std::uint64_t SharedDatabase::getSelfJoinTimeForGroup(std::uint32_t groupId) {
  auto record = getRecord(groupId, tables::joinTime, profile_.pin.text());
  if (!record) {
    YUL_LOG(2) << logName << "::getSelfJoinTimeForGroup: Unable to find our own group join time";
    return 0;
  }
  // The clock was ahead then, and nothing that happens would count as news until that time.
  if (const std::uint64_t now = utils::nowMs(); record->time > now) {
    // The corrected time is stored, so that later calls answer the same and not a time that moves
    // along with the clock. If the record says 5000 and it is 1000 now, this call and one at 2000
    // both answer 1000. Should the write fail, this call still answers 1000, and the next one
    // corrects the record anew.
    record->time = now;
    updateRecord(groupId, tables::joinTime, *record);
  }
  return record->time;
}

}  // namespace kgx::database
