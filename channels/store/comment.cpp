/*
 * Models a comment on a channel post, writes it as JSON and keeps nested comments in the
 * ChannelComments table. A comment is named by its sequence, built from its posting time and
 * external id and, for a nested one, those of its parent. The sequence isn't stored: it is rebuilt
 * from the columns whenever a row is read. Storing a comment can also trim its siblings to the
 * newest few, using the same order of time and external id by which pages are read. List ids join
 * channel, post and optional comment into one text, and are taken apart again by the matching
 * parser.
 */
#include "channels/store/comment.h"

#include <algorithm>

#include "channels/store/channel_data.h"
#include "ports/ui/message_sender.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelComment";

void check(const std::string& externalId) {
  if (!isValidExternalId(externalId)) throw invalid_external_id(externalId);
}

}  // namespace

// A comment counts as nested only if both the parent's id and its time are given; with one of them
// missing it gets the sequence of a top-level comment. The update time starts out equal to the
// posting time.
ChannelComment::Fields::Fields(ChannelExternalUri channel, std::string externalId,
                               std::uint64_t timePosted,
                               std::optional<std::string> parentExternalId,
                               std::optional<std::uint64_t> parentTimePosted)
    : channel(std::move(channel)),
      externalId(std::move(externalId)),
      timePosted(timePosted),
      timeUpdated(timePosted),
      parentExternalId(std::move(parentExternalId)),
      parentTimePosted(parentTimePosted) {
  // The parameter of the same name has been moved from by now, so the member must be named through
  // this.
  check(this->externalId);
  prv_makeSequences();
  // parentSequence is set only when both parts of the parent are present, so the id can be
  // dereferenced here.
  if (parentSequence) check(*this->parentExternalId);
}

// The reverse way: the text is kept as given, and the id, time and parent are taken out of it.
// Text that doesn't parse throws invalid_sequence, while one that parses but holds a bad id throws
// invalid_external_id.
ChannelComment::Fields::Fields(const std::string& sequence) : sequence(sequence) {
  auto key = parseCommentSequence(sequence);
  if (!key) throw invalid_sequence(sequence);
  check(key->externalId);
  externalId = std::move(key->externalId);
  timePosted = timeUpdated = key->timePosted;
  if (key->parent) {
    check(key->parent->externalId);
    parentExternalId = std::move(key->parent->externalId);
    parentTimePosted = key->parent->timePosted;
  }
}

void ChannelComment::Fields::prv_makeSequences() {
  if (parentExternalId && parentTimePosted) {
    sequence = makeSequence(*parentTimePosted, *parentExternalId, timePosted, externalId);
    // Built just as the parent builds its own sequence in the other branch, so the two are equal.
    // With a parent "a" posted at 5, both are makeSequence(5, "a", true), and a child can be
    // matched to its parent by comparing texts.
    parentSequence = makeSequence(*parentTimePosted, *parentExternalId, true);
  } else {
    sequence = makeSequence(timePosted, externalId, true);
  }
}

// Counts and times go through the quoted variants and so arrive as JSON strings; a switch to plain
// numbers would change their type for whoever reads them. The channel and post aren't written
// here.
void ChannelComment::Fields::toJson(JsonWriter& element) const {
  element.add("id", sequence)
      .add("externalId", externalId)
      .add("content", content)
      .addOptional("displayName", displayName);
  // Already JSON text, so it goes in unescaped and has to be a complete value.
  if (avatarJson) element.addRaw("avatars", *avatarJson);
  if (userUri) element.add("userUri", userUri->text());
  element.add("byOwner", byOwner)
      .add("flagged", isFlagged)
      .addOptional("flagIgnoredByOwner", flagIgnoredByOwner)
      .addOptional("isBlocked", commenterBlocked)
      .addOptionalQuoted("flagCount", flagCount)
      .addQuoted("commentCount", commentCount)
      .addOptionalQuoted("activeCommentersCount", activeCommentersCount)
      .addQuoted("timePosted", timePosted)
      .addQuoted("timeUpdated", timeUpdated);
}

void ChannelComment::Fields::flaggedToJson(JsonWriter& element) const {
  element.add("id", sequence).add("flagged", isFlagged);
}

// Adds the two fields that toJson leaves out, for receivers that can't tell the post from the
// context.
void ChannelComment::toJsonWithPost(const std::string& postId, const Fields& fields,
                                    JsonWriter& element) {
  element.add("postId", postId).add("channelUri", fields.channel.text());
  fields.toJson(element);
}

std::ostream& operator<<(std::ostream& out, const ChannelComment& comment) {
  return out << className << "[ext=" << comment.fields.externalId << " seq=\""
             << comment.fields.sequence << "\"]";
}

