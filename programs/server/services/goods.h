#pragma once

#include "programs/server/service.h"

namespace server {

// The goods service: sticker packs, partner applications, the shop front and the menu of
// attachments. A picture holds its own name.
class Goods : public Service {
 public:
  explicit Goods(Server& server);

  // With the ids of their stickers. Every new phone fetches this one.
  std::map<std::string, std::vector<std::string>> packs{{"kmx", {"smile"}}};
  std::map<std::string, std::string> apps;  // their names
  std::int64_t edition = 1;                 // of both documents

 private:
  Reply prv_pack(const std::string& id) const;
  Reply prv_app(const std::string& id) const;
  Reply prv_document(const Call& call, const std::string& timestampHeader) const;
  Reply prv_changes(const Call& call) const;
  std::string prv_picture(const std::string& name) const;
};

}  // namespace server
