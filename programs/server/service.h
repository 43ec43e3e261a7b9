#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/relay/relay.h"
#include "programs/server/http/http_server.h"

namespace server {

class Server;
using Reply = HttpServer::Reply;
using Fate = platform::relay::Relay::Fate;
using Verdict = platform::relay::Relay::Verdict;

// Somebody who has registered, on the device that he uses now.
struct Account {
  std::string pin;
  std::int64_t registrationId = 0;
  std::string ecoId = {};  // his identity account, which his tokens name
  std::string displayName = {};
};

// What a device has handed to the relay.
struct Packet : platform::relay::Send {
  std::string from;  // its PIN

  bool isForServer() const;
};

// A request over HTTP.
struct Call : HttpServer::Request {
  std::string path;                          // the target without its query
  std::map<std::string, std::string> query;  // decoded
  std::vector<std::string> parts;            // decoded: what stands for each * of the route
  std::string ecoId;                         // of its identity token; empty without a genuine one

  // A pattern is a method, a blank and a path, in which * stands for any text: "GET /goods/*".
  bool matches(const std::string& pattern) const;
};

Reply jsonReply(std::string body, int status = 200);

// One of the things that the server does: the least that answers as the core expects, with its
// state in memory. Its constructor names its routes. All of it runs under the server's lock; a
// route that throws is answered with 400.
class Service {
 public:
  explicit Service(Server& server) : server_(server) {}
  virtual ~Service() = default;

  // Of an account that is there without having registered, as in tests.
  virtual void onEnrolled(const Account&, const std::vector<Account>& /*contacts*/) {}
  // Of each packet for the server. The first verdict counts; without one the packet is taken.
  virtual std::optional<Verdict> onPacket(const Packet&) { return {}; }

 protected:
  Server& server_;
};

std::vector<std::unique_ptr<Service>> makeServices(Server& server);

}  // namespace server
