/*
 * Stores shared places and finds them again by id, by the id from the user interface or by
 * conversation. Coordinates stay texts from input to output; those from the user interface are
 * checked, and latitude, longitude and altitude are given a decimal point before the row is
 * written. Messages refer to locations, and several conversations can share one, so removal by
 * conversation spares what is used elsewhere. Lookups of a single place throw when nothing is
 * found, while loading lists and removing report failure through their result.
 */
#include "store/messages/texts/location.h"

#include <boost/lexical_cast.hpp>
#include <cmath>
#include <sstream>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "store/rows.h"

namespace kmx::data {

using db::Insert;
using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::Location";
// The columns are read by position in prv_read, so the two have to change together.
constexpr Sql baseSelect =
    "select LocationId, UiId, Latitude, Longitude, Altitude, Accuracy, Name, Street, City, State,"
    " Country, PostalCode from Locations";
// Picks locations that messages of this conversation refer to and no other conversation does. If
// location 7 is used in conversations 1 and 2, it is picked for neither. It finds them through the
// messages, so it has to be used while these still exist.
constexpr Sql onlyInConversation =
    " where LocationId in (select LocationId from TextMessages where ConversationId = @id"
    " and Type != 0)"
    " and not exists (select 1 from TextMessages T where T.LocationId = Locations.LocationId"
    " and T.ConversationId != @id)";

double numberOf(const std::string& text) {
  double number;
  // The order of the checks matters: an empty text fails the conversion, so back() isn't reached
  // without a character. The last check refuses a number that breaks off, such as "1e" or "5-",
  // should a library accept it; "1e5" passes.
  if (!boost::conversion::try_lexical_convert(text, number) ||
      text.find_first_of("xX") != std::string::npos ||  // some libraries read "0x10"
      std::string_view("eE+-").find(text.back()) != std::string_view::npos) {
    throw yul::json::parser::exception("Invalid number in coordinates: value=" + text);
  }
  return number;
}

// Peers take numbers with a decimal point only.
std::string withPoint(const std::string& text) {
  // Converting first means that a text with a point is checked too, though it is then returned
  // exactly as it came.
  const double number = numberOf(text);
  if (text.find('.') != std::string::npos) return text;
  std::ostringstream out;
  out << std::fixed << std::showpoint;
  // A whole number needs no decimals, and showpoint still writes the point: "52" becomes "52." and
  // "1e5" becomes "100000.". Others get 17 decimals, so "1e-3" becomes "0.00100000000000000".
  out.precision(std::trunc(number) == number ? 0 : 17);
  out << number;
  return out.str();
}

}  // namespace

Location Location::insert(MasterDb& db, Fields fields) {
  Location location;
  // The fields are stored as given: numbers aren't checked on this path, and uiId stays empty.
  location.fields = std::move(fields);
  location.prv_insert(db);
  return location;
}

Location Location::insert(MasterDb& db, const JsonReader& element) {
  Location location;
  // Read as a required member, unlike the optional ones below. Everything is read and checked
  // before the insert, so a bad number throws with nothing stored.
  location.uiId = element.get("uiId").asString();
  auto& fields = location.fields;
  fields.latitude = withPoint(element.get("latitude").asString());
  fields.longitude = withPoint(element.get("longitude").asString());
  fields.altitude = element.getOptionalString("altitude");
  if (fields.altitude) fields.altitude = withPoint(*fields.altitude);
  fields.accuracy = element.getOptionalString("horizontalAccuracy");
  // Called for its exception alone. The accuracy is checked but not rewritten, so "10" stays "10"
  // where an altitude would become "10.".
  if (fields.accuracy) numberOf(*fields.accuracy);
  fields.name = element.getOptionalString("name");
  fields.street = element.getOptionalString("street");
  fields.city = element.getOptionalString("city");
  fields.state = element.getOptionalString("state");
  fields.country = element.getOptionalString("country");
  fields.postalCode = element.getOptionalString("postalCode");
  location.prv_insert(db);
  return location;
}

void Location::prv_insert(MasterDb& db) {
  // The insert hands back the id of the new row, which completes the object.
  id = Insert(db, "Locations")
           .put("UiId", uiId)
           .put("Latitude", fields.latitude)
           .put("Longitude", fields.longitude)
           .put("Altitude", fields.altitude)
           .put("Accuracy", fields.accuracy)
           .put("Name", fields.name)
           .put("Street", fields.street)
           .put("City", fields.city)
           .put("State", fields.state)
           .put("Country", fields.country)
           .put("PostalCode", fields.postalCode)
           .run();
}

void Location::prv_read(Query& row) {
  row >> id >> uiId >> fields.latitude >> fields.longitude >> fields.altitude >> fields.accuracy >>
      fields.name >> fields.street >> fields.city >> fields.state >> fields.country >>
      fields.postalCode;
}

