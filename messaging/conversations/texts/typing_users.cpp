#include "messaging/conversations/texts/typing_users.h"

#include <span>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/io/async_loop.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"

namespace kmx::core {

using kmxds::ListMessage;

namespace {

constexpr std::string_view className = "kmx::core::TypingUsers";

void logChange(const TypingUsers::Element& element, const char* change) {
  YUL_LOG(6) << className << ": [" << element.conversation << ", " << element.user << "] "
             << change;
}

kmxds::SendArgs answerTo(const data::ListRequest& request) {
  return {.destination = request.source, .cookie = request.cookie};
}

}  // namespace

void TypingUsers::Element::toJson(data::JsonWriter& element) const {
  element.add("conversationUri", conversation.text()).add("userUri", user.text());
}

bool operator<(const TypingUsers::Element& a, const TypingUsers::Element& b) {
  return std::tie(a.conversation.text(), a.user.text()) <
         std::tie(b.conversation.text(), b.user.text());
}

TypingUsers::TypingUsers(yul::io::AsyncLoop& loop, kmxds::MessageSender& ui,
                         std::chrono::seconds expiryTime)
    : loop_(loop), ui_(ui), expiryTime_(expiryTime) {}

TypingUsers::~TypingUsers() {
  for (const auto& entry : entries_) entry.second->cancel();
}

void TypingUsers::update(const Element& element, bool typing) {
  if (!typing) return prv_remove(element, "stopped typing");
  const auto former = std::exchange(
      entries_[element], loop_.schedule([this, element] { prv_remove(element, "timed out"); },
                                        "typing expiry", expiryTime_));
  logChange(element, former ? "still typing" : "started typing");
  if (former) return former->cancel();
  sendList(ui_, ListMessage::listAdd, kmxds::list::typingUser, std::span(&element, 1));
}

void TypingUsers::prv_remove(const Element& element, const char* reason) {
  logChange(element, reason);
  const auto entry = entries_.extract(element);
  if (!entry) return;
  entry.mapped()->cancel();
  sendList(ui_, ListMessage::listRemove, kmxds::list::typingUser, std::span(&element, 1));
}

void TypingUsers::listAll(const data::ListRequest& request) {
  std::vector<Element> all;
  for (const auto& entry : entries_) all.push_back(entry.first);
  sendList(ui_, ListMessage::listAll, kmxds::list::typingUser, all, answerTo(request));
}

void TypingUsers::listElements(const data::ListRequest& request,
                               const yul::json::parser::Array& elements) {
  std::vector<Element> found;
  for (const auto& node : elements) {
    try {
      const auto object = node.asObject();
      Element element{object.get("conversationUri").as<data::ConversationUri>(),
                      object.get("userUri").as<data::UserUri>()};
      if (entries_.contains(element)) {
        found.push_back(std::move(element));
      } else {
        YUL_LOG(5) << className << ": Object not found; ignoring JSON object=" << object;
      }
    } catch (const yul::json::parser::exception& e) {
      YUL_LOG(3) << className << ": Failed to interpret JSON array element as Object: " << e.what()
                 << "; ignoring JSON array element=" << node << " from array=" << elements;
    }
  }
  sendList(ui_, ListMessage::listElements, kmxds::list::typingUser, found, answerTo(request));
}

}  // namespace kmx::core
