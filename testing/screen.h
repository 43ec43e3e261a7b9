#pragma once

#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "programs/server/json.h"

namespace testing_support {

using server::fill;
using server::Json;
using server::Raw;

class Phone;

// The user interface of one engine of a phone. Messages and patterns are JSON in which each $ is
// filled with a further argument; Json::matches says what a pattern matches.
//
// A screen keeps all that it was shown. Those that wait take the oldest thing that fits and wasn't
// taken before, be it shown already or still to come, and throw when there is none in time.
class Screen {
 public:
  Screen(Phone& phone, int type) : phone_(phone), type_(type) {}
  Screen(const Screen&) = delete;

  void say(std::string_view message, const auto&... values) { prv_say(fill(message, values...)); }

  // Waits for a message; returns what stands under its name.
  Json sees(std::string_view pattern, const auto&... values) {
    return prv_message(fill(pattern, values...));
  }
  // Waits for an element of a list of this type, in any message but "listRemove".
  Json seesIn(const std::string& type, std::string_view pattern, const auto&... values) {
    return prv_element(type, fill(pattern, values...), false);
  }
  Json seesRemoved(const std::string& type, std::string_view pattern, const auto&... values) {
    return prv_element(type, fill(pattern, values...), true);
  }
  // Waits for a global; returns its value.
  Json seesGlobal(const std::string& name, std::string_view pattern, const auto&... values) {
    return seesIn("global", R"({"name":"$","value":$})", name,
                  Raw{fill(pattern, values...)})["value"];
  }

  // These ask, and wait for the whole answer, which nobody else sees then.
  std::vector<Json> list(const std::string& type, const std::string& id = {});
  // The keys are the inside of an array: elements("message", R"({"id":"1"})", chat).
  std::vector<Json> elements(const std::string& type, const std::string& keys,
                             const std::string& id = {});
  Json element(const std::string& type, const std::string& key, const std::string& id = {});
  Json global(const std::string& name);

  // The messages that were shown so far and fit, taken or not. Phone::settle makes "so far" sure.
  std::vector<Json> shown(std::string_view pattern, const auto&... values) {
    return prv_shown(fill(pattern, values...));
  }
  // Says something, and returns the whole messages that are shown until the core has dealt with it.
  std::vector<Json> answersTo(const std::string& message);
  void forget();                // all that was shown so far
  std::vector<Json> takeAll();  // the same, and returns the whole messages

 private:
  friend class Phone;
  struct Shown {
    explicit Shown(std::string_view text);

    Json message;
    std::string name, type;      // of the message, and of its list
    std::vector<Json> elements;  // those that weren't taken
    bool taken = false;
  };

  void prv_say(const std::string& message);
  Json prv_message(const std::string& pattern);
  Json prv_element(const std::string& type, const std::string& pattern, bool removed);
  std::vector<Json> prv_shown(const std::string& pattern);
  std::vector<Json> prv_ask(const std::string& request, const std::string& head,
                            const std::string& type, const std::string& id,
                            const std::string& more);
  // The place of the first message from there on that the function accepts.
  std::size_t prv_await(std::size_t from, const std::function<bool(Shown&)>& accept,
                        const std::string& what);

  Phone& phone_;
  const int type_;
  std::deque<Shown> shown_;
};

}  // namespace testing_support
