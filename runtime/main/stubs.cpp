#include <boost/program_options.hpp>
#include <filesystem>

#include "runtime/main/config.h"
#include "runtime/unbuilt.h"
namespace yul::main {
Config::Config(int, const char* const*, const Options&, const Options&, const Overrides&,
               const std::string&, bool) {
  unbuilt("yul::main::Config");
}
Config::~Config() {}
bool Config::has(const std::string&, int) const { unbuilt("yul::main::Config::has"); }
template <typename T>
std::optional<T> Config::getOptional(const std::string&, int) const {
  unbuilt("yul::main::Config::getOptional");
}
void Config::prv_throwNotFound(const std::string& option) { throw not_found(option); }
std::ostream& operator<<(std::ostream&, const Config&) { unbuilt("yul::main::Config"); }
using std::filesystem::path;
template std::optional<std::string> Config::getOptional(const std::string&, int) const;
template std::optional<bool> Config::getOptional(const std::string&, int) const;
template std::optional<std::int32_t> Config::getOptional(const std::string&, int) const;
template std::optional<std::uint32_t> Config::getOptional(const std::string&, int) const;
template std::optional<std::uint64_t> Config::getOptional(const std::string&, int) const;
template std::optional<oct<std::uint16_t>> Config::getOptional(const std::string&, int) const;
template std::optional<path> Config::getOptional(const std::string&, int) const;
template std::optional<std::vector<std::string>> Config::getOptional(const std::string&, int) const;
template std::optional<std::vector<path>> Config::getOptional(const std::string&, int) const;
}  // namespace yul::main
