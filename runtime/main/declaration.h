#pragma once

#include <boost/program_options.hpp>
#include <string>

namespace yul::main {

// Declares options whose type is that of their default.
struct Declaration {
  boost::program_options::options_description& options;

  template <typename T>
  void operator()(const char* key, const T& value) const {
    options.add_options()(key, boost::program_options::value<T>()->default_value(value, ""));
  }
  void operator()(const char* key, const char* text) const { (*this)(key, std::string(text)); }
};

}  // namespace yul::main
