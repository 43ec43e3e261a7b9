#include "messaging/protection/secondary_keys.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

SecondaryKeyResult::type SecondaryKeys::generateSecondaryKey(const yul::pin::Pin&, std::uint32_t,
                                                             std::string&, std::string&) {
  yul::unbuilt("kmx::core::SecondaryKeys::generateSecondaryKey");
}

SecondaryKeyResult::type SecondaryKeys::decryptSecondaryKey(const yul::pin::Pin&, std::string_view,
                                                            std::string&) {
  yul::unbuilt("kmx::core::SecondaryKeys::decryptSecondaryKey");
}

}  // namespace kmx::core
