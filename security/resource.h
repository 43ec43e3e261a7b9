#pragma once

#include <functional>
#include <string_view>
#include <tuple>
#include <utility>

#include "security/crypto_error.h"

namespace yul::crypto {

// Owns one toolkit object, or a pair that is made and destroyed together. `create` and `destroy`
// take the address of each handle and answer a toolkit result; a failed `create` throws
// `crypto_error` with the text.
template <class... Objects>
class Resource {
 public:
  using Function = std::function<uint32_t(Objects**...)>;

  template <class Create>
  Resource(Create&& create, Function destroy, std::string_view text)
      : destroy_(std::move(destroy)) {
    checkResult(std::apply(create, addresses()), text);
  }
  ~Resource() { std::apply(destroy_, addresses()); }
  Resource(const Resource&) = delete;
  Resource& operator=(const Resource&) = delete;

  template <size_t i = 0>
  auto* get() const {
    return std::get<i>(handles_);
  }

 private:
  std::tuple<Objects**...> addresses() {
    return std::apply([](auto&... handles) { return std::tuple(&handles...); }, handles_);
  }

  std::tuple<Objects*...> handles_{};
  Function destroy_;
};

}  // namespace yul::crypto
