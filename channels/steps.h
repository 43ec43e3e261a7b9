#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "channels/store/record.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "ports/ui/message_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/response.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/master_db.h"
#include "ui_service/ui_messenger/ui_request.h"

// The words and small steps that all sources of the channels engine use. Not for others.
namespace kmx::channels {

using core::UiRequest;
using data::JsonReader;
using data::JsonWriter;
using kmx::data::not_found;
using kmxds::Emittable;
using kmxds::SendArgs;
using protocol::ChannelExternalUri;
using yul::db::db_error;
using yul::db::Transaction;
using yul::http::loggedUrl;
using yul::http::Response;
using yul::string::printed;
using JsonArray = yul::json::parser::Array;
using json_error = yul::json::parser::exception;
using enum kmxds::ListMessage::type;

// All concerns of the messenger log under its name.
inline constexpr char messengerName[] = "kmx::channels::ChannelMessenger";

// The service's own channel.
inline constexpr char kmxChannelExternalId[] = "C00124E76";

// The lists of the user interface that are about channels.
namespace list {
inline constexpr char channel[] = "channel";
inline constexpr char channelCategory[] = "channelCategory";
inline constexpr char channelConversation[] = "channelConversation";
inline constexpr char channelInvitation[] = "channelInvitation";
inline constexpr char channelNotification[] = "channelNotification";
inline constexpr char channelPost[] = "channelPost";  // a channel's, in parts
inline constexpr char channelPostComment[] = "channelPostComment";
inline constexpr char channelSearchQuery[] = "channelSearchQuery";
inline constexpr char channelStats[] = "channelStats";
inline constexpr char channelSubCategory[] = "channelSubCategory";
inline constexpr char comment[] = "comment";  // single ones
inline constexpr char featuredChannel[] = "featuredChannel";
inline constexpr char featuredPost[] = "featuredPost";
inline constexpr char flaggedChannelPost[] = "flaggedChannelPost";
inline constexpr char flaggedChannelPostComment[] = "flaggedChannelPostComment";
inline constexpr char localChannel[] = "localChannel";
inline constexpr char pendingPost[] = "pendingPost";
inline constexpr char post[] = "post";  // single ones
inline constexpr char postImage[] = "postImage";
inline constexpr char recentChannelPosts[] = "recentChannelPosts";
inline constexpr char recommendedChannel[] = "recommendedChannel";
inline constexpr char searchedChannel[] = "searchedChannel";
inline constexpr char searchedChannelSubscriber[] = "searchedChannelSubscriber";
inline constexpr char sharedChannelPostImage[] = "sharedChannelPostImage";
}  // namespace list

// What the body of the service's 403 or 404 says.
namespace code {
inline constexpr std::uint32_t channelGone = 1001;
inline constexpr std::uint32_t ownerGone = 1006;
inline constexpr std::uint32_t privateChannelLimit = 1008;
inline constexpr std::uint32_t postGone = 1401;
inline constexpr std::uint32_t blocked = 1502;
inline constexpr std::uint32_t commentGone = 1601;
}  // namespace code

// These log a body that can't be read, and then give nothing.
std::optional<std::uint32_t> notFoundCode(const std::string& entity);
std::optional<std::uint32_t> forbiddenCode(const std::string& entity, int logLevel);

// For the user interface: "AuthorizationFailure" for a 401, else the given code.
const char* failureOf(const Response& response, const char* other);

// A channel's external id, from its URI in a member, and back.
std::string channelIdOf(const JsonReader& object, const char* key = "channelUri");
std::string uriOf(const std::string& channelId);

// To the client that asked, with its cookie.
SendArgs replyTo(const UiRequest& request);
// For a list that the interface has in part: all that there is at one place.
SendArgs at(const std::string& sequence, SendArgs args);
// The same answer without bounds.
SendArgs unbounded(SendArgs args);

// The text of a JSON object with the members that a function writes.
template <class Write>
std::string jsonText(Write&& write) {
  std::string text;
  {
    JsonWriter object(text);
    write(object);
  }
  return text;
}

// The members that change of an element: {key: id, member: value}.
template <class T>
std::string changeOf(const char* key, const std::string& id, const char* member, const T& value) {
  return jsonText([&](JsonWriter& element) { element.add(key, id).add(member, value); });
}

// As kmxds::sendList.
template <class Element>
void sendOne(kmxds::MessageSender& ui, kmxds::ListMessage::type kind, std::string_view listType,
             const Element& element, const SendArgs& args = {}) {
  kmxds::sendList(ui, kind, listType, std::span(&element, 1), args);
}
void sendNone(kmxds::MessageSender& ui, kmxds::ListMessage::type kind, std::string_view listType,
              const SendArgs& args);

// How the log tells of an element that is left out: the error's text stands between the two.
struct Skipping {
  void log(const std::exception& error) const;

  const char* before = ": Invalid element=";
  const char* after = "; ignoring";
  int level = 3;
};
struct Skippings {
  Skipping unreadable = {}, unloadable = {};
};
// Takes the elements of a request one by one. One that can't be read or looked up is left out.
void forEachObject(const JsonArray& elements, const std::function<void(const JsonReader&)>& take,
                   const Skippings& skippings = {});

// A request of the user interface for posts or comments, of which some are fetched from the
// service. Each of those is an answer of its own; when all fail, an empty one ends the request.
class ElementBatch {
 public:
  ElementBatch(kmxds::MessageSender& ui, const char* listType, SendArgs args)
      : ui_(ui), listType_(listType), args_(std::move(args)) {}

  void onRequested() { ++pendingRequests_; }
  void onFailed() {
    if (--pendingRequests_ == 0) sendNone(ui_, listElements, listType_, args_);
  }
  void send(const auto& elements) const {
    if (std::size(elements) || !pendingRequests_) {
      sendList(ui_, listElements, listType_, elements, args_);
    }
  }

 private:
  kmxds::MessageSender& ui_;
  const char* const listType_;
  const SendArgs args_;
  std::uint32_t pendingRequests_ = 0;
};

// The service writes ids in any case.
bool isSameId(const std::string& a, const std::string& b);
inline std::uint64_t atLeastZero(std::int64_t count) { return count < 0 ? 0 : count; }
// An optional member that counts something.
std::optional<std::uint64_t> countOf(const JsonReader& object, const char* key);

// For the log. Of what may hold people's words or secrets it shows only the size.
std::string inQuotes(const std::string& text);
std::string sizeOf(const std::string& text);
std::string sizeOf(const yul::json::parser::Place& value);

}  // namespace kmx::channels
