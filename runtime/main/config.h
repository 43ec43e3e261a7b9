#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "runtime/main/oct.h"

namespace boost {
class any;
namespace program_options {
class options_description;
class variables_map;
}  // namespace program_options
}  // namespace boost

namespace yul::main {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("yul::main::exception") {}
};

// A required option without a value.
class not_found : public virtual exception {
 public:
  explicit not_found(const std::string& option)
      : std::runtime_error("yul::main::not_found: " + option), option_(option) {}
  const std::string& option() const { return option_; }

 private:
  std::string option_;
};

// Start-up ends here, with this exit status.
class init_error : public virtual exception {
 public:
  explicit init_error(int status)
      : std::runtime_error("yul::main::init_error: status=" + std::to_string(status)),
        status_(status) {}
  int status() const { return status_; }

 private:
  int status_;
};

// The options that one program or engine was given, on its command line and in its file. It lives
// only while the root object is being built: copy what you need.
//
// The getters have instances for std::string, bool, std::int32_t, std::uint32_t, std::uint64_t,
// oct<std::uint16_t>, std::filesystem::path, std::vector<std::string> and
// std::vector<std::filesystem::path>; another type than the option's throws boost::bad_any_cast.
// They log what they return; options named as a password, key or token show as "*sensitive*".
class Config {
 public:
  using Options = boost::program_options::options_description;
  using Overrides = std::vector<std::pair<std::string, boost::any>>;  // win over line and file

  // Throws Boost's option errors for undeclared options and for values that aren't of their type. A
  // file that can't be read means defaults.
  Config(int argc, const char* const* argv, const Options& commandLine, const Options& file,
         const Overrides& overrides, const std::string& defaultFile, bool readFile = true);
  ~Config();
  Config(const Config&) = delete;
  Config& operator=(const Config&) = delete;

  bool has(const std::string& option, int logLevel = 6) const;

  template <typename T>
  T get(const std::string& option, int logLevel = 6) const {  // throws not_found
    auto value = getOptional<T>(option, logLevel);
    if (!value) prv_throwNotFound(option);
    return *std::move(value);
  }

  template <typename T>
  std::optional<T> getOptional(const std::string& option, int logLevel = 6) const;

 private:
  [[noreturn]] static void prv_throwNotFound(const std::string& option);

  std::unique_ptr<boost::program_options::variables_map> values_;
};

std::ostream& operator<<(std::ostream& out, const Config& config);

}  // namespace yul::main