Location::Location(MasterDb& db, std::int64_t wanted) {
  Query row(db, baseSelect + " where LocationId = @locationId");
  if (!row.bind("@locationId", wanted).next()) {
    throw not_found("Failed to load Location with LocationId=" + std::to_string(wanted));
  }
  prv_read(row);
}

Location::Location(const ListRequest& request, const JsonReader& element) {
  const auto wanted = idMember(element);
  Query row(request.db, baseSelect + " where LocationId = @locationId");
  if (!row.bind("@locationId", wanted).next()) {
    throw not_found("Failed to load Location with locationId=" + std::to_string(wanted));
  }
  prv_read(row);
}

Location Location::loadByUiId(MasterDb& db, const std::string& uiId) {
  Query row(db, baseSelect + " where UiId = @uiId");
  if (!row.bind("@uiId", uiId).next()) {
    throw not_found("Failed to load Location with UiId=" + uiId);
  }
  Location location;
  location.prv_read(row);
  return location;
}

bool Location::loadAll(MasterDb& db, std::vector<Location>& locations) {
  locations.clear();
  return succeeds(className, ": Error retrieving Locations: ", [&] {
    Query rows(db, baseSelect);
    // An empty location is made here because the vector has no access to the private default
    // constructor, and is then filled from the current row.
    db::forEachRow(className, rows, locations,
                   [&] { locations.emplace_back(Location()).prv_read(rows); });
  });
}

bool Location::wasSent(MasterDb& db, const Fields& fields, std::int64_t participantId,
                       std::int64_t timestamp) {
  // Position, sender and time all have to match; a differing name or altitude doesn't matter.
  // There is no succeeds around this query, so a database error reaches the caller as an exception
  // instead of looking like "not sent".
  return Query(db,
               "select 1 from Locations L join TextMessages TM on TM.LocationId = L.LocationId"
               " where L.Latitude = @latitude and L.Longitude = @longitude"
               " and TM.ParticipantId = @participantId and TM.Timestamp = @timestamp")
      .bind("@latitude", fields.latitude)
      .bind("@longitude", fields.longitude)
      .bind("@participantId", participantId)
      .bind("@timestamp", timestamp)
      .next();
}

bool Location::loadIdsByConversation(MasterDb& db, std::int64_t conversationId,
                                     std::vector<std::int64_t>& ids) {
  return succeeds([&] {
    // Assigned once the query has run, so a failure leaves the caller's ids as they were. On
    // success they are replaced, not appended to.
    ids = Query(db, Sql("select LocationId from Locations") + onlyInConversation)
              .bind("@id", conversationId)
              .column<std::int64_t>();
  });
}

bool Location::isReferenced(MasterDb& db, std::int64_t id) {
  // To be asked before remove, which deletes by id without looking for messages that still refer
  // to the location.
  return Query(db, "select 1 from TextMessages where LocationId = @id").bind("@id", id).next();
}

bool Location::remove(MasterDb& db, std::int64_t id) {
  return succeeds(
      [&] { Query(db, "delete from Locations where LocationId = @id").bind("@id", id).run(); });
}

bool Location::removeByConversation(MasterDb& db, std::int64_t conversationId,
                                    std::vector<std::int64_t>& removed) {
  std::vector<std::int64_t> ids;
  // The ids have to be read first, since the delete leaves nothing to select. Both statements use
  // the same condition, so the ids reported are those deleted. With none, the delete is skipped
  // and the result is still true.
  return loadIdsByConversation(db, conversationId, ids) && succeeds([&] {
           if (ids.empty()) return;
           Query(db, Sql("delete from Locations") + onlyInConversation)
               .bind("@id", conversationId)
               .run();
           // Reached only if the delete didn't throw, so the list names no location that is still
           // stored.
           removed.insert(removed.end(), ids.begin(), ids.end());
         });
}

bool Location::removeAll(MasterDb& db, std::vector<std::int64_t>& removed) {
  return succeeds([&] {
    const auto ids = Query(db, "select LocationId from Locations").column<std::int64_t>();
    if (ids.empty()) return;
    // Unlike removal by conversation, this takes no account of messages that refer to a location.
    Query(db, "delete from Locations").run();
    removed.insert(removed.end(), ids.begin(), ids.end());
  });
}

void Location::toJson(JsonWriter& element) const {
  // Accuracy goes out as "horizontalAccuracy", the name under which insert reads it.
  element.add("id", id)
      .addOptional("uiId", uiId)
      .add("latitude", fields.latitude)
      .add("longitude", fields.longitude)
      .addOptional("altitude", fields.altitude)
      .addOptional("horizontalAccuracy", fields.accuracy)
      .addOptional("name", fields.name)
      .addOptional("street", fields.street)
      .addOptional("city", fields.city)
      .addOptional("state", fields.state)
      .addOptional("country", fields.country)
      .addOptional("postalCode", fields.postalCode);
}

// Where somebody is stays out of the log.
std::ostream& operator<<(std::ostream& out, const Location& location) {
  return out << className << "[id=" << location.id << ']';
}

}  // namespace kmx::data
