// Each input comes to a whole core as a packet from a contact, and from somebody whom the user
// doesn't know: one to the core, or to its groups. Whatever it is, the screen gets its answers.
#include "runtime/log/log.h"
#include "testing/inner_core.h"

namespace {

struct Victim : testing_support::InnerCore {
  Victim() : InnerCore({}, {{"2b000002", 1002, "Bob"}}) {
    await("requestsReady", [this] { start(), ask("requestsReady"); });
  }

  void ask(const std::string& cookie) {
    say(server::fill(R"({"requestAllContacts":{"cookie":"$"}})", cookie));
  }

  void feed(const std::string& packet) {
    const std::vector types = packet.starts_with('\x10')   ? std::vector{"YUL_IM"}
                              : packet.starts_with('\x02') ? std::vector{"CMIME"}
                                                           : std::vector{"KGXK", "KGXD"};
    for (const char* from : {"2b000002", "2c000003"}) {
      for (const char* type : types) {
        server.deliver(user.pin,
                       {.from = from, .id = ++lastId, .contentType = type, .data = packet});
      }
    }
    server.awaitSettled(user.pin);
    const auto cookie = server::fill("mark$.", lastId);
    await(cookie, [&] { ask(cookie); });
  }

  std::uint32_t lastId = 0;
};

Victim& victim() {
  static Victim victim;
  return victim;
}

}  // namespace

// The start doesn't count towards the first input's time.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  yul::log::setThreshold(0);
  victim();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  victim().feed({reinterpret_cast<const char*>(bytes), size});
  return 0;
}
