/*
 * Builds and parses the text keys of posts, comments, post tags and list places. Sequences are a
 * padded time, a blank and an id; an answer puts its parent's sequence in front of its own.
 * Parsing cuts at the first separator, so whatever follows belongs to the id until
 * parseCommentSequence cuts that again. Malformed text gives nullopt.
 */
#include "channels/store/sequence.h"

#include <algorithm>
#include <charconv>

#include "runtime/text/uri.h"

namespace kmx::channels::data {

namespace {

// These are minimum widths: text order matches numeric order only among numbers that fit.
constexpr std::size_t timeDigits = 15, indexDigits = 10;

// The min keeps the unsigned subtraction from wrapping around: 11 digits at width 10 get 0 zeros.
std::string padded(std::uint64_t number, std::size_t width) {
  const auto digits = std::to_string(number);
  return std::string(width - std::min(width, digits.size()), '0') + digits;
}

// from_chars takes no sign or leading blank for an unsigned number and reports overflow. `stop ==
// end` rejects a tail, as in "12a".
std::optional<std::uint64_t> parseNumber(std::string_view text) {
  std::uint64_t number;
  const auto end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  return error == std::errc() && stop == end ? std::optional(number) : std::nullopt;
}

// The text up to a separator, and what is behind it; both hold something.
std::optional<std::pair<std::string_view, std::string_view>> split(std::string_view text, char at) {
  const auto place = text.find(at);
  if (place == text.npos || place == 0 || place + 1 == text.size()) return std::nullopt;
  return std::pair(text.substr(0, place), text.substr(place + 1));
}

}  // namespace

std::string makeSequence(std::uint64_t timePosted, std::string_view externalId, bool terminated) {
  auto sequence = padded(timePosted, timeDigits);
  (sequence += ' ') += externalId;
  if (terminated) sequence += ';';
  return sequence;
}

std::string makeSequence(std::uint64_t parentTimePosted, std::string_view parentExternalId,
                         std::uint64_t timePosted, std::string_view externalId, bool terminated) {
  return makeSequence(parentTimePosted, parentExternalId) + ' ' +
         makeSequence(timePosted, externalId, terminated);
}

std::optional<PostKey> parseSequence(std::string_view sequence, bool stripTerminator) {
  if (stripTerminator && sequence.ends_with(';')) sequence.remove_suffix(1);
  const auto parts = split(sequence, ' ');
  const auto time = parts ? parseNumber(parts->first) : std::nullopt;
  if (!time) return std::nullopt;
  return PostKey{*time, std::string(parts->second)};
}

// "1 p 42 abc;" loses its ';' and is first read as time 1 with the id "p 42 abc". Its blank shows
// that this is an answer: "42 abc" becomes the key itself, and 1 with "p" its parent.
std::optional<CommentKey> parseCommentSequence(std::string_view sequence, bool stripTerminator) {
  if (stripTerminator && sequence.ends_with(';')) sequence.remove_suffix(1);
  const auto own = parseSequence(sequence);
  if (!own) return std::nullopt;
  const auto idEnd = own->externalId.find(' ');
  if (idEnd == std::string::npos) return CommentKey{*own, std::nullopt};
  const auto answer = parseSequence(std::string_view(own->externalId).substr(idEnd + 1));
  // idEnd is 0 after two blanks in a row, which leave the parent without an id. Another blank in
  // the answer's id would be a fifth part.
  if (!answer || idEnd == 0 || answer->externalId.find(' ') != std::string::npos) {
    return std::nullopt;
  }
  return CommentKey{*answer, PostKey{own->timePosted, own->externalId.substr(0, idEnd)}};
}

std::string makePostTagId(const std::string& channelExternalId, const std::string& postExternalId) {
  return yul::string::uri::encode(channelExternalId + '_' + postExternalId);
}

// Splits the text as it stands, without percent-decoding.
std::optional<std::pair<std::string, std::string>> splitPostTagId(std::string_view tagId) {
  const auto parts = split(tagId, '_');
  if (!parts) return std::nullopt;
  return std::pair(std::string(parts->first), std::string(parts->second));
}

std::string makeIndexKey(std::uint64_t position) { return padded(position, indexDigits); }

std::optional<std::uint64_t> parseIndexKey(std::string_view key) { return parseNumber(key); }

}  // namespace kmx::channels::data
