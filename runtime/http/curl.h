#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>

namespace yul::http {

// The set-up of libcurl, which lasts as long as anything here is used.
class Curl {
 public:
  // Without `init` somebody else has initialised libcurl, or it does so itself.
  explicit Curl(bool init = false, bool initTls = false);
  ~Curl();
  Curl(const Curl&) = delete;
  Curl& operator=(const Curl&) = delete;

 private:
  const bool init_;
};

std::ostream& operator<<(std::ostream& out, const Curl&);

// What several requests have in common: each gets the handle in its options.
class Share {
 public:
  enum Flags : uint32_t { Cookies = 1 };

  explicit Share(const Curl& curl, uint32_t flags);

  const std::shared_ptr<void>& handle() const { return handle_; }

 private:
  std::shared_ptr<void> handle_;
};

}  // namespace yul::http
