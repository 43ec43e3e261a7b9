#pragma once

#include <set>

#include "services/goods/service.h"
#include "services/poll_timer.h"

namespace kmx::core::goods {

// The documents of the shop front and the menu of attachments. Each is kept in a file until it
// expires, or until the regular check (update_check.cpp) hears that it has changed.
class Content : public ServiceClient {
 public:
  using Type = data::VirtualGoodsUpdates::ContentType;

  Content(const VirtualGoodsManager::Neighbours& core, const VirtualGoodsManager::Options& options);

  void request(const std::string& source, const std::string& cookie, Type::type type);

  // The query of all these requests, which the user interface makes up. Without it none is sent.
  bool setParameters(const std::string& parameters);
  void writeParametersJson(std::string& element) const;

  void startUpdateCheck();

 private:
  using Version = data::VirtualGoodsUpdates::Version;
  using Reply = std::function<void(bool success)>;

  void prv_getContent(Version& version, const Reply& reply);
  bool prv_onContentResponse(const Response& response, Version& version);
  bool prv_replaceFile(const Version& version, const std::string& document);
  static std::string prv_timestampItem(const char* name, const Version& version);

  void prv_sendUpdateCheck();
  void prv_onUpdateCheckResponse(const Response& response);
  PollTimer::Seconds prv_intervalIn(const Response& response) const;

  data::VirtualGoodsUpdates state_;
  std::string parameters_;
  std::set<Type::type> outstanding_;
  PollTimer updateCheck_;
};

}  // namespace kmx::core::goods
