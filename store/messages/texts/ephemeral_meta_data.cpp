/*
 * Keeps the view time, a token and three flags for a message that is shown for a limited time. A
 * row starts with its flags off, is found again by id or by token, and is changed through update,
 * which writes the row first and the object afterwards. The loading functions throw when there is
 * no such row.
 */
#include "store/messages/texts/ephemeral_meta_data.h"

#include "runtime/json/writer.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

// The column order has to match prv_read, which reads by position.
constexpr Sql ephemeralSelect =
    "select EphemeralMetaDataId, TextMessageId, Token, ViewTime, Viewed, Screenshot, Hidden"
    " from EphemeralMetaData";

}  // namespace

EphemeralMetaData::EphemeralMetaData(MasterDb& db, std::int64_t messageId, const std::string& token,
                                     std::int32_t viewTime)
    : messageId(messageId), token(token), viewTime(viewTime) {
  // The three zeros match the defaults of the flags in the object, so both agree without reading
  // the row back.
  Query(db,
        "insert into EphemeralMetaData (TextMessageId, Token, ViewTime, Viewed, Screenshot, Hidden)"
        " values (@messageId, @token, @viewTime, 0, 0, 0)")
      .bind("@messageId", messageId)
      .bind("@token", token)
      .bind("@viewTime", viewTime)
      .run();
  id = db.database().lastInsertRowid();
}

void EphemeralMetaData::prv_read(Query& row) {
  row >> id >> messageId >> token >> viewTime >> isViewed >> hasScreenshot >> isHidden;
}

EphemeralMetaData::EphemeralMetaData(const ListRequest& request, const JsonReader& element)
    : EphemeralMetaData(loadById(request.db, idMember(element))) {}

EphemeralMetaData EphemeralMetaData::loadById(MasterDb& db, std::int64_t id) {
  Query row(db, ephemeralSelect + " where EphemeralMetaDataId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("EphemeralMetaData id=" + std::to_string(id) + " does not exist");
  }
  EphemeralMetaData data;
  data.prv_read(row);
  return data;
}

EphemeralMetaData EphemeralMetaData::loadByToken(MasterDb& db, const std::string& token) {
  Query row(db, ephemeralSelect + " where Token = @token");
  if (!row.bind("@token", token).next()) {
    // The token is kept out of the text, since error texts may end up in a log.
    throw not_found("EphemeralMetaData token=*sensitive* does not exist");
  }
  EphemeralMetaData data;
  data.prv_read(row);
  return data;
}

std::string EphemeralMetaData::generateToken(const yul::crypto::KpCrypto& crypto) {
  return randomText(crypto, 64);
}

void EphemeralMetaData::update(MasterDb& db, std::optional<bool> viewed, std::optional<bool> hidden,
                               std::optional<bool> screenshot) {
  // Turns false into no value, so a flag that is on can't be switched off. With viewed = false and
  // hidden = false, Viewed keeps its value while Hidden becomes 0.
  const auto onlyOn = [](std::optional<bool> value) {
    return value.value_or(false) ? value : std::nullopt;
  };
  // The id is the key, so a count other than 1 means that the row is gone. The throw comes before
  // the members change.
  if (db::Update(db, "EphemeralMetaData")
          .set("Viewed", onlyOn(viewed))
          .set("Screenshot", onlyOn(screenshot))
          .set("Hidden", hidden)
          .where("EphemeralMetaDataId", id)
          .run() != 1) {
    throw yul::db::db_error("EmphemeralMetaData not found for id=" + std::to_string(id));
  }
  // Repeats the rules of the statement: these two can only turn on, while hidden takes the given
  // value or stays as it is.
  isViewed |= viewed.value_or(false);
  hasScreenshot |= screenshot.value_or(false);
  isHidden = hidden.value_or(isHidden);
}

void EphemeralMetaData::toJson(JsonWriter& element) const {
  // The token and the message id are not part of the JSON.
  element.add("id", id)
      .addNumber("viewTime", viewTime)
      .add("viewed", isViewed)
      .add("screenshot", hasScreenshot)
      .add("hidden", isHidden);
}

}  // namespace kmx::data
