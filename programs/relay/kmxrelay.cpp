// A relay for the devices of this machine: kmxrelay SOCKET [JOURNAL]
#include <signal.h>

#include <cstdio>
#include <exception>

#include "platform/relay/relay.h"

using platform::relay::Relay;

int main(int argc, char** argv) {
  if (argc < 2 || argc > 3) {
    std::fprintf(stderr, "usage: %s SOCKET [JOURNAL]\n", argv[0]);
    return 2;
  }
  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGINT);
  sigaddset(&end, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &end, nullptr);  // the relay's thread inherits this
  try {
    const auto greet = [](const std::string& pin) {
      std::fprintf(stderr, "%s is here\n", pin.c_str());
    };
    Relay relay(argv[1], {.onHello = greet}, argc > 2 ? argv[2] : "");
    int signal;
    sigwait(&end, &signal);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
