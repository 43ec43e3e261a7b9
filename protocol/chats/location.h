#pragma once

#include "protocol/tle.h"

namespace yul::yul_im {

struct AddressInfo final : Structure<"AddressInfo"> {
  struct Field {
    YUL_IM_VALUES(std::int32_t, Extension = 1, Street = 2, PostalCode = 3, City = 4, County = 5,
                  State = 6, Country = 7, CountryCode = 8, District = 9, BuildingName = 10,
                  BuildingFloor = 11, BuildingRoom = 12, BuildingZone = 13, Crossing1 = 14,
                  Crossing2 = 15, Url = 16, PhoneNumber = 17);
  };

  std::optional<std::string> extension;
  std::optional<std::string> street;
  std::optional<std::string> postalCode;
  std::optional<std::string> city;
  std::optional<std::string> county;
  std::optional<std::string> state;
  std::optional<std::string> country;
  std::optional<std::string> countryCode;
  std::optional<std::string> district;
  std::optional<std::string> buildingName;
  std::optional<std::string> buildingFloor;
  std::optional<std::string> buildingRoom;
  std::optional<std::string> buildingZone;
  std::optional<std::string> crossing1;
  std::optional<std::string> crossing2;
  std::optional<std::string> url;
  std::optional<std::string> phoneNumber;

  AddressInfo(std::optional<std::string> extension, std::optional<std::string> street,
              std::optional<std::string> postalCode, std::optional<std::string> city,
              std::optional<std::string> county, std::optional<std::string> state,
              std::optional<std::string> country, std::optional<std::string> countryCode,
              std::optional<std::string> district, std::optional<std::string> buildingName,
              std::optional<std::string> buildingFloor, std::optional<std::string> buildingRoom,
              std::optional<std::string> buildingZone, std::optional<std::string> crossing1,
              std::optional<std::string> crossing2, std::optional<std::string> url,
              std::optional<std::string> phoneNumber);
  AddressInfo(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The coordinates are enciphered for the recipient; the accuracies are plain.
struct QualifiedCoordinates final : Structure<"QualifiedCoordinates"> {
  std::optional<std::string> encryptedLatitude;
  std::optional<std::string> encryptedLongitude;
  std::optional<std::string> encryptedAltitude;
  std::optional<float> horizontalAccuracy;
  std::optional<float> verticalAccuracy;

  QualifiedCoordinates(std::optional<std::string> encryptedLatitude,
                       std::optional<std::string> encryptedLongitude,
                       std::optional<std::string> encryptedAltitude,
                       std::optional<float> horizontalAccuracy,
                       std::optional<float> verticalAccuracy);
  QualifiedCoordinates(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct BusinessInfo final : Structure<"BusinessInfo"> {
  std::optional<std::string> phone;
  std::optional<std::string> url;
  std::optional<float> distance;
  std::optional<std::string> distanceString;
  std::optional<std::string> email;
  std::optional<std::string> fax;
  std::optional<std::string> provider;
  std::optional<std::int32_t> providerId;
  std::optional<float> rating;
  std::optional<bool> sponsorFlag;

  BusinessInfo(std::optional<std::string> phone, std::optional<std::string> url,
               std::optional<float> distance, std::optional<std::string> distanceString,
               std::optional<std::string> email, std::optional<std::string> fax,
               std::optional<std::string> provider, std::optional<std::int32_t> providerId,
               std::optional<float> rating, std::optional<bool> sponsorFlag);
  BusinessInfo(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// A place that a user shares, in a NotificationDataBlob.
struct Location final : Structure<"Location"> {
  std::unique_ptr<AddressInfo> addressInfo;
  std::optional<float> course;
  std::unique_ptr<QualifiedCoordinates> qualifiedCoordinates;
  std::optional<float> speed;
  std::optional<std::int64_t> timeStamp;
  std::optional<std::int32_t> locationMethod;
  std::unique_ptr<BusinessInfo> businessInfo;
  std::optional<std::string> name;

  Location(std::unique_ptr<AddressInfo> addressInfo, std::optional<float> course,
           std::unique_ptr<QualifiedCoordinates> qualifiedCoordinates, std::optional<float> speed,
           std::optional<std::int64_t> timeStamp, std::optional<std::int32_t> locationMethod,
           std::unique_ptr<BusinessInfo> businessInfo, std::optional<std::string> name);
  Location(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
