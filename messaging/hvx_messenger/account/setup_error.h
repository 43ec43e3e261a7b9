#pragma once

#include <optional>

#include "protocol/enumeration.h"

namespace kmx::core {

// Why the account's set-up failed; the user interface is told the name.
struct SetupError {
  YUL_IM_VALUES(std::int32_t, FileNotValid, EmailNotValid, TemporaryServerError,
                PermanentServerError, UpgradeRequired, VerifyDeviceTime, NoQuillstoneData,
                QaidMismatch);
};

// Of sending a request: none when it is on its way, or was not due.
using SetupFailure = std::optional<SetupError::type>;

}  // namespace kmx::core
