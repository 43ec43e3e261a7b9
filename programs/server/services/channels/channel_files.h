#pragma once

#include "programs/server/service.h"

namespace server {

// The store of the pictures of channels and posts. It takes each for 64 pixels square.
class ChannelFiles : public Service {
 public:
  explicit ChannelFiles(Server& server);

  std::string add(std::string picture);  // gives its "publish result"

  std::string credential = "ticket";  // which the channels service hands out

 private:
  std::vector<std::string> pictures_;
};

}  // namespace server
