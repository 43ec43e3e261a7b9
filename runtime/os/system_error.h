#pragma once

#include <cerrno>
#include <stdexcept>
#include <string>

namespace yul::os {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("yul::os::exception") {}
};

// A failed system call, made from its errno.
class system_error : public virtual exception {
 public:
  explicit system_error(int code);
  int code() const { return code_; }

 private:
  int code_;
};

std::string errorText(int code);  // the system's text, from any thread

// Repeats a system call while a signal interrupts it.
template <typename Call>
auto retry(Call call) {
  decltype(call()) result;
  do {
    result = call();
  } while (result == -1 && errno == EINTR);
  return result;
}

// Gives errno back as it was, for what destructors do.
class SavedErrno {
 public:
  SavedErrno() = default;
  ~SavedErrno() { errno = saved_; }
  SavedErrno(const SavedErrno&) = delete;
  SavedErrno& operator=(const SavedErrno&) = delete;

 private:
  const int saved_ = errno;
};

}  // namespace yul::os
