#pragma once

#include "services/profile_service/requests.h"

namespace kmx::core::bus {

// Keeps the user's own avatar in the cloud. The profile service says how to reach the avatar
// service; the picture goes there, and that service's answer to the profile service, which tells
// the contacts. A removal takes the same two steps.
class OwnAvatar {
 public:
  OwnAvatar(BusClient& owner, const BusClient::Neighbours& core, Requests& requests)
      : owner_(owner), core_(core), requests_(requests) {}

  void step();  // sends the next request that the profile's state asks for, if any

 private:
  // An upload of which the profile service hasn't heard yet.
  struct AvatarInfo {
    std::string reply;
    bool notifyContacts;
  };

  void prv_downloadAvatar();
  void prv_onAvatar(const Response& response);
  void prv_getAvatarServiceInfo();
  void prv_onServiceInfo(const Response& response);
  void prv_syncProfileAvatar();
  void prv_migrateAvatarToCloud();
  void prv_uploadAvatar(std::string image, bool notifyContacts);
  void prv_uploadAvatarInfo();
  void prv_onAvatarInfoUploaded(const Response& response);
  void prv_deleteAvatar();
  void prv_deleteAvatarInfo();
  void prv_onAvatarInfoDeleted(const Response& response);

  std::optional<std::string> prv_beginSync();
  bool prv_changedSince(const char* operation);
  void prv_sendNotice(Request request, const AvatarInfo* upload,
                      void (OwnAvatar::*onResponse)(const Response&));
  bool prv_checkAvatarServiceResponse(const Response& response, bool forgetDeleteUrl = false);
  bool prv_forgetService(bool forgetDeleteUrl);

  BusClient& owner_;
  const BusClient::Neighbours& core_;
  Requests& requests_;
  std::string syncingHash_;  // of the avatar when its upload or removal began
  std::optional<AvatarInfo> pendingInfo_;
};

}  // namespace kmx::core::bus
