#include "groups/storage/records/group_picture.h"

#include <ostream>

#include "groups/common/text.h"
#include "groups/storage/database_manager.h"
#include "runtime/json/writer.h"

namespace kgx::data {

std::uint64_t PictureId::timeOf(std::string_view key) {
  const auto time = utils::toNumberOr<std::uint64_t>(key, 0);
  return std::to_string(time) == key ? time : 0;
}

std::optional<PictureId> GroupPicture::parseUri(const std::string& text) {
  const auto uri = utils::Uri::parseOrNone(text);
  if (uri.type() != utils::Uri::Type::GroupPicture) return {};
  const std::string value = uri.getValue();
  const auto gap = value.find('_');
  if (gap == value.npos || gap + 1 == value.size()) return {};
  return PictureId{utils::toNumberOr<std::uint32_t>(value.substr(0, gap), 0),
                   utils::toNumberOr<std::uint64_t>(value.substr(gap + 1), 0)};
}

bool GroupPicture::isPictureUpdated() const { return db->getNotification(getUri(), groupId); }

bool GroupPicture::isPictureCommentsUpdated() const {
  return db->getNotification(getUri() + unread::comment, groupId);
}

void GroupPicture::toJson(JsonWriter& element) const {
  element.add("picturePathThumbnail", picturePathThumbnail)
      .add("groupContactUri", groupContactUri.text())
      .add("contentType", "image/jpeg")
      .addQuoted("timestamp", timestamp / 1000 + refreshed)
      .add("uri", getUri())
      .add("isPictureUpdated", isPictureUpdated())
      .add("isPictureCommentsUpdated", isPictureCommentsUpdated());
  if (const auto comment = db->findLastCommentTimestamp(groupId, timestamp)) {
    element.addQuoted("lastCommentTimestamp", comment->time / 1000)
        .add("lastCommentText", comment->text)
        .add("lastCommentContactUri", comment->author.text());
  }
  element.add("favorite", favorite).addOptional("picturePathFullsize", picturePathFullsize);
  if (conversation && !conversation->empty()) {
    element.add("conversationUri",
                utils::constructConversationTag(groupId, *conversation, db->makeGetter()));
  }
  element.add("caption", caption);
}

std::ostream& operator<<(std::ostream& out, const GroupPicture& picture) {
  return out << "GroupPicture(uri=" << picture.getUri() << ')';
}

}  // namespace kgx::data
