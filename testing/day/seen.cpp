/*
 * Remembers by type the elements that messages brought, the latest changed in front. take tells
 * list messages from others, whose whole body is noted under the message's name, and note merges
 * an element into what is known of it, so members that a change leaves out stay.
 */
#include "testing/day/seen.h"

#include <algorithm>

namespace testing_support {
namespace {

using server::Json;

constexpr std::size_t mostOfAType = 60;

// The first of these members that is there; without any, the element itself is its key.
std::string keyOf(const Json& element) {
  for (const char* key : {"uri", "id", "updateId", "itemId", "messageId", "invitationId",
                          "conversationUri", "privateUri", "searchId", "name"}) {
    if (element.has(key)) return element[key];
  }
  return element;
}

void noteInner(const Json& value, Seen::Element& known) {
  if (value.node().isArray()) {
    for (const Json& item : value.items()) noteInner(item, known);
  } else if (value.node().isObject()) {
    for (const auto& [key, inner] : value.node().asObject()) {
      // emplace leaves a value that is there, so an element's own "id" wins over an inner one.
      if (inner.isValue()) known.values.emplace(key, Json(inner));
    }
  }
}

void note(std::deque<Seen::Element>& all, const std::string& listId, const Json& element,
          bool isGone) {
  if (!element.node().isObject()) return;
  Seen::Element known{listId, keyOf(element)};
  const auto old = std::ranges::find_if(all, [&](const Seen::Element& one) {
    // An empty list id on either side matches whatever the other is.
    return one.key == known.key && (one.listId == listId || one.listId.empty() || listId.empty());
  });
  if (old != all.end()) {
    known = std::move(*old);
    all.erase(old);
  }
  if (isGone) return;
  for (const auto& [name, value] : element.node().asObject()) {
    const std::string key(name);
    value.write(known.members[key] = "");
    known.values[key] = Json(value).str();
    noteInner(Json(value), known);
  }
  all.push_front(std::move(known));
  // The one longest unchanged goes when a 61st comes.
  if (all.size() > mostOfAType) all.pop_back();
}

}  // namespace

std::string Seen::Element::json() const {
  std::string text;
  for (const auto& [key, value] : members) text += server::fill(R"(,"$":)", key) + value;
  // Drops the leading comma; without members this gives {}.
  return '{' + text.erase(0, 1) + '}';
}

void Seen::take(const Json& message) {
  const auto [key, node] = *message.node().asObject().begin();
  const std::string name(key);
  const Json body(node);
  if (!name.starts_with("list") && !name.starts_with("sparse")) {
    return note(byType[name], "", body, false);
  }
  auto& all = byType[body["type"]];
  const std::string listId = body.has("id") ? body["id"].str() : "";
  if (name == "listAll") {
    // A whole list replaces the elements of its id, or without an id all of the type.
    std::erase_if(all, [&](const Element& one) { return listId.empty() || one.listId == listId; });
  }
  if (!body.has("elements")) return;
  for (const Json& element : body["elements"].items()) {
    note(all, listId, element, name == "listRemove");
  }
}

}  // namespace testing_support
