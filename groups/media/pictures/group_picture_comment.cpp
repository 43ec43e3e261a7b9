/*
 * Reads a comment out of its stored record and writes it as JSON for the lists of the user
 * interface. The record's key holds the time and the author, its text what was said; the sender's
 * URI has to be found by the caller.
 */
#include "groups/media/pictures/group_picture_comment.h"

#include <ostream>

#include "groups/common/record_names.h"
#include "groups/storage/records/record.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx::data {

std::optional<GroupPictureComment> GroupPictureComment::fromRecord(utils::Uri senderUri,
                                                                   const database::Record& record) {
  constexpr char here[] = "KGX::data::GroupPictureComment::fromRecord: ";
  // The slash parts the time in hexadecimal from the author's pin: "18c/..." gives the time 396.
  const auto slash = record.key.find('/');
  if (!record.text()) {
    YUL_LOG(2) << here << "bad record type";
    return {};
  }
  if (slash == record.key.npos) {
    YUL_LOG(2) << here << "bad record key: " << utils::escape(record.key);
    return {};
  }
  const std::uint64_t time = utils::hexToUint64(record.key.substr(0, slash));
  const Pin author = utils::pin::fromString(record.key.substr(slash + 1));
  return GroupPictureComment{keys::message(time, author), time, std::move(senderUri),
                             *record.text()};
}

// Whole seconds go out, so 5999 milliseconds become 5. A like has no field of its own and is known
// by the last character of its text.
void GroupPictureComment::toJson(JsonWriter& element) const {
  element.addQuoted("timestamp", timestamp / 1000)
      .add("senderUri", senderUri.text())
      .add("messageId", id)
      .add("message", text)
      .add("isFavourite", text.ends_with(zeroWidthSpace));
}

std::ostream& operator<<(std::ostream& out, const GroupPictureComment& comment) {
  return out << "GroupPictureComment(id=" << comment.id << " time=" << comment.timestamp << ')';
}

}  // namespace kgx::data
