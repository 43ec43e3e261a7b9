#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "messaging/protection/protection_manager.h"
#include "protocol/enumeration.h"

namespace yul::pin {
class Pin;
}

namespace kmx::core {

struct SecondaryKeyResult {
  YUL_IM_VALUES(std::int32_t, Success, GeneralFailure, NoSuchUser, NoProtection, InvalidKey);
};

// Keys that two protected users share for one purpose, such as a call.
class SecondaryKeys : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // The encrypted form goes to the reader, who gets the plain key of it. The outputs are empty
  // unless the result is Success.
  SecondaryKeyResult::type generateSecondaryKey(const yul::pin::Pin& reader, std::uint32_t size,
                                                std::string& encrypted, std::string& key);
  SecondaryKeyResult::type decryptSecondaryKey(const yul::pin::Pin& creator,
                                               std::string_view encrypted, std::string& key);

 private:
  struct KeyNames {
    std::string sharedSecret, signingKey;
  };
  SecondaryKeyResult::type prv_lookupProtectionKeys(const yul::pin::Pin& pin,
                                                    KeyNames& names) const;
};

}  // namespace kmx::core
