#include "channels/messenger/service/service_reader.h"

#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/service/image_lists.h"
#include "channels/steps.h"
#include "store/people/user.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

using data::ChannelData;
using data::ChannelOfficeHours;
using data::ChannelPost;

// A member that is absent leaves its field alone; null clears one that can be.
template <class T>
void read(const JsonReader& object, const char* key, std::optional<T>& field) {
  if (const auto member = object.find(key)) field = member->as<T>();
}
template <class T>
void read(const JsonReader& object, const char* key, data::Change<T>& field) {
  const auto member = object.find(key);
  if (!member) return;
  if constexpr (std::is_same_v<T, std::uint64_t>) {
    const auto number = member->asValue().asOptional<std::int64_t>();
    field.emplace(number ? std::optional(atLeastZero(*number)) : std::nullopt);
  } else {
    field.emplace(member->asValue().asOptional<T>());
  }
}

// As in "1,3,5".
std::vector<unsigned> parseDays(const std::string& text) {
  std::vector<unsigned> days;
  for (std::size_t i = 0; i < text.size() && text[i] >= '0' && text[i] <= '6'; i += 2) {
    days.push_back(text[i] - '0');
    if (i + 1 == text.size()) return days;
    if (text[i + 1] != ',') break;
  }
  throw std::invalid_argument("Expecting value to match regex: [0-6](?:,[0-6])*");
}

ChannelOfficeHours::Fields readOfficeHours(const std::string& channelId, const JsonReader& object,
                                           bool isPartial) {
  ChannelOfficeHours::Fields hours{.channelExternalId = channelId};
  const auto timezone = object.getOptionalString("officeHoursTimeZone");
  if (timezone || !isPartial) hours.timezone.emplace(timezone);
  const auto member = object.find("officeHours");
  if (member || !isPartial) hours.intervals.emplace();
  if (!member) return hours;
  for (const auto& element : member->asArray()) {
    const auto entry = element.asObject();
    const auto start = entry.get("start").asString(), end = entry.get("end").asString();
    const bool isDisabled = entry.get("disabled").asBool();
    for (const auto day : entry.get("daysOfWeek").asValue().as(parseDays)) {
      try {
        hours.intervals->emplace_back(day, start, end, !isDisabled);
      } catch (const data::invalid_remote_data& e) {
        YUL_LOG(4) << messengerName << ": Ignoring invalid interval: " << e.what();
      }
    }
  }
  return hours;
}

void readChannelMembers(const JsonReader& object, ChannelData::Fields& fields) {
  read(object, "displayName", fields.displayName);
  read(object, "description", fields.description);
  read(object, "additionalInfo", fields.additionalInfo);
  read(object, "defaultInvitationMsg", fields.defaultInvitationMessage);
  read(object, "moderationOn", fields.moderationOn);
  read(object, "locationLatitude", fields.latitude);
  read(object, "locationLongitude", fields.longitude);
  read(object, "creationTime", fields.creationTime);
  read(object, "lastModifiedTime", fields.lastModificationTime);
  read(object, "invitationsSent", fields.invitationsSent);
  read(object, "invitationsAccepted", fields.invitationsAccepted);
  read(object, "chatEnabled", fields.chatEnabled);
  read(object, "welcomeMessage", fields.welcomeMessage);
  read(object, "customStatus", fields.customStatus);
  read(object, "phoneNumber", fields.phoneNumber);
  read(object, "webAddress", fields.webAddress);
  read(object, "contactEmailAddress", fields.contactEmailAddress);
  read(object, "showMap", fields.showMap);
  read(object, "badge", fields.badge);
  read(object, "commentsEnabled", fields.commentsEnabled);
  read(object, "searchable", fields.searchable);
  read(object, "private", fields.isPrivate);
  read(object, "blocked", fields.isBlocked);
  if (const auto limit = object.find("privateChannelLimit")) {
    fields.privateChannelLimit = limit->asValue().asOptional<std::uint32_t>();
  }
  read(object, "flagged", fields.isFlagged);
  read(object, "flagCount", fields.flagCount);
  read(object, "mainCategory", fields.categoryId);
  read(object, "secondaryCategory", fields.subCategoryId);
  if (const auto minAge = object.getOptionalUint32("minAge")) fields.minAge = minAge;
}

