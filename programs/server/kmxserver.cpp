/*
 * Checks the PINs, starts the server, prepares a home for each PIN and then sleeps until SIGINT or
 * SIGTERM. Both signals are blocked before any thread starts, so sigwait() receives them and the
 * server is destroyed in the normal way.
 */
#include <signal.h>

#include <iostream>

#include "programs/server/server.h"
#include "runtime/pin/pin.h"

constexpr char usage[] = R"(usage: kmxserver DIR PIN...
Serves the phones of this machine until it is interrupted, and then forgets them. For each PIN it
prepares the home DIR/PIN, in which a host program finds the way here, and prints how to start one.
)";

int main(int argc, char** argv) try {
  if (argc < 3) {
    const bool asked = argc == 2 && argv[1] == std::string("--help");
    (asked ? std::cout : std::cerr) << usage;
    return asked ? 0 : 2;
  }
  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGINT);
  sigaddset(&end, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &end, nullptr);  // the server's threads inherit this

  std::vector<std::string> pins(argv + 2, argv + argc);
  // All PINs are checked before a directory or the server is made, so a wrong one leaves nothing
  // behind.
  for (std::string& pin : pins) {
    if (!yul::pin::isValid(pin)) throw std::invalid_argument(pin + ": a PIN is 1 to 8 hex digits");
    yul::pin::normalize(pin);
  }
  const auto directory = std::filesystem::absolute(argv[1]);
  std::filesystem::create_directories(directory);
  server::Server server(directory);
  server.beForgetful();
  // The link leads to this program's own file, and the host program is expected beside it.
  const auto host = std::filesystem::read_symlink("/proc/self/exe").replace_filename("kmxhost");
  for (const std::string& pin : pins) {
    server.configure(directory / pin, {.pin = pin, .ecoId = "eco-" + pin});
    // std::endl flushes, so the command can be read while the program waits.
    std::cout << host << " --home " << directory / pin << " --pin " << pin << std::endl;
  }
  int signal;
  sigwait(&end, &signal);
} catch (const std::exception& error) {
  std::cerr << error.what() << std::endl;
  return 1;
}
