#pragma once

#include <boost/program_options/options_description.hpp>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "runtime/io/async_loop.h"
#include "runtime/main/config.h"

namespace yul::main {

// Turns a host program into a running service: reads the options, prepares the process, creates the
// loop, lets the host create its root object, runs the loop and takes everything down in order.
//
//   Main main(argc, argv, "kmxcore");
//   main.version = "1.2.3.4";
//   return main.run<Root>([&](auto& runner) { runner.create(service); });
class Main {
 public:
  Main(int argc, const char* const* argv, const std::string& programName);

  const std::string name;
  std::string version = "0.0.0.0";
  std::string defaultConfigFile;  // at first "/etc/" + name + ".cfg"
  boost::program_options::options_description commandLineOptions;
  boost::program_options::options_description configFileOptions;
  Config::Overrides overrides;
  bool shutdownOnSignals = false;  // SIGTERM, SIGINT and SIGQUIT stop the loop

  // What one run owns. Its members go in reverse order.
  template <typename Root>
  class Runner {
   public:
    explicit Runner(const Main& main) : main_(main) {}

    // Creates Root(loop, config, name, arguments...), once; then the configuration is gone.
    template <typename... Arguments>
    Runner& create(Arguments&&... arguments) {
      if (root_) throw init_error(failed);
      root_ = std::make_unique<Root>(*loop_, std::as_const(*config_), main_.name,
                                     std::forward<Arguments>(arguments)...);
      main_.prv_logCreated();
      config_.reset();
      return *this;
    }

   private:
    friend class Main;

    const Main& main_;
    std::unique_ptr<Config> config_;
    std::unique_ptr<io::AsyncLoop> loop_;
    std::unique_ptr<Root> root_;
  };

  // Calls create(runner), which creates the root object, and returns the exit status: 0 after a
  // normal stop or what the loop was given, 1 after "help", 127 for every failure. Nothing is
  // thrown.
  template <typename Root, typename Create>
  int run(Create create) const {
    return prv_guard([&] {
      Runner<Root> runner(*this);
      prv_prep(runner.config_, runner.loop_);
      create(runner);
      return prv_runLoop(*runner.loop_);
    });
  }

 private:
  static constexpr int failed = 127;

  void prv_prep(std::unique_ptr<Config>& config, std::unique_ptr<io::AsyncLoop>& loop) const;
  void prv_logCreated() const;
  int prv_runLoop(io::AsyncLoop& loop) const;
  int prv_guard(const std::function<int()>& run) const;

  const int argc_;
  const char* const* const argv_;
};

std::ostream& operator<<(std::ostream& out, const Main& main);

}  // namespace yul::main