std::string usableId(const JsonReader& object, const char* key = "id") {
  auto id = object.get(key).asString();
  if (!data::isValidExternalId(id)) throw unusable_id(id);
  return id;
}

// What new and changed posts have in common: those members that are there.
void readPostMembers(const JsonReader& object, const PostText& defaults,
                     ChannelPost::Fields& post) {
  ServiceReader::readPostText(object, defaults, post);
  post.commentCount = countOf(object, "commentCount");
  post.readCount = countOf(object, "readCount");
  post.likeCount = countOf(object, "likeCount");
  post.activeConversationsCount = countOf(object, "activeConversationsCount");
  post.isRead = object.getOptionalBool("read");
  post.isLiked = object.getOptionalBool("liked");
  if (const auto count = countOf(object, "flagCount")) post.flagCount = count;
  if (const auto ignored = object.getOptionalBool("flagIgnoredByOwner")) {
    post.flagIgnoredByOwner = ignored;
  }
}

// The records keep times as signed numbers.
std::uint64_t timeOf(const JsonReader& object, const char* key) {
  return atLeastZero(object.get(key).asInt64());
}

}  // namespace

// Channels.

void ServiceReader::readChannelJson(const Object& object, bool isPartial,
                                    ChannelData::Fields& fields) const {
  const auto id = object.get("id").asString();
  if (!isSameId(id, fields.externalId.value_or(""))) {
    throw json_error("Parsing Channel data failed; channelId mismatch; got=" + id +
                     " expected=" + fields.externalId.value_or(""));
  }
  if (!isPartial || object.find("location")) {
    const auto location = object.get("location").asObject();
    read(location, "address", fields.address);
    read(location, "city", fields.city);
    read(location, "country", fields.country);
  }
  readChannelMembers(object, fields);
  if (owner_.restrictions->isRestricted(object)) {
    YUL_LOG(6) << messengerName << ": Marking channelId=" << id << " as restricted.";
    fields.isRestricted = true;
  }
  if (const auto member = object.find("mediaStorageAttrs")) {
    const auto authHeader = member->asObject().get("authHeader").asString();
    fields.mediaStorageUrl = member->asObject().get("url").asString();
    fields.mediaStorageAuthHeader = authHeader;
    YUL_LOG(5) << messengerName << ": Processing mediaStorageAttrs for channelId=" << inQuotes(id);
  }
  fields.officeHours = readOfficeHours(id, object, isPartial);
}

void ServiceReader::readChannelFields(const Object& object, ChannelData::Fields& fields) const {
  readChannelJson(object, false, fields);
  auto avatar = json::readChannelAvatar(object);
  fields.imageUrl.emplace(std::move(avatar.imageUrl));
  fields.imageJson.emplace(std::move(avatar.imageJson));
}

ChannelData::Fields ServiceReader::readChannelFields(const Object& object,
                                                     const std::string& channelId) const {
  ChannelData::Fields fields{.externalId = channelId};
  readChannelFields(object, fields);
  return fields;
}

data::ChannelOwnerProfile ServiceReader::readOwnerProfileJson(const Object& object) {
  data::ChannelOwnerProfile profile;
  read(object, "name", profile.name);
  read(object, "businessName", profile.businessName);
  read(object, "emailAddress", profile.emailAddress);
  read(object, "secondaryEmailAddress", profile.secondaryEmailAddress);
  read(object, "phoneNumber", profile.phoneNumber);
  if (const auto member = object.find("address")) {
    const auto address = member->asObject();
    read(address, "street", profile.street);
    read(address, "city", profile.city);
    read(address, "region", profile.region);
    read(address, "postalCode", profile.postalCode);
    read(address, "country", profile.country);
  }
  return profile;
}

