#pragma once

#include "services/profile_service/requests.h"
#include "store/profile/server_requests_state.h"

namespace kmx::core::bus {

// Keeps the user's place in an organisation in step with its directory.
class Organisation {
 public:
  Organisation(const BusClient::Neighbours& core, Requests& requests)
      : core_(core), requests_(requests) {}

  void pushChange();  // if one is due
  void fetch();       // names, department and title, where the directory keeps them

 private:
  using DueFlag = data::ServerRequestsState::Flag::Copy;

  void prv_sendChange(Request request, DueFlag due);
  void prv_processOrgInfo(const Response& response);
  std::optional<data::OrgInfo> prv_load(const char* failure, const std::string& outcome = {}) const;
  bool prv_store(const data::OrgInfo::Update& update, const Response& response);

  const BusClient::Neighbours& core_;
  Requests& requests_;
};

}  // namespace kmx::core::bus
