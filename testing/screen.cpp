/*
 * Keeps what a phone's core shows and lets a test wait for it, take it or ask for lists. Requests
 * leave through prv_say(), and prv_hear() on the phone is what makes shown_ grow. prv_await() is
 * the one place that waits with a time limit; single messages, elements and list answers are all
 * found through it. Found items are marked or removed, so the same one doesn't satisfy two
 * expectations.
 */
#include "testing/screen.h"

#include <algorithm>

#include "testing/phone.h"

namespace testing_support {
namespace {

// A message is an object whose first key is its name and whose value is the body:
// {"listAdd":{"type":"user"}} gives {"type":"user"}.
Json bodyOf(const Json& message) { return Json((*message.node().asObject().begin()).value); }

}  // namespace

// The elements are copied out of the message, so prv_element() can take them one by one while
// message stays complete for other searches.
Screen::Shown::Shown(std::string_view text) : message(text) {
  name = (*message.node().asObject().begin()).key;
  const Json body = bodyOf(message);
  if (body.has("type")) type = body["type"];
  if (body.has("elements")) elements = body["elements"].items();
}

void Screen::prv_say(const std::string& message) {
  std::string line = std::to_string(type_) + ' ' + message;
  // A message is sent as one line, so the line breaks of a JSON text become spaces.
  std::ranges::replace(line, '\n', ' ');
  phone_.prv_say(line);
}

std::size_t Screen::prv_await(std::size_t from, const std::function<bool(Shown&)>& accept,
                              const std::string& what) {
  const auto deadline = std::chrono::steady_clock::now() + server::patience();
  do {
    // What is already there is looked at before any waiting. from keeps its place between rounds,
    // so accept sees each message once and may change the one it accepts.
    for (; from < shown_.size(); ++from) {
      if (accept(shown_[from])) return from;
    }
  } while (phone_.prv_hear(deadline));
  throw std::runtime_error(phone_.displayName + " waited in vain for " + what);
}

Json Screen::prv_message(const std::string& text) {
  const Json pattern(text);
  const auto fits = [&](Shown& shown) { return !shown.taken && shown.message.matches(pattern); };
  Shown& found = shown_[prv_await(0, fits, text)];
  // The message is marked rather than erased, which leaves it for prv_shown() and takeAll().
  found.taken = true;
  return bodyOf(found.message);
}

Json Screen::prv_element(const std::string& type, const std::string& text, bool removed) {
  const Json pattern(text);
  std::optional<Json> found;
  const auto take = [&](Shown& shown) {
    // An element of a removal counts only when a removal is wanted, and the other way round.
    if (shown.type != type || (shown.name == "listRemove") != removed) return false;
    const auto element =
        std::ranges::find_if(shown.elements, [&](const Json& one) { return one.matches(pattern); });
    if (element == shown.elements.end()) return false;
    // The copy comes first, since erasing invalidates the iterator.
    found = *element;
    shown.elements.erase(element);
    return true;
  };
  prv_await(0, take, (removed ? "the removal of " : "") + type + ' ' + text);
  return *found;
}

// A message that the core sends of itself may look like the answer; so the core first gets to the
// end of what it is doing.
std::vector<Json> Screen::prv_ask(const std::string& request, const std::string& head,
                                  const std::string& type, const std::string& id,
                                  const std::string& more) {
  phone_.settle();
  std::size_t at = shown_.size();
  // Raw pieces go in as JSON, not as quoted text. An empty id leaves the key out: list("user", "")
  // sends {"requestListAll":{"type":"user"}}.
  say(R"({"$":{"type":"$"$$}})", request, type, Raw{id.empty() ? "" : fill(R"(,"id":"$")", id)},
      Raw{more});
  const auto next = [&](const std::string& name) {
    const auto fits = [&](Shown& shown) { return shown.name == name && shown.type == type; };
    at = prv_await(at, fits, name + " of " + type);
    const Json body = bodyOf(shown_[at].message);
    // With the answer erased, at points to the message after it, where the search for the next
    // chunk goes on. Messages in between that don't fit stay for others.
    shown_.erase(shown_.begin() + at);
    return body;
  };
  next(head);
  std::vector<Json> all;
  // Chunks are gathered until one says "last":true; if that never comes, prv_await() throws.
  for (bool last = false; !last;) {
    const Json chunk = next("listChunk");
    for (const Json& element : chunk["elements"].items()) all.push_back(element);
    last = chunk.matches(R"({"last":true})");
  }
  return all;
}

std::vector<Json> Screen::list(const std::string& type, const std::string& id) {
  return prv_ask("requestListAll", "listAll", type, id, "");
}

std::vector<Json> Screen::elements(const std::string& type, const std::string& keys,
                                   const std::string& id) {
  return prv_ask("requestListElements", "listElements", type, id, ",\"elements\":[" + keys + ']');
}

Json Screen::element(const std::string& type, const std::string& key, const std::string& id) {
  const auto all = elements(type, key, id);
  if (all.empty()) throw std::runtime_error(phone_.displayName + " has no " + type + ' ' + key);
  return all.front();
}

Json Screen::global(const std::string& name) {
  return element("global", fill(R"({"name":"$"})", name))["value"];
}

// The empty deadline has already passed, so this hears what is there without waiting for more.
// Nothing is taken, and messages that were taken before are included.
std::vector<Json> Screen::prv_shown(const std::string& text) {
  while (phone_.prv_hear({})) continue;
  const Json pattern(text);
  std::vector<Json> all;
  for (const Shown& shown : shown_) {
    if (shown.message.matches(pattern)) all.push_back(bodyOf(shown.message));
  }
  return all;
}

// Settling before the request keeps earlier messages out of the answer, and settling after it lets
// the core finish. The answers stay in shown_ as well.
std::vector<Json> Screen::answersTo(const std::string& message) {
  phone_.settle();
  std::size_t at = shown_.size();
  prv_say(message);
  phone_.settle();
  std::vector<Json> all;
  while (at < shown_.size()) all.push_back(shown_[at++].message);
  return all;
}

void Screen::forget() { takeAll(); }

// Hands over whole messages, also those that prv_message() has taken, and leaves shown_ empty.
std::vector<Json> Screen::takeAll() {
  while (phone_.prv_hear({})) continue;
  std::vector<Json> all;
  for (const Shown& shown : shown_) all.push_back(shown.message);
  shown_.clear();
  return all;
}

}  // namespace testing_support
