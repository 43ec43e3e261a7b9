#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "groups/forward.h"

namespace kgx::data {

// What a message of the relay was about, for a platform whose notifications only know its id.
struct GroupUri {
  static constexpr char listType[] = "groupUri";
  void toJson(JsonWriter& element) const;

  std::uint32_t id;
  std::string type;  // "pictureUri" or "conversationUri"
  std::string uri;
};

}  // namespace kgx::data

namespace kgx::core {

// Keeps these in memory and shows them, while it is switched on.
class GroupUriManager {
 public:
  struct Neighbours {
    ResponseManager& ui;
  };
  struct Options {
    bool enabled;  // at the start
  };

  GroupUriManager(Neighbours neighbours, Options options);
  GroupUriManager(const GroupUriManager&) = delete;
  GroupUriManager& operator=(const GroupUriManager&) = delete;

  void add(const data::GroupUri& entry);
  void loadAll(std::vector<data::GroupUri>& entries) const;
  void setEnabled(bool enabled);  // switching it off clears it
  void clear();

  const Options options;

 private:
  const Neighbours core_;
  bool enabled_;
  std::map<std::uint32_t, data::GroupUri> entries_;
};

}  // namespace kgx::core
