#include <unistd.h>

#include <boost/program_options.hpp>
#include <cstdlib>
#include <iostream>

#include "programs/cpp_host/host.h"
#include "runtime/io/async_loop.h"

namespace {

namespace po = boost::program_options;
using Type = kmx::marlow::Service::MessageType;

// Passes the lines of standard input to the core. The core's own loop watches for them.
class LineHost : public hosts::Host {
 public:
  using Host::Host;

  std::unique_ptr<kmx::marlow::UiCommunicator> makeUiCommunicator(
      yul::io::AsyncLoop& loop, kmx::marlow::UiMessageRouter& router,
      const yul::main::Config& config, std::function<void()> onShutdown) override {
    loop.monitor(0, yul::io::Event::Read, [this, &loop](yul::io::Event::type) { prv_read(loop); });
    return Host::makeUiCommunicator(loop, router, config, std::move(onShutdown));
  }

 private:
  void prv_read(yul::io::AsyncLoop& loop) {
    char bytes[65536];
    const auto count = ::read(0, bytes, sizeof bytes);
    input_.append(bytes, std::max<ssize_t>(count, 0));
    if (count <= 0) input_ += "stop\n";
    std::size_t begin = 0;
    for (std::size_t end; (end = input_.find('\n', begin)) != input_.npos; begin = end + 1) {
      const std::string line = input_.substr(begin, end - begin);
      if (line == "stop") {
        loop.unmonitor(0);
        return stop();
      }
      char* json = nullptr;
      const auto type = std::strtoul(line.c_str(), &json, 10);
      if (*json == ' ' && json != line.c_str()) {
        post(static_cast<Type::type>(type), json + 1);
      } else {
        std::cerr << "Not a message: a type, a blank and JSON are needed" << std::endl;
      }
    }
    input_.erase(0, begin);
  }

  std::string input_;
};

}  // namespace

// The same as the Java program KmxHost.
int main(int argc, char** argv) try {
  po::options_description options(
      "Runs the core and talks to it line by line. On standard input, \"0 {json}\" is a message "
      "of\n"
      "type 0, and \"stop\" or the end of the input stops the core. On standard output are "
      "\"ready\",\n"
      "the core's messages in the same form, and \"stopped\". The environment variable\n"
      "KMX_DATABASE_KEY holds the key of the databases, if they have one");
  std::string home, version, whitelabelId, country;
  options.add_options()("home", po::value(&home)->required(), "directory for all that is stored")(
      "version", po::value(&version)->default_value("1.0.0.0"), "of the application")(
      "whitelabel", po::value(&whitelabelId), "id of the application's edition")(
      "country", po::value(&country), "of the SIM card, two letters");
  po::variables_map values;
  try {
    po::store(po::parse_command_line(argc, argv, options), values);
    po::notify(values);
  } catch (const po::error& error) {
    std::cerr << error.what() << '\n' << options;
    return 1;
  }

  const char* const key = std::getenv("KMX_DATABASE_KEY");
  bool wasReady = false;
  LineHost host({.home = home,
                 .device = {.manufacturer = "Desktop",
                            .model = "Linux",
                            .app = version,
                            .uiccCountryCode = country,
                            .oobeCountryCode = country,
                            .displayWidth = 1080,
                            .displayHeight = 1920,
                            .displayDensity = 480,
                            .databaseKey = key ? key : ""},
                 .whitelabelId = whitelabelId},
                {.ready =
                     [&] {
                       wasReady = true;
                       std::cout << "ready" << std::endl;
                     },
                 .message =
                     [](Type::type type, const std::string& json) {
                       std::cout << std::uint32_t{type} << ' ' << json << std::endl;
                     }});
  host.run();
  std::cout << "stopped" << std::endl;
  if (wasReady) return 0;
  std::cerr << "The core could not start. Its log tells why: here, or in " << home << "/logs."
            << std::endl;
  return 1;
} catch (const std::exception& error) {
  std::cerr << error.what() << std::endl;
  return 1;
}
