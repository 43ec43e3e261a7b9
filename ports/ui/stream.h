#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace kmx::kmxds {

// Cuts bytes into "stream" messages.
struct Stream {
  // Whether all of them were passed on; markLast marks the last.
  static bool send(const std::string& streamId, std::string_view bytes,
                   const std::function<void(const std::string& json)>& pass, bool markLast);
};

}  // namespace kmx::kmxds
