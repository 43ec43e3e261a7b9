#pragma once

#include <string>
#include <string_view>

namespace yul::http {

// A URL as a log line may show it. What people search for, who and where they are, and what lets
// them in stands in a URL's login, the values of its query and its fragment; these are left out:
//
//   https://host/channels?q=*sensitive*&limit=*sensitive*
std::string loggedUrl(std::string_view url);

}  // namespace yul::http
