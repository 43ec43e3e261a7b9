#pragma once

#include <iterator>

#include "ports/ui/message_sender.h"
#include "runtime/json/writer.h"

namespace kmx::kmxds {

// An element of which only the key is sent, as when it is gone.
struct Emittable {
  explicit Emittable(std::int64_t id) : name("id"), value(std::to_string(id)) {}
  Emittable(std::string_view name, std::string value) : name(name), value(std::move(value)) {}
  template <class Uri>
  requires requires(const Uri& uri) { uri.text(); }
  Emittable(std::string_view name, const Uri& uri) : name(name), value(uri.text()) {}

  void toJson(yul::json::Object& element) const { element.add(name, value); }

  std::string_view name;
  std::string value;
};

// Writes the next element of a list that is being sent.
using WriteNext = std::function<void(yul::json::Array& elements)>;

// Cuts a list into messages and sends them together. Without elements, only the answers listAll,
// listElements and sparseElements are sent.
void sendElements(MessageSender& sender, ListMessage::type kind, std::string_view listType,
                  std::size_t count, const WriteNext& writeNext, const SendArgs& args);

// Sends records, keys, elements of a request, or elements that are JSON text already:
//
//   sendList(sender, ListMessage::listAdd, "user", users);
//   sendList(sender, ListMessage::listRemove, "message", std::array{Emittable(id)});
template <class Elements>
void sendList(MessageSender& sender, ListMessage::type kind, std::string_view listType,
              const Elements& elements, const SendArgs& args = {}) {
  auto next = std::begin(elements);
  const auto writeNext = [&next](yul::json::Array& list) {
    const auto& element = *next++;
    if constexpr (requires(yul::json::Object & object) { element.toJson(object); }) {
      auto object = list.addObject();
      element.toJson(object);
    } else if constexpr (yul::json::Writable<std::remove_cvref_t<decltype(element)>>) {
      list.add(element);
    } else {
      list.addRaw(element);
    }
  };
  sendElements(sender, kind, listType, std::size(elements), writeNext, args);
}

// Sends elements that have one member, such as those that are gone: ids, URIs or PINs.
//
//   sendKeys(sender, ListMessage::listRemove, "user", "uri", removedUsers);
template <class Keys>
void sendKeys(MessageSender& sender, ListMessage::type kind, std::string_view listType,
              std::string_view name, const Keys& keys, const SendArgs& args = {}) {
  auto next = std::begin(keys);
  const auto writeNext = [&](yul::json::Array& list) {
    const auto& key = *next++;
    if constexpr (requires { key.text(); }) {
      list.addObject().add(name, key.text());
    } else {
      list.addObject().add(name, key);
    }
  };
  sendElements(sender, kind, listType, std::size(keys), writeNext, args);
}

}  // namespace kmx::kmxds
