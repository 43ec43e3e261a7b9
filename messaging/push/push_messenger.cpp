/*
 * Routes pushed JSON documents to the part of the messenger that handles them. receive() parses
 * the text, picks one of two tables by whether the document has a "content", and looks up the name
 * of the first member there; the function found gets the neighbours and the document. What is
 * empty, unsupported or malformed ends in the log, which shows the id and the size in place of the
 * text.
 */
#include "messaging/push/push_messenger.h"

#include <array>
#include <unordered_map>

#include "ads/ads.h"
#include "channels/messenger/channel_messenger.h"
#include "channels/messenger/service/pushes.h"
#include "messaging/system_messages/system_message_receiver.h"
#include "messaging/users/user_manager.h"
#include "runtime/guarded.h"
#include "runtime/json/reader.h"
#include "services/policy/intersect_messenger.h"

namespace kmx::push {
namespace {

constexpr auto name = "kmx::push::PushMessenger";
using Core = PushMessenger::Neighbours;
using Document = yul::json::parser::Object;
using Receiver = void (*)(const Core& core, const Document& document);
using Table = std::unordered_map<std::string_view, Receiver>;

void toChannels(const Core& core, const Document& document) {
  core.channels.pushes->onPushMessage(document);
}

// Every document that a server pushes, by the name of its first member, and who takes it.
const Table documents = {
    {"adTermination", [](auto& core, auto& document) { core.ads.onPushMessage(document); }},
    {"Feed", toChannels},
    {"Channel", toChannels},
    {"ChannelRecommendation", toChannels},
    {"Comment", toChannels},
    {"ReportedComment", toChannels},
    {"ReportedFeed", toChannels},
};

// The same for documents with a "content", by the name of its first member.
const Table contents = {
    {"systemMessage",
     [](auto& core, auto& document) { core.systemMessages.receivePush(document); }},
    {"intersectNotification",
     [](auto& core, auto& document) {
       if (core.policies) core.policies->handleNotification(document);
     }},
    {"outerCircleNotification", [](auto& core, auto&) { core.users.markBlockedUsersListNeeded(); }},
};

}  // namespace

PushMessenger::PushMessenger(Neighbours neighbours) : core_(std::move(neighbours)) {}

bool PushMessenger::isPushContentType(const std::string& contentType) {
  constexpr std::array types = {"CH_DATA", "AD_DATA", "A2P", "ZDRS", "OUTERCIRCLE"};
  return std::find(types.begin(), types.end(), contentType) != types.end();
}

void PushMessenger::receive(const std::string& id, const std::string& text) {
  const auto logged = "id=" + id + " size=" + std::to_string(text.size());  // in place of the text
  try {
    const Document document(text);
    YUL_LOG(7) << name << ": pushData=" << logged;
    if (!document.size()) {
      YUL_LOG(4) << name << ": Ignoring push message id=" << id << " with empty JSON.";
      return;
    }
    const auto content = document.find("content");
    // Only the first member's name decides. {"Feed":…} is looked up in documents, while
    // {"content":{"systemMessage":…}} is looked up in contents, as "systemMessage".
    const Table& table = content ? contents : documents;
    const Document selector = content ? content->asObject() : document;
    // An empty "content" has no first member to ask for, so it is treated like an unknown name.
    const auto entry = selector.size() ? table.find((*selector.begin()).key) : table.end();
    if (entry == table.end()) {
      YUL_LOG(4) << name << ": Ignoring unsupported push message\n " << logged;
    } else {
      // Passes the whole document, even if the name was found inside "content"; the receivers
      // expect the outer object.
      entry->second(core_, document);
    }
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(4) << name << ": Can't parse push message id=" << id << " as JSON: " << error.what()
               << '\n'
               << logged;
  } catch (const yul::fatal_error&) {
    // Must stay ahead of the general handler: a fatal error goes on to the caller instead of
    // ending in the log.
    throw;
  } catch (const std::exception& error) {
    YUL_LOG(2) << name << ": Failed to process push message id=" << id << ": " << error.what();
  }
}

}  // namespace kmx::push
