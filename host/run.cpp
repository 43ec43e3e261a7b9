#include "host/run.h"

#include "host/core_config.h"
#include "host/device_info.h"
#include "host/main/db_setup.h"
#include "host/ui_communicator.h"
#include "host/ui_message_router.h"
#include "runtime/db/errors.h"
#include "runtime/db/sqlite3.h"
#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "runtime/json/reader.h"
#include "runtime/main/main.h"
#include "runtime/unbuilt.h"
#include "security/kp_crypto.h"
#include "ui_service/sending/message_sender.h"

namespace kmx::marlow {
namespace {

// Stands in for the root object until that is there: a core that only knows one request.
class Core {
 public:
  Core(yul::io::AsyncLoop& loop, const yul::main::Config& config, const std::string&,
       Service& service) try
      : log_(config, service),
        http_(curl_, loop, {}),
        data_(config.get<std::filesystem::path>("dataDir")),
        sqlite_({.useTempDirectory = true,
                 .tempDirectory = data_,
                 .skipConfiguration = service.sqliteConfigured}),
        store_(loop, service, sqlite_, crypto_, config, data_, [](const data::Profile&) {}),
        sender_("kmx::marlow::Core",
                [&service](const std::string& json, const std::string&) {
                  service.sendUiMessage(Service::MessageType::Core, json);
                }),
        router_([this](const auto&, const auto& message) { prv_onUiMessage(message); }, {}, {}),
        channel_(service.makeUiCommunicator(loop, router_, config, {})) {
    service.notifyReady();
  } catch (const yul::db::db_error& error) {
    onDatabaseFailure(error);
  }

 private:
  void prv_onUiMessage(const std::string& message) {
    const auto change = yul::json::parser::Object(message).get("requestListChange").asObject();
    if (change.get("type").asString() != "global") yul::unbuilt("kmx::marlow::Core");
    for (const auto& item : change.get("elements").asArray()) {
      const auto element = item.asObject();
      sender_.sendGlobalFlag(element.get("name").asString(), element.get("value").asBool());
    }
  }

  const LogRedirector log_;
  yul::http::Curl curl_;
  yul::http::Multi http_;
  const std::filesystem::path data_;
  const yul::db::Sqlite3 sqlite_;
  const yul::crypto::KpCrypto crypto_;
  DbSetup store_;
  kmxds::MessageSender sender_;
  UiMessageRouter router_;
  const std::unique_ptr<UiCommunicator> channel_;
};

}  // namespace

int run(Service& service) {
  yul::main::Main main(0, nullptr, "kmxcore");
  main.version = service.deviceInfo().app;
  declareCoreOptions(main, service.homeDir(), service.homeDir());
  return main.run<Core>([&](auto& runner) { runner.create(service); });
}

}  // namespace kmx::marlow