// Stores the comment on construction. The checks for a parent and for an empty user URI come
// first, so a refused comment doesn't reach the table.
ChannelComment::ChannelComment(MasterDb& db, const Fields& given,
                               std::optional<std::uint32_t> maxNested)
    : fields(given) {
  if (!fields.parentExternalId || !fields.parentTimePosted) {
    YUL_LOG(2) << className << ": Only nested comment can be stored in the database";
    throw invalid_nested_comment(fields.sequence);
  }
  channelDataId = ChannelData::getId(db, fields.channel.value());
  // A comment without a user URI is fine; one that is present but empty is not.
  if (fields.userUri && fields.userUri->empty()) {
    throw yul::db::db_error("ChannelComment userUri can't be empty");
  }
  // If a row conflicts on a unique key, it is replaced whole and not merged, so columns that this
  // object leaves unset don't keep their old values.
  Insert(db, "ChannelComments")
      .orReplace()
      .put("ExternalId", fields.externalId)
      .put("PostExternalId", fields.postExternalId)
      .put("ChannelDataId", channelDataId)
      .put("TimePosted", fields.timePosted)
      .put("TimeUpdated", fields.timeUpdated)
      .put("ParentExternalId", fields.parentExternalId)
      .put("ParentTimePosted", fields.parentTimePosted)
      .put("Content", fields.content)
      .put("DisplayName", fields.displayName)
      .put("ByOwner", fields.byOwner)
      .put("AvatarJson", fields.avatarJson)
      .put("UserUri", textOf(fields.userUri))
      .put("IsFlagged", fields.isFlagged)
      .put("CommenterBlocked", fields.commenterBlocked)
      .put("FlagIgnoredByOwner", fields.flagIgnoredByOwner)
      .put("FlagCount", fields.flagCount)
      .put("CommentCount", fields.commentCount)
      .put("ActiveCommentersCount", fields.activeCommentersCount)
      .run();
  // Trims after the insert, so the new comment counts as well. With a limit of 3 and comments from
  // the times 1, 2 and 3, adding one from 4 removes that from 1; adding one from 0 removes the new
  // comment itself. A failed trim doesn't undo the insert.
  if (maxNested) {
    trimNested(db, *channelDataId, fields.postExternalId, *fields.parentExternalId, *maxNested);
  }
}

// Removes the replies to one comment under one post. Unlike trimNested it doesn't wrap the query,
// so a database error reaches the caller.
void ChannelComment::removeNested(MasterDb& db, const std::string& channelExternalId,
                                  const std::string& postExternalId,
                                  const std::string& parentExternalId) {
  Query(db,
        "delete from ChannelComments where ChannelDataId = @channelDataId"
        " and PostExternalId = @postExternalId and ParentExternalId = @parentExternalId")
      .bind("@channelDataId", ChannelData::getId(db, channelExternalId))
      .bind("@postExternalId", postExternalId)
      .bind("@parentExternalId", parentExternalId)
      .run();
}

bool ChannelComment::trimNested(MasterDb& db, std::int64_t channelDataId,
                                const std::string& postExternalId,
                                const std::string& parentExternalId, std::uint32_t maxCount) {
  const auto text = ": Error removing _nested_ comments older than the top " +
                    std::to_string(maxCount) +
                    " for channel rowId=" + std::to_string(channelDataId) +
                    " postId=" + postExternalId + " parentCommentId=" + parentExternalId + ": ";
  return succeeds(
      className, text,
      [&] {
        // SQLite accepts an offset only together with a limit, and -1 stands for no limit. The
        // inner query skips the newest maxCount and yields the rest: with a maximum of 2 and the
        // times 9, 7, 5 and 3, those from 5 and 3 go. A maximum of 0 removes all replies. The
        // external id settles equal times.
        Query(db,
              "delete from ChannelComments where ChannelCommentId in"
              " (select ChannelCommentId from ChannelComments where ChannelDataId = @channelDataId"
              " and PostExternalId = @postExternalId and ParentExternalId = @parentExternalId"
              " order by TimePosted desc, ExternalId desc limit -1 offset @maxCount)")
            .bind("@channelDataId", channelDataId)
            .bind("@postExternalId", postExternalId)
            .bind("@parentExternalId", parentExternalId)
            .bind("@maxCount", std::int64_t{maxCount})
            .run();
      },
      3);
}

// Reads by position, so the order has to match the select list in loadPage; a column added to one
// must be added at the same place in the other.
void ChannelComment::prv_read(Query& row) {
  std::optional<std::string> userUri;
  row >> fields.externalId >> fields.postExternalId >> channelDataId >> fields.timePosted >>
      fields.timeUpdated >> fields.parentExternalId >> fields.parentTimePosted >> fields.content >>
      fields.displayName >> fields.byOwner >> fields.avatarJson >> userUri >> fields.isFlagged >>
      fields.commenterBlocked >> fields.flagIgnoredByOwner >> fields.flagCount >>
      fields.commentCount >> fields.activeCommentersCount;
  fields.userUri = parseUserUri(userUri);
  // Must come after the ids and times are read, as the sequences are built from them.
  fields.prv_makeSequences();
}

