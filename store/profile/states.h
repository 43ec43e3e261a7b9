#pragma once

#include "store/record.h"

namespace kmx::data {

struct SyncState {  // of the account's set-up
  YUL_IM_VALUES(std::int32_t, NotRequested = 0, Ongoing = 1, Success = 2, Error = 3, Disabled = 4);
};
struct QaidState {  // of the identity account's credentials
  YUL_IM_VALUES(std::int32_t, Verified = 0, Known = 1, Unknown = 2);
};
struct SetupAccount {
  YUL_IM_VALUES(std::int32_t, None = 0, New = 1, Existing = 2);
};
struct ChannelsState {
  YUL_IM_VALUES(std::int32_t, NotInitialized = 0, Disabled = 1, Enabled = 2, Initializing = 3,
                NotAllowed = 4, BlockedByPolicy = 5);
};
struct DateOfBirthValidationState {
  YUL_IM_VALUES(std::int32_t, Initializing = 1, Pending = 2, Complete = 3, NotRequired = 4);
};
struct ServerValueState {  // whether the server has a value of the profile
  YUL_IM_VALUES(std::int32_t, NotSynced = 0, Synced = 1, OnItsWay = 2);
};
struct AvatarState {  // of the user's own
  YUL_IM_VALUES(std::int32_t, InSync = 0, DownloadNeeded = 1, UploadNeeded = 2);
};
struct ContactAvatarState {  // once it is here, a picture that the contact has changed is news
  YUL_IM_VALUES(std::int32_t, InSync = 0, DownloadNeeded = 1, ChangedByUser = 2);
};
struct BusProfileState {  // of what the profile service keeps
  YUL_IM_VALUES(std::int32_t, Synced = 0, DownloadNeeded = 1, UploadNeeded = 2);
};

}  // namespace kmx::data
