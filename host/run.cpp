#include "host/run.h"

#include <filesystem>

#include "host/core_config.h"
#include "host/main/main.h"
#include "ports/device/device_info.h"
#include "ports/device/service.h"
#include "runtime/main/main.h"

namespace kmx::marlow {

int run(Service& service) {
  for (const char* folder : {"kmxcore", "kgxgroups", "logs"}) {
    std::error_code error;  // shows when a file in it is opened
    std::filesystem::create_directories(std::filesystem::path(service.homeDir()) / folder, error);
  }
  yul::main::Main main(0, nullptr, "kmxcore");
  main.version = service.deviceInfo().app;
  declareCoreOptions(main, service.homeDir(), service.homeDir());
  bool isUp = false;
  const auto start = [&] {
    return main.run<Main>([&](auto& runner) {
      runner.create(service);
      isUp = true;
    });
  };
  // A start that meets a bad page of a database fails; the next one mends that first.
  const int status = start();
  return isUp ? status : start();
}

}  // namespace kmx::marlow