bool ChannelComment::loadPage(MasterDb& db, const std::string& channelExternalId,
                              const std::string& postExternalId,
                              const std::string& parentExternalId,
                              const std::optional<PostKey>& from, bool ascending,
                              std::uint64_t limit, std::vector<ChannelComment>& comments,
                              kmxds::SendArgs* args) {
  // Cleared outside the guarded part, so results of an earlier call don't survive a failure.
  comments.clear();
  return succeeds(className, ": Error retrieving ChannelComments: ", [&] {
    db::SqlText sql =
        Sql("select C.ExternalId, C.PostExternalId, C.ChannelDataId, C.TimePosted, C.TimeUpdated,"
            " C.ParentExternalId, C.ParentTimePosted, C.Content, C.DisplayName, C.ByOwner,"
            " C.AvatarJson, C.UserUri, C.IsFlagged, C.CommenterBlocked, C.FlagIgnoredByOwner,"
            " C.FlagCount, C.CommentCount, C.ActiveCommentersCount from ChannelComments C"
            " join ChannelData D on C.ChannelDataId = D.ChannelDataId"
            " where D.ExternalId = @channelExternalId and C.ParentExternalId = @parentExternalId"
            " and C.PostExternalId = @postExternalId");
    // Compares the pair as a whole, time first and id second, and includes the starting comment.
    // From (5, "b") among (5, "a"), (5, "b") and (6, "a"), ascending yields the last two and
    // descending the first two, beginning with (5, "b").
    if (from) {
      sql += ascending ? Sql(" and (C.TimePosted, C.ExternalId) >= (@timestamp, @externalId)")
                       : Sql(" and (C.TimePosted, C.ExternalId) <= (@timestamp, @externalId)");
    }
    // Sorts by the same pair as the comparison above. If the two differed, comments posted at the
    // same time could be skipped or repeated between pages.
    sql += ascending ? Sql(" order by C.TimePosted, C.ExternalId limit @limit")
                     : Sql(" order by C.TimePosted desc, C.ExternalId desc limit @limit");
    Query rows(db, sql);
    rows.bind("@channelExternalId", channelExternalId)
        .bind("@parentExternalId", parentExternalId)
        .bind("@postExternalId", postExternalId)
        .bind("@limit", limit);
    // These parameters are in the text only when a start was given, so they are bound under the
    // same condition.
    if (from) rows.bind("@timestamp", from->timePosted).bind("@externalId", from->externalId);
    while (rows.next()) comments.emplace_back(ChannelComment()).prv_read(rows);
    // The bounds are the smallest and largest sequence as text, searched for and not taken from
    // the ends of the page, whose order depends on the direction. An empty page leaves args as
    // they were.
    if (args && !comments.empty()) {
      const auto [first, last] = std::minmax_element(
          comments.begin(), comments.end(),
          [](const auto& a, const auto& b) { return a.fields.sequence < b.fields.sequence; });
      args->minId = first->fields.sequence;
      args->maxId = last->fields.sequence;
    }
    YUL_LOG(6) << className << ": Returning " << comments.size() << " cached ChannelComments";
  });
}

// Joins the parts with single spaces, so a post "p" and a comment "c" give the channel's URI, then
// p, then c. Since parseListId splits at whitespace, no part may contain any.
std::string ChannelComment::makeListId(const std::string& channelExternalId,
                                       const std::string& postExternalId,
                                       const std::optional<std::string>& commentExternalId) {
  auto id = ChannelExternalUri(channelExternalId).text() + ' ' + postExternalId;
  if (commentExternalId) (id += ' ') += *commentExternalId;
  return id;
}

// The outputs are assigned only after the number of parts and the channel URI have been accepted,
// so on false they keep their old values.
bool ChannelComment::parseListId(const std::string& listId, std::string& channelExternalId,
                                 std::string& postExternalId,
                                 std::optional<std::string>& commentExternalId) try {
  std::vector<std::string> parts;
  for (std::size_t begin = 0, end = 0; end != listId.npos; begin = end + 1) {
    end = listId.find_first_of(" \t\n\v\f\r", begin);
    // The first test catches leading or doubled whitespace, the second an empty text or trailing
    // whitespace. For "a b " the last round begins at 4, which is the length, and the text is
    // refused.
    if (end == begin || begin == listId.size()) return false;
    // In the last round end is npos, and substr cuts the excessive length down to what remains.
    parts.push_back(listId.substr(begin, end - begin));
  }
  if (parts.size() != 2 && parts.size() != 3) return false;
  // Parsed before anything is assigned, because a malformed URI throws here and is turned into
  // false below.
  channelExternalId = ChannelExternalUri::parse(parts[0]).value();
  postExternalId = parts[1];
  commentExternalId = parts.size() == 3 ? std::optional(parts[2]) : std::nullopt;
  return true;
} catch (const protocol::invalid_uri&) {
  return false;
}

}  // namespace kmx::channels::data
