/*
 * Runs the core as a command line program that exchanges messages as lines of text. main() turns
 * options and environment variables into the settings of a host, posts the sign-in if a PIN was
 * given, and blocks in run() until the core ends. Meanwhile LineHost reads standard input on the
 * core's own loop and posts each line, and the listener's callbacks print what comes back.
 */
#include <unistd.h>

#include <boost/program_options.hpp>
#include <cstdlib>
#include <iostream>

#include "programs/cpp_host/host.h"
#include "runtime/io/async_loop.h"
#include "runtime/pin/pin.h"

namespace {

namespace po = boost::program_options;
using Type = kmx::marlow::Service::MessageType;

// Passes the lines of standard input to the core. The core's own loop watches for them.
class LineHost : public programs::Host {
 public:
  using Host::Host;

  // The core passes its loop in here, which makes this the place to hook up standard input before
  // the usual communicator is built.
  std::unique_ptr<kmx::marlow::UiCommunicator> makeUiCommunicator(
      yul::io::AsyncLoop& loop, kmx::marlow::UiMessageRouter& router,
      const yul::main::Config& config, std::function<void()> onShutdown) override {
    loop.monitor(0, yul::io::Event::Read, [this, &loop](yul::io::Event::type) { prv_read(loop); });
    return Host::makeUiCommunicator(loop, router, config, std::move(onShutdown));
  }

 private:
  void prv_read(yul::io::AsyncLoop& loop) {
    char bytes[65536];
    // Called once for each event, so it takes what is there and leaves the rest to the next event.
    // Zero means the end of the input and a negative count an error; both stop the core.
    const auto count = ::read(0, bytes, sizeof bytes);
    // Without the max, a count of -1 would turn into a huge unsigned length.
    input_.append(bytes, std::max<ssize_t>(count, 0));
    // The leading line break completes a last line that lacks one. If it had one, this adds an
    // empty line, which the loop skips.
    if (count <= 0) input_ += "\nstop\n";  // the last line may have no end
    std::size_t begin = 0;
    // Only complete lines are handled, and the erase after the loop keeps the remainder for the
    // next read: of "0 {}\n0 {" the first 5 characters go and "0 {" stays.
    for (std::size_t end; (end = input_.find('\n', begin)) != input_.npos; begin = end + 1) {
      const std::string line = input_.substr(begin, end - begin);
      if (line == "stop") {
        // An input at its end remains readable, so the loop would go on calling this. Lines behind
        // "stop" are ignored.
        loop.unmonitor(0);
        return stop();
      }
      if (line.empty()) continue;
      char* json = nullptr;
      const auto type = std::strtoul(line.c_str(), &json, 10);
      // strtoul leaves json behind the digits, where the blank must be. For a line such as " {}"
      // it finds no digits and leaves json at the start, on a blank as well, hence the second
      // condition.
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

// A type of its own, because program_options reads a value with operator>> and would take a plain
// integer as decimal. Here "1f" gives 31.
struct Hexadecimal {
  std::uint32_t value;
  friend std::istream& operator>>(std::istream& in, Hexadecimal& number) {
    return in >> std::hex >> number.value;
  }
};

constexpr char usage[] =
    R"(Runs the core and talks to it line by line. On standard input, "0 {json}" is a message of
type 0, and "stop" or the end of the input stops the core. On standard output are "ready",
the core's messages in the same form, and "stopped". The environment variable
KMX_DATABASE_KEY holds the key of the databases, if they have one)";

}  // namespace

// The same as the Java program KmxHost.
int main(int argc, char** argv) try {
  std::string directory, version, whitelabelId, country, pin;
  std::optional<std::uint32_t> capabilities;
  bool policies = false;
  po::options_description options(usage, 100);
  auto option = options.add_options();
  option("home", po::value(&directory)->required(), "directory for all that is stored");
  option("pin", po::value<yul::pin::Pin>()->notifier([&](const auto& own) { pin = own.text(); }),
         "of the device; signs in with the account eco-PIN");
  option("country", po::value(&country), "of the SIM card, two letters");
  option("version", po::value(&version)->default_value("1.0.0.0"), "of the application");
  option("whitelabel", po::value(&whitelabelId), "id of the application's edition");
  option("capabilities",
         po::value<Hexadecimal>()->notifier([&](auto own) { capabilities = own.value; }),
         "that contacts are told, in hexadecimal");
  option("policies", po::bool_switch(&policies), "takes the policies of an enterprise");
  option("help", "shows this");
  try {
    po::variables_map values;
    po::store(po::parse_command_line(argc, argv, options), values);
    // Has to come before notify, which throws when the required home is missing; --help alone
    // would otherwise end in an error.
    if (values.count("help")) return std::cout << options, 0;
    // Stores the values in the variables above and runs the notifiers, so pin and capabilities are
    // set only from here on.
    po::notify(values);
  } catch (const po::error& error) {
    std::cerr << error.what() << '\n' << options;
    return 1;
  }

  const auto home = std::filesystem::absolute(directory);
  ::setenv("LANG", "C", true);  // the core starts in no other
  const auto platform = home / "platform.cfg";
  // A configuration named by the caller takes precedence: the setenv below does not overwrite it,
  // and the warning is left out.
  if (!std::getenv("KMX_PLATFORM_CONFIG") && !std::filesystem::exists(platform))
    std::cerr << "No " << platform.string() << ": without service" << std::endl;
  ::setenv("KMX_PLATFORM_CONFIG", platform.c_str(), false);
  if (!pin.empty()) ::setenv("KMX_PIN", pin.c_str(), true);
  // Null when the variable is not set, from which no std::string may be built; the options below
  // replace it with an empty string.
  const char* const key = std::getenv("KMX_DATABASE_KEY");
  const programs::Host::Options handset{.home = home,
                                        .device = {.manufacturer = "Desktop",
                                                   .model = "Linux",
                                                   .app = version,
                                                   .uiccCountryCode = country,
                                                   .oobeCountryCode = country,
                                                   .displayWidth = 1080,
                                                   .displayHeight = 1920,
                                                   .displayDensity = 480,
                                                   .databaseKey = key ? key : ""},
                                        .whitelabelId = whitelabelId,
                                        .capabilities = capabilities,
                                        .policies = policies};

  // std::endl flushes after each line, so a program reading through a pipe gets it at once.
  LineHost host(handset, {.ready = [] { std::cout << "ready" << std::endl; },
                          .message =
                              [](Type::type type, const std::string& json) {
                                std::cout << std::uint32_t{type} << ' ' << json << std::endl;
                              }});
  // Posting before run() is allowed: the message waits in the host's queue, ahead of everything
  // from standard input.
  if (!pin.empty()) {
    host.post(Type::Core,
              R"({"qaidCredentials":{"ecoId":"eco-)" + pin + R"(","pin":")" + pin + "\"}}");
  }
  const int status = host.run();
  std::cout << "stopped" << std::endl;
  if (status == 0) return 0;
  std::cerr << "The core could not start, or not go on. Its log tells why: here, or in "
            << (home / "logs").string() << '.' << std::endl;
  return 1;
} catch (const std::exception& error) {
  std::cerr << error.what() << std::endl;
  return 1;
}
