#pragma once

#include <cstddef>

namespace kmx::data {

// How long the texts are that users tell of themselves, in characters. Longer ones are cut.
inline constexpr std::size_t maxPersonalMessage = 160;
inline constexpr std::size_t maxStatus = 256;
// And what the local user calls them.
inline constexpr std::size_t maxNickname = 64;

}  // namespace kmx::data
