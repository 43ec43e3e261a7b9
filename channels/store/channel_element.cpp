// How a channel appears in the user interface.

#include <charconv>

#include "channels/store/channel.h"
#include "runtime/json/writer.h"

namespace kmx::channels::data {

namespace {

std::optional<std::string> digits(const std::optional<double>& number) {
  if (!number) return std::nullopt;
  char text[32];
  const auto end = std::to_chars(text, std::end(text), *number, std::chars_format::general, 17).ptr;
  return std::string(text, end);
}

void writeLocation(JsonWriter& element, const ChannelData& data) {
  if (!data.address && !data.city && !data.country && !data.latitude && !data.longitude) return;
  element.addObject("location")
      .addOptional("address", data.address)
      .addOptional("city", data.city)
      .addOptional("country", data.country)
      .addOptional("latitude", digits(data.latitude))
      .addOptional("longitude", digits(data.longitude));
}

void writeOfficeHours(JsonWriter& element, const ChannelOfficeHours& hours) {
  element.add("officeHoursAlwaysAvailable", hours.intervals.empty());
  if (hours.intervals.empty()) return;
  element.addOptional("officeHoursTimezone", hours.timezone);
  auto intervals = element.addArray("officeHours");
  for (const auto& interval : hours.intervals) {
    intervals.addObject()
        .addNumber("dayOfWeek", interval.day)
        .add("startTime", ChannelOfficeHours::formatTime(interval.start))
        .add("endTime", ChannelOfficeHours::formatTime(interval.end))
        .add("available", interval.enabled);
  }
}

void writeData(JsonWriter& element, const ChannelData& data) {
  element.addOptional("displayName", data.displayName)
      .addOptional("description", data.description)
      .addOptional("additionalInfo", data.additionalInfo)
      .addOptional("defaultInvitationMessage", data.defaultInvitationMessage)
      .addOptional("moderationOn", data.moderationOn)
      .add("chatEnabled", data.chatEnabled)
      .addOptional("imagePath",
                   data.imagePath ? std::optional("file://" + *data.imagePath) : data.imageUrl);
  if (data.imageJson) element.addRaw("images", *data.imageJson);
  element.addOptional("welcomeMessage", data.welcomeMessage)
      .addOptional("customStatus", data.customStatus)
      .addOptional("phoneNumber", data.phoneNumber)
      .addOptional("contactEmailAddress", data.contactEmailAddress)
      .addOptional("webAddress", data.webAddress)
      .add("showMap", data.showMap)
      .addOptional("badge", data.badge)
      .add("commentsEnabled", data.commentsEnabled)
      .add("searchable", data.searchable)
      .add("isPrivate", data.isPrivate)
      .addOptionalQuoted("privateChannelLimit", data.privateChannelLimit)
      .add("flagged", data.isFlagged)
      .add("isRestricted", data.isRestricted)
      .addOptionalNumber("minAge", data.minAge)
      .addOptionalQuoted("categoryId", data.categoryId)
      .addOptionalQuoted("subCategoryId", data.subCategoryId)
      .addOptionalQuoted("flagCount", data.flagCount)
      .addOptionalQuoted("creationTime", data.creationTime)
      .addOptionalQuoted("lastModificationTime", data.lastModificationTime)
      .addOptionalQuoted("invitationsSent", data.invitationsSent)
      .addOptionalQuoted("invitationsAccepted", data.invitationsAccepted);
  writeLocation(element, data);
  writeOfficeHours(element, data.officeHours);
}

}  // namespace

void Channel::toJson(JsonWriter& element) const {
  element.add("uri", uri.text())
      .addOptional("pin", data.externalId)
      .add("status", printed(status))
      .add("isOwner", isOwner())
      .add("isSubscriber", isSubscriber)
      .add("hasNewPost", hasNewPost)
      .add("isNewPushedChannel", isNewPushedChannel)
      .add("isFavourite", isFavourite)
      .add("hideUpdate", hideUpdate)
      .add("notificationsEnabled", notificationsEnabled)
      .add("isBlocked", data.isBlocked);
  if (ownerId) element.add("ownerUri", kmx::data::UserUri(*ownerId).text());
  if (error) element.add("mostRecentError", printed(*error));
  writeData(element, data);
}

}  // namespace kmx::channels::data
