#pragma once

#include "protocol/enumeration.h"

namespace kmx::core {

// Why the account's set-up failed; the user interface is told the name.
struct SetupError {
  YUL_IM_VALUES(std::int32_t, FileNotValid, EmailNotValid, TemporaryServerError,
                PermanentServerError, UpgradeRequired, VerifyDeviceTime, NoQuillstoneData,
                QaidMismatch);
};

}  // namespace kmx::core
