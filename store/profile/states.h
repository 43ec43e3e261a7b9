#pragma once

#include "store/record.h"

namespace kmx::data {

struct SyncState {  // of the account's set-up
  YUL_IM_VALUES(std::int32_t, NotRequested, Ongoing, Success, Error, Disabled);
};
struct QaidState {  // of the identity account's credentials
  YUL_IM_VALUES(std::int32_t, Verified, Known, Unknown);
};
struct SetupAccount {
  YUL_IM_VALUES(std::int32_t, None, New, Existing);
};
struct ChannelsState {
  YUL_IM_VALUES(std::int32_t, NotInitialized, Disabled, Enabled, Initializing, NotAllowed,
                BlockedByPolicy);
};
struct DateOfBirthValidationState {
  YUL_IM_VALUES(std::int32_t, Initializing = 1, Pending = 2, Complete = 3, NotRequired = 4);
};
struct ServerValueState {  // whether the server has a value of the profile
  YUL_IM_VALUES(std::int32_t, NotSynced, Synced, OnItsWay);
};
struct AvatarState {  // of the user's own
  YUL_IM_VALUES(std::int32_t, InSync, DownloadNeeded, UploadNeeded);
};
struct ContactAvatarState {  // once it is here, a picture that the contact has changed is news
  YUL_IM_VALUES(std::int32_t, InSync, DownloadNeeded, ChangedByUser);
};
struct BusProfileState {  // of what the profile service keeps
  YUL_IM_VALUES(std::int32_t, Synced, DownloadNeeded, UploadNeeded);
};

}  // namespace kmx::data