// Posts.

void ServiceReader::readPostText(const Object& object, const PostText& defaults,
                                 ChannelPost::Fields& post) {
  const auto text = [&](const char* key, const std::optional<std::string>& otherwise) {
    const auto given = object.getOptionalString(key);
    return given ? given : otherwise;
  };
  if (const auto title = text("title", defaults.title)) post.title = title;
  post.content = text("content", defaults.content);
  if (const auto images = json::readPostImages(text("image", defaults.image))) {
    post.imageJson = images;
  }
}

ChannelPost::Fields ServiceReader::readPost(const std::string& channelId, const Object& object,
                                            const PostText& defaults) {
  ChannelPost::Fields post(channelId, usableId(object), timeOf(object, "timePosted"));
  readPostMembers(object, defaults, post);
  if (!post.content) {
    YUL_LOG(2) << messengerName << ": No content for post " << post.externalId;
    throw json_error("No content for post");
  }
  const auto timeUpdated = countOf(object, "timeUpdated").value_or(0);
  post.timeUpdated = timeUpdated ? timeUpdated : post.timePosted;
  post.isFlagged = object.getOptionalBool("flagged").value_or(false);
  for (auto* count :
       {&post.commentCount, &post.readCount, &post.likeCount, &post.activeConversationsCount}) {
    *count = count->value_or(0);
  }
  for (auto* flag : {&post.isRead, &post.isLiked}) *flag = flag->value_or(false);
  return post;
}

ChannelPost::Fields ServiceReader::readPostUpdate(const Object& object) {
  ChannelPost::Fields post(object.get("channelId").asString(), usableId(object),
                           timeOf(object, "timePosted"));
  post.timeUpdated = timeOf(object, "timeUpdated");
  readPostMembers(object, {}, post);
  return post;
}

// Comments.

data::ChannelComment::Fields ServiceReader::parseComment(const Object& object) const {
  const auto parentTimePosted = object.getOptionalUint64("parentTimePosted");
  auto parentId = object.getOptionalString("parentId");
  if (parentId && parentTimePosted) parentId = usableId(object, "parentId");
  data::ChannelComment::Fields comment(ChannelExternalUri(object.get("channelId").asString()),
                                       usableId(object), object.get("timePosted").asUint64(),
                                       parentId, parentTimePosted);
  comment.postExternalId = object.get("feedId").asString();
  comment.content = object.get("content").asString();
  comment.timeUpdated = object.getOptionalUint64("timeUpdated").value_or(comment.timePosted);
  comment.displayName = object.getOptionalString("displayName");
  comment.byOwner = object.getOptionalBool("byOwner").value_or(false);
  comment.isFlagged = object.getOptionalBool("flagged").value_or(false);
  comment.flagIgnoredByOwner = object.getOptionalBool("flagIgnoredByOwner");
  comment.flagCount = countOf(object, "flagCount");
  comment.commentCount = countOf(object, "commentCount").value_or(0);
  comment.commenterBlocked = object.getOptionalBool("commenterBlocked");
  comment.activeCommentersCount = countOf(object, "activeCommentersCount");
  if (const auto regId = object.getOptionalInt64FromString("regId")) {
    comment.userUri = commenterUri(*regId);
  }
  // A known user has his avatar here.
  if (!comment.userUri || comment.userUri->second()) {
    comment.avatarJson = json::readCommentAvatars(object);
  }
  return comment;
}

protocol::AnyUserUri ServiceReader::commenterUri(std::int64_t registrationId) const try {
  if (core_.profile->registrationId == registrationId) return protocol::UserUri(0);
  return kmx::data::User::find(core_.db, {.regId = registrationId}).uri();
} catch (const db_error& e) {
  YUL_LOG(6) << messengerName << ": Unable to find registrationId=" << registrationId << ": "
             << e.what();
  return protocol::UserRegIdUri(registrationId);
}

}  // namespace kmx::channels
