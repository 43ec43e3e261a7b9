#include "protocol/chats/location.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

AddressInfo::AddressInfo(std::optional<std::string> extension, std::optional<std::string> street,
                         std::optional<std::string> postalCode, std::optional<std::string> city,
                         std::optional<std::string> county, std::optional<std::string> state,
                         std::optional<std::string> country, std::optional<std::string> countryCode,
                         std::optional<std::string> district,
                         std::optional<std::string> buildingName,
                         std::optional<std::string> buildingFloor,
                         std::optional<std::string> buildingRoom,
                         std::optional<std::string> buildingZone,
                         std::optional<std::string> crossing1, std::optional<std::string> crossing2,
                         std::optional<std::string> url, std::optional<std::string> phoneNumber)
    : extension(std::move(extension)),
      street(std::move(street)),
      postalCode(std::move(postalCode)),
      city(std::move(city)),
      county(std::move(county)),
      state(std::move(state)),
      country(std::move(country)),
      countryCode(std::move(countryCode)),
      district(std::move(district)),
      buildingName(std::move(buildingName)),
      buildingFloor(std::move(buildingFloor)),
      buildingRoom(std::move(buildingRoom)),
      buildingZone(std::move(buildingZone)),
      crossing1(std::move(crossing1)),
      crossing2(std::move(crossing2)),
      url(std::move(url)),
      phoneNumber(std::move(phoneNumber)) {}

void AddressInfo::describe(FieldVisitor& field) {
  field(1, "extension", extension);
  field(2, "street", street);
  field(3, "postalCode", postalCode);
  field(4, "city", city);
  field(5, "county", county);
  field(6, "state", state);
  field(7, "country", country);
  field(8, "countryCode", countryCode);
  field(9, "district", district);
  field(10, "buildingName", buildingName);
  field(11, "buildingFloor", buildingFloor);
  field(12, "buildingRoom", buildingRoom);
  field(13, "buildingZone", buildingZone);
  field(14, "crossing1", crossing1);
  field(15, "crossing2", crossing2);
  field(16, "url", url);
  field(17, "phoneNumber", phoneNumber);
}

QualifiedCoordinates::QualifiedCoordinates(std::optional<std::string> encryptedLatitude,
                                           std::optional<std::string> encryptedLongitude,
                                           std::optional<std::string> encryptedAltitude,
                                           std::optional<float> horizontalAccuracy,
                                           std::optional<float> verticalAccuracy)
    : encryptedLatitude(std::move(encryptedLatitude)),
      encryptedLongitude(std::move(encryptedLongitude)),
      encryptedAltitude(std::move(encryptedAltitude)),
      horizontalAccuracy(horizontalAccuracy),
      verticalAccuracy(verticalAccuracy) {}

void QualifiedCoordinates::describe(FieldVisitor& field) {
  field(1, "encryptedLatitude", encryptedLatitude);
  field(2, "encryptedLongitude", encryptedLongitude);
  field(3, "encryptedAltitude", encryptedAltitude);
  field(4, "horizontalAccuracy", horizontalAccuracy);
  field(5, "verticalAccuracy", verticalAccuracy);
}

BusinessInfo::BusinessInfo(std::optional<std::string> phone, std::optional<std::string> url,
                           std::optional<float> distance, std::optional<std::string> distanceString,
                           std::optional<std::string> email, std::optional<std::string> fax,
                           std::optional<std::string> provider,
                           std::optional<std::int32_t> providerId, std::optional<float> rating,
                           std::optional<bool> sponsorFlag)
    : phone(std::move(phone)),
      url(std::move(url)),
      distance(distance),
      distanceString(std::move(distanceString)),
      email(std::move(email)),
      fax(std::move(fax)),
      provider(std::move(provider)),
      providerId(providerId),
      rating(rating),
      sponsorFlag(sponsorFlag) {}

void BusinessInfo::describe(FieldVisitor& field) {
  field(1, "phone", phone);
  field(2, "url", url);
  field(3, "distance", distance);
  field(4, "distanceString", distanceString);
  field(5, "email", email);
  field(6, "fax", fax);
  field(7, "provider", provider);
  field(8, "providerId", providerId);
  field(9, "rating", rating);
  field(10, "sponsorFlag", sponsorFlag);
}

Location::Location(std::unique_ptr<AddressInfo> addressInfo, std::optional<float> course,
                   std::unique_ptr<QualifiedCoordinates> qualifiedCoordinates,
                   std::optional<float> speed, std::optional<std::int64_t> timeStamp,
                   std::optional<std::int32_t> locationMethod,
                   std::unique_ptr<BusinessInfo> businessInfo, std::optional<std::string> name)
    : addressInfo(std::move(addressInfo)),
      course(course),
      qualifiedCoordinates(std::move(qualifiedCoordinates)),
      speed(speed),
      timeStamp(timeStamp),
      locationMethod(locationMethod),
      businessInfo(std::move(businessInfo)),
      name(std::move(name)) {}

void Location::describe(FieldVisitor& field) {
  field(1, "addressInfo", addressInfo);
  field(2, "course", course);
  field(3, "qualifiedCoordinates", qualifiedCoordinates);
  field(4, "speed", speed);
  field(5, "timeStamp", timeStamp);
  field(6, "locationMethod", locationMethod);
  field(7, "businessInfo", businessInfo);
  field(8, "name", name);
}

}  // namespace yul::yul_im
