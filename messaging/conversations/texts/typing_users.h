#pragma once

#include <chrono>
#include <map>
#include <memory>

#include "store/record.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io
namespace yul::json::parser {
class Array;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::core {

// Who is typing in which chat, for as long as he says so. Shown as the list "typingUser".
class TypingUsers {
 public:
  struct Element {
    void toJson(data::JsonWriter& element) const;
    friend bool operator<(const Element& a, const Element& b);

    data::ConversationUri conversation;
    data::UserUri user;
  };

  TypingUsers(yul::io::AsyncLoop& loop, kmxds::MessageSender& ui, std::chrono::seconds expiryTime);
  ~TypingUsers();
  TypingUsers(const TypingUsers&) = delete;
  TypingUsers& operator=(const TypingUsers&) = delete;

  void update(const Element& element, bool typing);

  // Requests of the user interface.
  void listAll(const data::ListRequest& request);
  void listElements(const data::ListRequest& request, const yul::json::parser::Array& elements);

 private:
  void prv_remove(const Element& element, const char* reason);

  yul::io::AsyncLoop& loop_;
  kmxds::MessageSender& ui_;
  const std::chrono::seconds expiryTime_;
  std::map<Element, std::shared_ptr<yul::io::TimerTask>> entries_;
};

}  // namespace kmx::core
