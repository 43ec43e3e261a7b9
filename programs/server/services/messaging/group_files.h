#pragma once

#include <set>
#include <string>
#include <vector>

#include "programs/server/service.h"

namespace server {

class Messaging;

// The store of the groups' pictures, the messaging server's tokens for it, and the service that
// tells a device its country.
class GroupFiles : public Service {
 public:
  GroupFiles(Server& server, Messaging& messaging);

  std::optional<Verdict> onPacket(const Packet& packet) override;

  std::vector<std::string> files;  // by id, as they came
  std::string token = "ticket";
  bool oneTimeTokens = false;  // each transfer needs one, which a registered PIN gets for the token

 private:
  using Handler = std::function<Reply(const Call&)>;
  void prv_route(const std::string& pattern, bool isTransfer, Handler handler);

  Messaging& messaging_;
  std::set<std::string> registered_, unusedTokens_;
  unsigned tokensGiven_ = 0;
};

}  // namespace server
