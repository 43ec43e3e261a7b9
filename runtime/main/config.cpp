#include "runtime/main/config.h"

#include <algorithm>
#include <boost/program_options.hpp>
#include <cctype>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

namespace yul::main {
namespace {

namespace po = boost::program_options;

constexpr auto helpIntroduction =
    "The following supplements the \"use\" output for this program.\n"
    "\n"
    "Most configuration is done via the program's config file.  The\n"
    "default config file documents all of its available parameters.\n"
    "\n";

bool isSecret(std::string option) {
  std::transform(option.begin(), option.end(), option.begin(), ::tolower);
  return option.find("password") != option.npos || option.ends_with("key") ||
         option.ends_with("token");
}

template <typename T>
void logValue(int level, const std::string& option, const T& value) {
  YUL_LOG(level) << "yul::main::Config: \"" << option << "\": " << value;
}

template <typename T>
void logValue(int level, const std::string& option, const std::vector<T>& values) {
  for (const auto& value : values) logValue(level, option, value);
}

}  // namespace

Config::Config(int argc, const char* const* argv, const Options& commandLine, const Options& file,
               const Overrides& overrides, const std::string& defaultFile, bool readFile)
    : values_(std::make_unique<po::variables_map>()) {
  Options common("Command line or Configuration File");
  common.add_options()(
      "logThreshold,g", po::value<std::int32_t>()->default_value(5),
      "The threshold that a log message's severity must meet or exceed to be emitted to tvem, "
      "expressed as an tvem integer log level.");
  Options inFile("Configuration File");
  inFile.add_options()("scopedTimerLoggingThreshold",
                       po::value<std::uint32_t>()->default_value(75));
  inFile.add(file).add(common);
  Options onLine("Command-line Only Options");
  onLine.add_options()("help,h", "Display this message.")(
      "config,c", po::value<std::string>()->default_value(defaultFile),
      "The full path name of program's config file.");
  onLine.add(commandLine).add(common);

  const std::vector<std::string> arguments(argv + std::min(argc, 1), argv + argc);
  po::store(po::command_line_parser(arguments).options(onLine).run(), *values_);
  if (values_->count("help")) {
    std::cout << helpIntroduction << onLine << std::endl;
    return;
  }

  const auto& name = (*values_)["config"].as<std::string>();
  if (readFile && name.empty()) {
    YUL_LOG(5) << *this << ": No configuration file specified";
  } else {
    std::ifstream content;
    if (readFile) content.open(name);
    if (readFile && !content) {
      YUL_LOG(3) << *this << ": Config file " << name
                 << " could not be read: " << os::errorText(errno);
    } else if (readFile) {  // what is wrong in it is told without its name
      YUL_LOG(5) << *this << ": Reading config file " << name;
    }
    std::istringstream nothing;
    std::istream& in = content.is_open() ? static_cast<std::istream&>(content) : nothing;
    po::store(po::parse_config_file(in, inFile), *values_);
  }

  for (const auto& [option, value] : overrides) {
    values_->erase(option);
    values_->emplace(option, po::variable_value(value, true));
  }
  po::notify(*values_);
}

Config::~Config() = default;

bool Config::has(const std::string& option, int logLevel) const {
  const bool present = values_->count(option);
  YUL_LOG(logLevel) << *this << ": \"" << option << "\" " << (present ? "" : "not ")
                    << "present in configuration";
  return present;
}

template <typename T>
std::optional<T> Config::getOptional(const std::string& option, int logLevel) const {
  const auto found = values_->find(option);
  if (found == values_->end()) {
    YUL_LOG(logLevel) << *this << ": \"" << option << "\" has no value";
    return {};
  }
  const T& value = found->second.as<T>();
  if (isSecret(option)) {
    logValue(logLevel, option, "*sensitive*");
  } else {
    logValue(logLevel, option, value);
  }
  return value;
}

void Config::prv_throwNotFound(const std::string& option) { throw not_found(option); }

template std::optional<std::string> Config::getOptional(const std::string&, int) const;
template std::optional<bool> Config::getOptional(const std::string&, int) const;
template std::optional<std::int32_t> Config::getOptional(const std::string&, int) const;
template std::optional<std::uint32_t> Config::getOptional(const std::string&, int) const;
template std::optional<std::uint64_t> Config::getOptional(const std::string&, int) const;
template std::optional<oct<std::uint16_t>> Config::getOptional(const std::string&, int) const;
template std::optional<std::filesystem::path> Config::getOptional(const std::string&, int) const;
template std::optional<std::vector<std::string>> Config::getOptional(const std::string&, int) const;
template std::optional<std::vector<std::filesystem::path>> Config::getOptional(const std::string&,
                                                                               int) const;

std::ostream& operator<<(std::ostream& out, const Config&) { return out << "yul::main::Config"; }

}  // namespace yul::main
