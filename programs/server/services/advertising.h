#pragma once

#include "programs/server/server.h"

namespace server {

// The ad server with its images, the services of tags and blocks, which accept everything, and the
// configuration document.
class Advertising : public Service {
 public:
  explicit Advertising(Server& server);

  // An ad is served once, to the next who asks for its type; and to all with whom he shares it.
  void place(const std::string& ad) { waiting_.push_back(ad); }
  // Until there is a document, the clients' defaults count as current.
  void publish(const std::string& document) { document_ = document; }

  // All tags so far, each as its body with "path": "RENDER/p1" and "batched" added.
  std::vector<std::string> tags;

 private:
  Reply prv_serveAds(const Call& call);
  Reply prv_takeBatch(const Call& call);
  void prv_note(const std::string& path, bool batched, const Json& body);

  std::list<std::string> waiting_;
  std::map<std::string, std::string> served_;  // by placement
  std::string document_;
};

}  // namespace server
