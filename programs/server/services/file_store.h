#pragma once

#include "programs/server/service.h"

namespace server {

// The store that files of chats go through, between clients that both know it.
class FileStore : public Service {
 public:
  explicit FileStore(Server& server);

  std::vector<std::string> files;  // a URL ends in the index
  bool knowsRanges = true;
};

}  // namespace server
