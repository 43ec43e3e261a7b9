#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// The texts under which the user interface knows posts, comments and places in a list.
namespace kmx::channels::data {

// A post's or comment's place among its siblings.
struct PostKey {
  std::uint64_t timePosted = 0;
  std::string externalId = {};
};
struct CommentKey : PostKey {
  std::optional<PostKey> parent;  // of an answer to a comment
};

// The time in at least 15 digits, a blank and the external id: as texts, the sequences of siblings
// sort by time. A post's sequence ends there, a comment's with ';'; an answer's begins with the
// time and id of the comment that it answers.
std::string makeSequence(std::uint64_t timePosted, std::string_view externalId,
                         bool terminated = false);
std::string makeSequence(std::uint64_t parentTimePosted, std::string_view parentExternalId,
                         std::uint64_t timePosted, std::string_view externalId,
                         bool terminated = true);

// Nothing for a text that is no sequence. Without stripping, a ';' counts as a part of the id.
std::optional<PostKey> parseSequence(std::string_view sequence, bool stripTerminator = false);
std::optional<CommentKey> parseCommentSequence(std::string_view sequence,
                                               bool stripTerminator = true);

// How the tag service knows a post: both ids with '_' between them, percent-encoded.
std::string makePostTagId(const std::string& channelExternalId, const std::string& postExternalId);
// The parts before and behind the first '_'. Ids may hold one, too: who knows the post's id looks
// for that at the end.
std::optional<std::pair<std::string, std::string>> splitPostTagId(std::string_view tagId);

// A place in a list that the interface has in part: at least 10 digits.
std::string makeIndexKey(std::uint64_t position);
std::optional<std::uint64_t> parseIndexKey(std::string_view key);

}  // namespace kmx::channels::data
