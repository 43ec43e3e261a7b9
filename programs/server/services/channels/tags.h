#pragma once

#include <set>

#include "programs/server/json.h"
#include "programs/server/service.h"

namespace server {

// The tag service of channels: who has visited, read and hyped what.
class Tags : public Service {
 public:
  explicit Tags(Server& server);

  std::set<std::string>& of(const std::string& tag, const std::string& id) {
    return tags_[{tag, id}];
  }

 private:
  std::string prv_counts(const std::string& tag, const Json& ids);

  std::map<std::pair<std::string, std::string>, std::set<std::string>> tags_;
};

}  // namespace server
