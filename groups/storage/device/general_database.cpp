#include "groups/storage/device/general_database.h"

#include "groups/common/message_context.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/storage/connection.h"
#include "runtime/db/transaction.h"

namespace kgx::database {

namespace {

using yul::db::Query;
using yul::db::Sql;
using yul::pin::Pin;

constexpr const char* logName = "KGX::database::GeneralDatabase";

constexpr std::uint16_t maxHandouts = 2;  // of a message that wasn't processed

enum Setting {
  RegistrationId = 11,
  UserName,
  PersonalMessage,
  AvatarHash,
  SetupState,
  Blocked,
  AvatarLocation = 18,
  OwnPin,
  ProtectedMessageExpiry,
};

}  // namespace

// Settings

void GeneralDatabase::readSettings() {
  YUL_LOG(5) << logName << ": Reading settings";
  std::optional<std::string> storedPin;
  Query rows(db_, "select Key, Value from Settings");
  while (rows.next()) {
    int key;
    std::string value;
    rows >> key >> value;
    const auto log = [&](const char* name, const auto& before, int level = 5) {
      YUL_LOG(level) << logName << ": " << name << " (key=" << key << "): " << before << " -> "
                     << value;
    };
    switch (key) {
      case RegistrationId:
        log("registration id", profile_.registrationId, 6);
        profile_.registrationId =
            static_cast<std::int64_t>(utils::toNumberOr<std::uint64_t>(value, 0));
        break;
      case UserName:
        profile_.displayName = value;
        break;
      case PersonalMessage:
        profile_.personalMessage = value;
        break;
      case AvatarHash:
        log("avatar hash", profile_.avatarHash);
        profile_.avatarHash = value;
        break;
      case SetupState:
        log("setup state", profile_.setupState);
        profile_.setupState = value;
        break;
      case Blocked:
        log("blocked", profile_.blocked);
        profile_.blocked = value == "true";
        break;
      case AvatarLocation:
        log("avatar location", profile_.avatarLocation.native());
        profile_.avatarLocation = value;
        break;
      case OwnPin:
        storedPin = value;
        break;
      case ProtectedMessageExpiry:
        log("protected message expiry", "empty");
        if (const auto expiry = utils::toNumberOr<std::uint32_t>(value, 0)) {
          profile_.protectedMessageExpiry = expiry;
        } else {
          YUL_LOG(2) << logName << ": Unable to parse expiry from string";
        }
        break;
    }
  }
  if (!storedPin || profile_.pin == *storedPin) return;
  if (profile_.pin != Pin()) {
    YUL_LOG(2) << logName << ": pin " << profile_.pin << " and database " << *storedPin
               << " are not the same - updating database";
    prv_setSetting(OwnPin, profile_.pin.text());
  } else if (yul::pin::isValid(*storedPin)) {
    profile_.pin = Pin(*storedPin);
    YUL_LOG(5) << logName << ": pin (key=" << OwnPin << "):  -> " << profile_.pin;
  } else {
    YUL_LOG(2) << logName << ": ignoring invalid pin value=" << *storedPin;
  }
}

void GeneralDatabase::storeProfileSettings(const core::Profile& profile) {
  succeeds(Failure(2, "::storeProfileSettings: "), [&] {
    yul::db::Transaction transaction(db_.database(), true);
    prv_setSetting(RegistrationId, std::to_string(profile.registrationId));
    prv_setSetting(UserName, profile.displayName);
    prv_setSetting(PersonalMessage, profile.personalMessage);
    prv_setSetting(AvatarHash, profile.avatarHash);
    prv_setSetting(AvatarLocation, profile.avatarLocation);
    prv_setSetting(SetupState, profile.setupState);
    prv_setSetting(Blocked, profile.blocked ? "true" : "false");
    prv_setSetting(OwnPin, profile.pin.text());
    if (profile.protectedMessageExpiry) {
      prv_setSetting(ProtectedMessageExpiry, std::to_string(*profile.protectedMessageExpiry));
    } else {
      succeeds(Failure({3, "KGX::database::GeneralDatabase"}, "::deleteSetting: "), [&] {
        Query(db_, "delete from Settings where Key = @key")
            .bind("@key", ProtectedMessageExpiry)
            .run();
      });
    }
    transaction.commit();
  });
}

void GeneralDatabase::prv_setSetting(int key, const std::string& value) {
  succeeds(Failure(2, "::prv_setSetting: cannot write ", key, ": "), [&] {
    Query(db_, "insert or replace into Settings (Key, Value) values (@key, @value)")
        .bind("@key", key)
        .bind("@value", value)
        .run();
  });
}

// Special records

void GeneralDatabase::setSpecialRecord(const std::string& key, const std::string& value) {
  succeeds(Failure(2, "::setSpecialRecord: Cannot set special record ", key, ": "), [&] {
    Query(db_, "insert or replace into SpecialRecords (Key, Value) values (@key, @value)")
        .bind("@key", key)
        .bind("@value", yul::db::Bytes{value})
        .run();
  });
}

bool GeneralDatabase::getSpecialRecord(const std::string& key, std::string& value) {
  return orElse(false, Failure(7, "::getSpecialRecord: Cannot get special record ", key, ": "),
                [&] {
                  Query row(db_, "select Value from SpecialRecords where Key = @key");
                  if (!row.bind("@key", key).next()) {
                    throw yul::db::db_error("SpecialRecord " + key + " not found");
                  }
                  row >> yul::db::blob(value);
                  return true;
                });
}

bool GeneralDatabase::deleteSpecialRecord(const std::string& key) {
  return succeeds(Failure(6, "::deleteSpecialRecord: Error="), [&] {
    Query(db_, "delete from SpecialRecords where Key = @key").bind("@key", key).run();
  });
}

bool GeneralDatabase::deleteSpecialRecords(const std::string& text) {
  return succeeds(Failure(6, "::deleteSpecialRecords: Error="), [&] {
    Query(db_, "delete from SpecialRecords where Key like @pattern escape '\\'")
        .bind("@pattern", '%' + yul::db::escapeLike(text) + '%')
        .run();
  });
}

// Marks

bool GeneralDatabase::addGlobalSplat(const std::string& key, std::optional<std::uint32_t> count) {
  return succeeds(Failure(6, "::addGlobalSplat: "), [&] {
    Query(db_, "insert or replace into GlobalNotifications (Key, Value) values (@key, @count)")
        .bind("@key", key)
        .bind("@count", count)
        .run();
  });
}

bool GeneralDatabase::hasGlobalSplat(const std::string& key) {
  return orElse(false, Failure(6, "::hasGlobalSplat: "), [&] {
    return Query(db_, "select 1 from GlobalNotifications where Key = @key")
        .bind("@key", key)
        .next();
  });
}

std::int32_t GeneralDatabase::getGlobalSplatCount(const std::string& key) {
  return orElse(0, Failure(6, "::getGlobalSplatCount: "), [&] {
    Query row(db_, "select coalesce(Value, 0) from GlobalNotifications where Key = @key");
    std::int32_t count = 0;
    if (row.bind("@key", key).next()) row >> count;
    return count;
  });
}

bool GeneralDatabase::removeGlobalSplat(const std::string& key) {
  return succeeds(Failure(6, "::removeGlobalSplat: "), [&] {
    Query(db_, "delete from GlobalNotifications where Key = @key").bind("@key", key).run();
  });
}

// Membership requests

bool GeneralDatabase::setMembershipRequest(std::uint32_t groupId, const std::string& serverGroupId,
                                           std::uint64_t time) {
  return succeeds(Failure(6, "::setMembershipRequest: Error="), [&] {
    Query(db_,
          "insert or replace into MembershipRequests (GroupId, ServerGroupId, RequestTime) "
          "values (@groupId, @serverGroupId, @time)")
        .bind("@groupId", groupId)
        .bind("@serverGroupId", serverGroupId)
        .bind("@time", time)
        .run();
  });
}

bool GeneralDatabase::getMembershipRequestTimestamps(const std::string& serverGroupId,
                                                     std::uint64_t& requestTime,
                                                     std::uint64_t& responseTime) {
  requestTime = responseTime = 0;
  return succeeds(Failure(6, "::getMembershipRequestTimestamps: Error="), [&] {
    Query row(db_,
              "select RequestTime, ResponseTime from MembershipRequests where ServerGroupId = @id");
    if (!row.bind("@id", serverGroupId).next()) {
      throw yul::db::db_error("MembershipRequest not found");
    }
    row >> requestTime >> responseTime;
  });
}

bool GeneralDatabase::setMembershipResponseTimestamp(const std::string& serverGroupId,
                                                     std::uint64_t time) {
  return succeeds(Failure(6, "::setMembershipResponseTimestamp: Error="), [&] {
    Query(db_, "update MembershipRequests set ResponseTime = @time where ServerGroupId = @id")
        .bind("@time", time)
        .bind("@id", serverGroupId)
        .run();
  });
}

bool GeneralDatabase::deleteMembershipRequest(std::uint32_t groupId) {
  return succeeds(Failure(6, "::deleteMembershipRequest: Error="), [&] {
    Query(db_, "delete from MembershipRequests where GroupId = @id").bind("@id", groupId).run();
  });
}

// Coverage

void GeneralDatabase::updateContactOutOfCoverage(const Pin& pin, bool outOfCoverage,
                                                 std::uint64_t time) {
  if (!outOfCoverage) return deleteContactOutOfCoverage(pin);
  succeeds(Failure(2, "::updateContactOutOfCoverage: "), [&] {
    Query(db_,
          "insert or replace into OutofCoverage (Pin, OutofCoverage, Timestamp) "
          "values (@pin, 1, @time)")
        .bind("@pin", pin)
        .bind("@time", time)
        .run();
  });
}

void GeneralDatabase::deleteContactOutOfCoverage(const std::optional<Pin>& pin) {
  succeeds(Failure(2, "::deleteContactOutOfCoverage: "), [&] {
    Query(db_, "delete from OutofCoverage where @pin is null or Pin = @pin")
        .bind("@pin", pin)
        .run();
  });
}

void GeneralDatabase::forgiveAbsence(std::uint64_t length) {
  succeeds(Failure(2, "::forgiveAbsence: "), [&] {
    for (const Sql table : {Sql("OutofCoverage"), Sql("QuestionableGroupMembers")}) {
      Query(db_,
            yul::db::SqlText("update ") + table + " set Timestamp = min(Timestamp + @length, @now)")
          .bind("@length", length)
          .bind("@now", utils::certainNowMs())
          .run();
    }
  });
}

std::optional<std::uint64_t> GeneralDatabase::getOutOfCoverageTime(const Pin& pin) {
  return orElse(std::optional<std::uint64_t>(), Failure(2, "::getContactOutOfCoverage: "), [&] {
    Query row(db_, "select Timestamp from OutofCoverage where Pin = @pin and OutofCoverage = 1");
    std::optional<std::uint64_t> time;
    if (row.bind("@pin", pin).next()) {
      row >> time;
    } else {
      YUL_LOG(6) << logName
                 << "::getContactOutOfCoverage Cannot find OutofCoverage for pin=" << pin;
    }
    return time;
  });
}

// Questionable members

bool GeneralDatabase::isGroupMemberQuestionable(std::uint32_t groupId, const Pin& pin) {
  return orElse(false, Failure(2, "::isGroupMemberQuestionable: "), [&] {
    return Query(db_, "select 1 from QuestionableGroupMembers where GroupId = @id and Pin = @pin")
        .bind("@id", groupId)
        .bind("@pin", pin)
        .next();
  });
}

void GeneralDatabase::setGroupMemberQuestionable(std::uint32_t groupId, const Pin& pin,
                                                 bool questionable, std::uint64_t time) {
  if (questionable == isGroupMemberQuestionable(groupId, pin)) return;
  succeeds(Failure(2, "::setGroupMemberQuestionable: "), [&] {
    Query query(db_, questionable
                         ? Sql("insert into QuestionableGroupMembers (GroupId, Pin, Timestamp) "
                               "values (@id, @pin, @time)")
                         : Sql("delete from QuestionableGroupMembers "
                               "where GroupId = @id and Pin = @pin"));
    if (questionable) query.bind("@time", time);
    query.bind("@id", groupId).bind("@pin", pin).run();
  });
}

void GeneralDatabase::prv_deleteQuestionableGroupMembers(std::uint32_t groupId) {
  Query(db_, "delete from QuestionableGroupMembers where GroupId = @id").bind("@id", groupId).run();
}

utils::PinSet GeneralDatabase::getQuestionableGroupMembers(std::uint32_t groupId,
                                                           std::uint64_t age) {
  return orElse(utils::PinSet(), Failure(2, "::getQuestionableGroupMembers: "), [&] {
    utils::PinSet pins;
    Query rows(db_,
               "select Pin from QuestionableGroupMembers where GroupId = @id "
               "and (@before is null or Timestamp > 0 and Timestamp < @before)");
    rows.bind("@id", groupId);
    rows.bind("@before", age ? std::optional(utils::certainNowMs() - age) : std::nullopt);
    for (const auto& pin : rows.column<std::string>()) pins.add(utils::pin::fromString(pin));
    return pins;
  });
}

// Messages

std::optional<std::uint32_t> GeneralDatabase::addIncomingMessage(
    const msg::MessageContext& message) {
  const auto insert = [&](std::uint32_t id) {
    return Query(db_,
                 "insert or ignore into IncomingKGXDMessages (Id, RemotePin, RetryCount, Value) "
                 "values (@id, @pin, @retryCount, @value)")
        .bind("@id", id)
        .bind("@pin", message.sender)
        .bind("@retryCount", message.retryCount)
        .bind("@value", yul::db::Bytes{message.message.bytes()})
        .run();
  };
  // One that is handed over again, since the disk was full in the middle of it, has its place.
  const auto isStored = [&](std::uint32_t id) {
    return Query(db_,
                 "select 1 from IncomingKGXDMessages"
                 " where Id = @id and RemotePin = @pin and Value = @value")
        .bind("@id", id)
        .bind("@pin", message.sender)
        .bind("@value", yul::db::Bytes{message.message.bytes()})
        .next();
  };
  std::uint32_t id = message.messageId;
  if (!succeeds(Failure(2, "::addIncomingMessage: Error adding context in database: "), [&] {
        while (!insert(id) && !isStored(id)) ++id;
      })) {
    return {};
  }
  return id;
}

bool GeneralDatabase::getAllIncomingMessages(std::vector<msg::MessageContext>& messages) {
  return succeeds(Failure(2, "::getAllIncomingMessages: cannot get messages: "), [&] {
    const auto deleted = Query(db_, "delete from IncomingKGXDMessages where RetryCount >= @max")
                             .bind("@max", maxHandouts)
                             .run();
    if (deleted) {
      YUL_LOG(3) << logName << "::getAllIncomingMessages:  Deleting stored KGXD message because it "
                 << "has already been retried " << maxHandouts << " times";
    }
    // Counted before anybody tries them: a message that ends the process is tried again twice.
    Query(db_, "update IncomingKGXDMessages set RetryCount = RetryCount + 1").run();
    Query rows(db_, "select Id, RemotePin, RetryCount - 1, Value from IncomingKGXDMessages");
    forEachRow(rows, Failure(2, "::getAllIncomingMessages: cannot get message: "), [&] {
      std::uint32_t id;
      std::uint16_t retryCount;
      std::string pin, bytes;
      rows >> id >> pin >> retryCount >> yul::db::blob(bytes);
      messages.push_back(
          {utils::pin::fromString(pin), utils::DataBuffer(std::move(bytes)), id, retryCount});
    });
  });
}

bool GeneralDatabase::deleteIncomingMessage(std::uint32_t messageId) {
  return succeeds(Failure(2, "::deleteIncomingMessage: "), [&] {
    Query(db_, "delete from IncomingKGXDMessages where Id = @id").bind("@id", messageId).run();
  });
}

}  // namespace kgx::database
