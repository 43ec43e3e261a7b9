#include "groups/storage/device/member_repair.h"

#include "groups/storage/database_manager.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"

namespace kgx::data {

namespace {

using database::DatabaseManager;
using yul::db::db_error;
using yul::db::Query;
using yul::pin::Pin;

constexpr const char* logName = "KGX::data::MemberRepair";

}  // namespace

MemberRepair::MemberRepair(DatabaseManager& db, std::uint32_t groupId, std::vector<Member> members)
    : groupId_(groupId), members_(std::move(members)) {
  prv_add(db);
  YUL_LOG(6) << logName << "::MemberRepair: groupId=" << groupId_
             << " numMembers=" << members_.size() << " numPins=" << pins_.pins().size();
}

MemberRepair::MemberRepair(std::uint32_t groupId, const std::string& json) : groupId_(groupId) {
  const yul::json::parser::Object entry(json);
  for (const auto& member : entry.get("members").asArray()) {
    const auto fields = member.asObject();
    members_.push_back(
        {fields.get("rid").asValue().as<std::int64_t>(), fields.get("pin").asString()});
  }
  for (const auto& pin : entry.get("pins").asArray()) pins_.add(pin.asValue().as<Pin>());
}

std::vector<MemberRepair> MemberRepair::loadAll(DatabaseManager& db) {
  std::vector<MemberRepair> entries;
  try {
    Query rows(db, "select GroupId, MemberRepairData from MemberRepair");
    while (rows.next()) {
      std::uint32_t groupId;
      std::string json;
      rows >> groupId >> json;
      try {
        entries.emplace_back(groupId, json);
      } catch (const yul::json::parser::exception& e) {
        YUL_LOG(2) << logName << "::loadAll: " << e.what();
      }
    }
  } catch (const db_error& e) {
    YUL_LOG(2) << logName << "::loadAll: " << e.what();
  }
  return entries;
}

bool MemberRepair::remove(DatabaseManager& db, std::uint32_t groupId) try {
  Query(db, "delete from MemberRepair where GroupId = @id").bind("@id", groupId).run();
  return true;
} catch (const db_error& e) {
  YUL_LOG(2) << logName << "::remove: " << e.what();
  return false;
}

void MemberRepair::prv_add(DatabaseManager& db) const try {
  Query(db, "insert or replace into MemberRepair (GroupId, MemberRepairData) values (@id, @data)")
      .bind("@id", groupId_)
      .bind("@data", prv_emit())
      .run();
} catch (const db_error& e) {
  YUL_LOG(2) << logName << "::prv_add: " << e.what();
}

void MemberRepair::prv_update(DatabaseManager& db) const try {
  yul::db::Update(db, "MemberRepair")
      .put("MemberRepairData", prv_emit())
      .where("GroupId", groupId_)
      .run();
} catch (const db_error& e) {
  YUL_LOG(2) << logName << "::prv_update: " << e.what();
}

std::string MemberRepair::prv_emit() const {
  std::string json;
  {
    yul::json::Object entry(json);
    {
      auto list = entry.addArray("members");
      for (const auto& member : members_) {
        if (!yul::pin::isValid(member.pin)) {
          YUL_LOG(6) << logName << "::prv_emit: skipping rid=" << member.registrationId
                     << " and pin=" << member.pin;
        } else if (Pin(member.pin) != Pin()) {
          list.addObject().addNumber("rid", member.registrationId).add("pin", member.pin);
        }
      }
    }
    auto list = entry.addArray("pins");
    for (const auto& pin : pins_.pins()) list.add(pin.text());
  }
  return json;
}

void MemberRepair::getPins(utils::PinSet& pins) const {
  for (const auto& member : members_) {
    if (yul::pin::isValid(member.pin)) {
      pins.add(Pin(member.pin));
    } else {
      YUL_LOG(2) << logName << "::getPins: pin=" << member.pin;
    }
  }
}

bool MemberRepair::checkMembers(DatabaseManager& db) {
  std::erase_if(members_, [&](const Member& member) {
    if (yul::pin::isValid(member.pin)) return db.isMemberInGroup(groupId_, Pin(member.pin));
    YUL_LOG(2) << logName << "::checkMembers: pin=" << member.pin;
    return true;
  });
  if (members_.empty()) {
    remove(db, groupId_);
  } else {
    prv_update(db);
  }
  YUL_LOG(6) << logName << "::checkMembers: groupId=" << groupId_
             << " numMembers=" << members_.size();
  return members_.empty();
}

void MemberRepair::addDestination(DatabaseManager& db, const Pin& pin) {
  pins_.add(pin);
  prv_update(db);
  YUL_LOG(6) << logName << "::addDestination: groupId=" << groupId_
             << " numDestinations=" << pins_.pins().size();
}

}  // namespace kgx::data
