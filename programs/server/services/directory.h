#pragma once

#include "programs/server/service.h"

namespace server {

// The directory of organisations: users enter themselves, and search their colleagues by name.
class Directory : public Service {
 public:
  struct Entry {
    std::string orgId;
    std::string department = {};
  };

  explicit Directory(Server& server);

  std::map<std::int64_t, Entry> entries;  // by registration id

 private:
  Reply prv_entry(std::int64_t registrationId) const;
  Reply prv_search(const std::string& orgId, const std::string& text) const;
};

}  // namespace server
