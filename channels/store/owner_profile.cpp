/*
 * Reads, changes and prints the user's profile as an owner of channels. The table is treated as
 * holding one row: no statement has a where clause, and the readers take the first row they get.
 * One struct serves both as the record and as a set of changes to it.
 */
#include "channels/store/owner_profile.h"

#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;

namespace {
constexpr std::string_view className = "kmx::channels::data::ChannelOwnerProfile";
}

ChannelOwnerProfile::ChannelOwnerProfile(MasterDb& db) {
  Query row(db,
            "select CreatedOnServer, Name, BusinessName, EmailAddress, SecondaryEmailAddress,"
            " PhoneNumber, Street, City, Region, PostalCode, Country from ChannelOwnerProfile");
  if (!row.next()) throw not_found("No ChannelOwnerProfile exists");
  // The order must match the select list above, as the columns are read by position.
  row >> createdOnServer >> name >> businessName >> emailAddress >> secondaryEmailAddress >>
      phoneNumber >> street >> city >> region >> postalCode >> country;
}

bool ChannelOwnerProfile::isCreatedOnServer(MasterDb& db) {
  bool isCreated = false;
  // False can mean a missing row or a failed query as well as an owner who wasn't created.
  succeeds(className, ": Can't check if owner was created: ", [&] {
    Query row(db, "select CreatedOnServer from ChannelOwnerProfile");
    if (row.next()) {
      row >> isCreated;
    } else {
      YUL_LOG(2) << className << ": No Channel Owner Profile exists";
    }
  });
  return isCreated;
}

bool ChannelOwnerProfile::update(MasterDb& db, const ChannelOwnerProfile& changes) {
  // True says that the statement ran, not that there was a row to change, as the result of run is
  // dropped. Members that are empty are no change, so this can't set a column back to null.
  return succeeds(className, ": Error updating ChannelOwnerProfile: ", [&] {
    db::Update(db, "ChannelOwnerProfile")
        .set("CreatedOnServer", changes.createdOnServer)
        .set("Name", changes.name)
        .set("BusinessName", changes.businessName)
        .set("EmailAddress", changes.emailAddress)
        .set("SecondaryEmailAddress", changes.secondaryEmailAddress)
        .set("PhoneNumber", changes.phoneNumber)
        .set("Street", changes.street)
        .set("City", changes.city)
        .set("Region", changes.region)
        .set("PostalCode", changes.postalCode)
        .set("Country", changes.country)
        .run();
  });
}

void ChannelOwnerProfile::toJson(JsonWriter& element) const {
  element.add("name", "channelOwnerProfile");
  auto value = element.addObject("value");
  value.addOptional("name", name)
      .addOptional("businessName", businessName)
      .addOptional("emailAddress", emailAddress)
      .addOptional("secondaryEmailAddress", secondaryEmailAddress)
      .addOptional("phoneNumber", phoneNumber);
  // The address object is added even if none of its parts is set.
  value.addObject("address")
      .addOptional("street", street)
      .addOptional("city", city)
      .addOptional("region", region)
      .addOptional("postalCode", postalCode)
      .addOptional("country", country);
}

}  // namespace kmx::channels::data
