/*
 * Translates channel settings between the JSON of the user interface and the JSON of the service.
 * A new channel takes two steps: a request is read into fields, and later a stored channel is
 * written as the creation body. An update skips the store and goes from one JSON to the other in a
 * single pass. The functions share no state, and input that can't be read leaves them as an
 * exception.
 */
#include "channels/messenger/owned/channel_requests.h"

#include "channels/steps.h"
#include "runtime/os/text.h"

namespace kmx::channels {
namespace {

using data::ChannelData;
using data::ChannelOfficeHours;

// The user interface writes numbers as texts.
struct Coordinates {
  double latitude, longitude;
};
// Both coordinates or none: a latitude without a longitude counts as no place at all. A wrong_type
// from either conversion leaves as json_error, so callers see a bad number as one more parse
// error.
std::optional<Coordinates> readCoordinates(const JsonReader& location) try {
  const auto latitude = location.find("latitude"), longitude = location.find("longitude");
  if (!latitude || !longitude) return std::nullopt;
  return Coordinates{latitude->asValue().asFromString<double>(),
                     longitude->asValue().asFromString<double>()};
} catch (const yul::json::parser::wrong_type&) {
  throw json_error("Invalid number in coordinates");
}

// Keeps "not mentioned" apart from "mentioned without a value": a missing key leaves the field
// untouched, while a key that is there sets it, even if what it holds reads as an empty optional.
template <class T>
void readNullable(const JsonReader& object, const char* key, data::Change<T>& field) {
  if (const auto member = object.find(key)) field.emplace(member->asValue().asOptional<T>());
}

// Only for members that have the same key on both sides. T has to be named at the call, as the
// arguments don't reveal it.
template <class T>
void copy(const JsonReader& from, JsonWriter& to, std::initializer_list<const char*> keys) {
  for (const char* key : keys) to.addOptional(key, from.getOptional<T>(key));
}

// The two sides nest differently: coordinates move up to the top level of the body, while country,
// city and address stay in an inner "location".
void writeLocation(const JsonReader& location, JsonWriter& body) {
  if (const auto place = readCoordinates(location)) {
    body.addNumber("locationLatitude", place->latitude)
        .addNumber("locationLongitude", place->longitude);
  }
  // The inner object is opened only when it will have a member. An element with coordinates alone
  // therefore sends no empty "location".
  if (location.find("country") || location.find("city") || location.find("address")) {
    auto address = body.addObject("location");
    copy<std::string>(location, address, {"country", "city", "address"});
  }
}

// Without the flag the hours aren't being changed and nothing is written. With the flag true the
// array goes out without entries; with false it gets one entry for each interval. False is
// returned only when the intervals are announced but absent.
bool writeOfficeHours(const JsonReader& element, JsonWriter& body) {
  const auto isAlwaysAvailable = element.getOptionalBool("officeHoursAlwaysAvailable");
  if (!isAlwaysAvailable) return true;
  body.add("officeHoursTimeZone",
           *isAlwaysAvailable ? std::string() : element.get("officeHoursTimezone").asString());
  auto intervals = body.addArray("officeHours");
  if (*isAlwaysAvailable) return true;
  // The time zone and an empty array are in the body by now, so the caller must discard the text:
  // sent as it is, it would announce hours and list none.
  if (!element.find("officeHours")) return false;
  for (const auto& node : element.get("officeHours").asArray()) {
    const auto entry = node.asObject();
    // Going through Interval, instead of copying the texts, makes impossible hours throw before
    // anything is sent.
    const ChannelOfficeHours::Interval interval(
        entry.get("dayOfWeek").as<std::uint16_t>(), entry.get("startTime").asString(),
        entry.get("endTime").asString(), entry.get("available").asBool());
    // The sense is reversed for the service: an interval that is enabled is written with
    // "disabled" false.
    intervals.addObject()
        .addQuoted("daysOfWeek", interval.day)
        .add("start", ChannelOfficeHours::formatTime(interval.start))
        .add("end", ChannelOfficeHours::formatTime(interval.end))
        .add("disabled", !interval.enabled);
  }
  return true;
}

}  // namespace

// Members read with get must be in the request, those read with readNullable or getOptional may be
// missing. Ids arrive as texts, so a categoryId of "12" becomes the number 12.
ChannelData::Fields readNewChannel(const JsonReader& request) {
  ChannelData::Fields fields{
      .displayName = request.get("displayName").asString(),
      .chatEnabled = request.get("chatEnabled").asBool(),
      .showMap = request.get("showMap").asBool(),
      .commentsEnabled = request.get("commentsEnabled").asBool(),
      .searchable = request.get("searchable").asBool(),
      .isPrivate = request.get("isPrivate").asBool(),
      .categoryId = request.get("categoryId").asValue().asFromString<std::uint64_t>()};
  if (const auto id = request.getOptionalFromString<std::uint64_t>("subCategoryId")) {
    fields.subCategoryId = id;
  }
  readNullable(request, "additionalInfo", fields.additionalInfo);
  readNullable(request, "badge", fields.badge);
  readNullable(request, "contactEmailAddress", fields.contactEmailAddress);
  readNullable(request, "customStatus", fields.customStatus);
  readNullable(request, "defaultInvitationMsg", fields.defaultInvitationMessage);
  readNullable(request, "description", fields.description);
  readNullable(request, "moderationOn", fields.moderationOn);
  readNullable(request, "phoneNumber", fields.phoneNumber);
  readNullable(request, "webAddress", fields.webAddress);
  readNullable(request, "welcomeMessage", fields.welcomeMessage);

  // The location object and its country are required, even for a channel without coordinates.
  const auto location = request.get("location").asObject();
  fields.country = location.get("country").asString();
  readNullable(location, "address", fields.address);
  readNullable(location, "city", fields.city);
  if (const auto place = readCoordinates(location)) {
    fields.latitude = place->latitude;
    fields.longitude = place->longitude;
  }
  return fields;
}

// Works from the stored channel, not from the request, so the body can be written again later.
// Some keys change on the way: categoryId becomes "mainCategory" and isPrivate becomes "private".
std::string writeNewChannel(const ChannelData& channel) {
  return jsonText([&](JsonWriter& body) {
    body.addOptional("displayName", channel.displayName)
        .addOptional("description", channel.description)
        .addOptionalNumber("mainCategory", channel.categoryId)
        .addOptionalNumber("secondaryCategory", channel.subCategoryId)
        .addOptional("defaultInvitationMsg", channel.defaultInvitationMessage)
        .addOptional("moderationOn", channel.moderationOn)
        .add("chatEnabled", channel.chatEnabled);
    if (channel.imagePath) body.add("imagePath", yul::os::quotedPath(*channel.imagePath));
    // From addObject on, the chain writes into the inner "location". A new top-level member has to
    // be added before that call.
    body.addOptional("welcomeMessage", channel.welcomeMessage)
        .addOptional("customStatus", channel.customStatus)
        .addOptional("phoneNumber", channel.phoneNumber)
        .addOptional("contactEmailAddress", channel.contactEmailAddress)
        .addOptional("additionalInfo", channel.additionalInfo)
        .addOptional("webAddress", channel.webAddress)
        .add("showMap", channel.showMap)
        .addOptional("badge", channel.badge)
        .add("commentsEnabled", channel.commentsEnabled)
        .add("searchable", channel.searchable)
        .add("private", channel.isPrivate)
        .addOptionalNumber("locationLatitude", channel.latitude)
        .addOptionalNumber("locationLongitude", channel.longitude)
        .addObject("location")
        .addOptional("country", channel.country)
        .addOptional("city", channel.city)
        .addOptional("address", channel.address);
  });
}

std::optional<std::string> writeChannelUpdate(const std::string& channelId,
                                              const JsonReader& element) {
  // Set inside the lambda, which can't stop the writing itself. The text is always built to its
  // end and then dropped if the hours turn out to be incomplete.
  bool isWhole = true;
  auto text = jsonText([&](JsonWriter& body) {
    const auto number = [&](const char* key) {
      return element.getOptionalFromString<std::uint64_t>(key);
    };
    copy<std::string>(element, body, {"displayName", "description"});
    // Apart from the copied keys because the name differs: the element says "Message" where the
    // body says "Msg".
    body.addOptional("defaultInvitationMsg", element.getOptionalString("defaultInvitationMessage"));
    copy<bool>(element, body, {"moderationOn", "chatEnabled"});
    copy<std::string>(element, body,
                      {"welcomeMessage", "customStatus", "phoneNumber", "contactEmailAddress",
                       "additionalInfo", "webAddress"});
    copy<bool>(element, body, {"showMap", "badge", "commentsEnabled", "searchable"});
    body.addOptional("private", element.getOptionalBool("isPrivate"))
        .addOptionalNumber("mainCategory", number("categoryId"))
        .addOptionalNumber("secondaryCategory", number("subCategoryId"));
    if (const auto location = element.find("location")) writeLocation(location->asObject(), body);
    isWhole = writeOfficeHours(element, body);
  });
  if (isWhole) return text;
  YUL_LOG(3) << messengerName << ": Missing required field \"officeHours\"; skipping update to "
             << "channelId=" << channelId;
  return std::nullopt;
}

}  // namespace kmx::channels
