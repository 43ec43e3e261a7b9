#pragma once

#include <memory>
#include <string>
#include <vector>

#include "groups/core/host/engine.h"
#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "testing/master_db.h"
#include "transfer/images/image_processor.h"

namespace testing_support {

// A groups engine without the core around it, for what no story can show: benchmarks, fuzzing. Its
// user is set up. Several can share a loop; what they send only collects here.
class TestEngine {
 public:
  struct Packet {
    std::string type;  // KGXK or KGXD
    std::vector<std::string> to;
    std::uint32_t id;
    std::string data;
  };

  // The settings are the lines of its configuration file.
  TestEngine(yul::io::AsyncLoop& loop, const std::string& pin, std::int64_t registrationId,
             const std::string& settings = {});

  kgx::core::Engine* operator->() { return engine_.get(); }
  void ask(const std::string& json) { engine_->requests.receive("kmxui", json); }

  // What the relay says.
  void receive(const std::string& from, const Packet& packet);
  void report(const Packet& packet, yul::hvx::DeliveryInfo::Status status,
              yul::hvx::DeliveryInfo::Error::type error = {});
  // Another run on the same files. What was only in memory is lost, as at a kill.
  void restart();

  const kgx::Pin pin;
  const std::int64_t registrationId;
  std::vector<std::string> shown;
  std::vector<Packet> sent;
  std::vector<std::string> toServer;  // frames
  std::string resultToServer = "Sent";

 private:
  kgx::core::Outside::Relay prv_relay(const char* type);

  yul::io::AsyncLoop& loop_;
  const TempDir folder_;
  TestDb master_;
  kmx::crypto::DbKeyStore keyStore_{crypto(), *master_};
  yul::http::Curl curl_;
  yul::http::Multi http_;
  kmx::img::ImageProcessor images_;
  std::uint32_t lastId_ = 0;
  std::unique_ptr<kgx::core::Engine> engine_;
};

}  // namespace testing_support
