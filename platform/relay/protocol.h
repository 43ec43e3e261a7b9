#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What the transport library of a device and the relay tell each other. Each record lists its
// fields once, for writing and for reading.
namespace platform::relay {

enum class Kind : std::uint8_t {
  Hello,
  Send,
  Taken,
  Message,
  Result,
  Report,
  Config,
  Letter,
  Settled,
};

// The first word of a device. The relay answers with the same.
struct Hello {
  std::string pin = {};

  static constexpr Kind kind = Kind::Hello;
  static void fields(auto& self, auto&& each) { each(self.pin); }
};

// A message from a device. The device keeps it until the relay has taken it; after a lost
// connection it comes again, with the same serial number.
struct Send {
  std::uint64_t serial = 0;
  std::string to = {};
  std::vector<std::string> destinations = {};
  std::string contentType = {};
  std::uint32_t type = 0, subtype = 0, id = 0;
  std::string data = {};
  std::uint32_t reports = 0;  // that are wanted: 0 none, 1 acked, 2 acked or error, 3 all
  std::optional<std::string> annotation = {};

  static constexpr Kind kind = Kind::Send;
  static void fields(auto& self, auto&& each) {
    each(self.serial, self.to, self.destinations, self.contentType, self.type, self.subtype,
         self.id, self.data, self.reports, self.annotation);
  }
};

// The relay's answer to a message, and the device's to a report.
struct Taken {
  std::uint64_t serial = 0;

  static constexpr Kind kind = Kind::Taken;
  static void fields(auto& self, auto&& each) { each(self.serial); }
};

// A message to a device. The relay keeps it until there is a result; after a lost connection it
// comes again, with the same serial number.
struct Message {
  std::uint64_t serial = 0;
  std::string from = {};       // a PIN, or a server
  std::string qualifier = {};  // may be empty
  std::uint32_t id = 0;
  std::string contentType = {};
  std::string data = {};
  std::int32_t timestamp = 0;

  static constexpr Kind kind = Kind::Message;
  static void fields(auto& self, auto&& each) {
    each(self.serial, self.from, self.qualifier, self.id, self.contentType, self.data,
         self.timestamp);
  }
};

struct Result {
  std::uint64_t serial = 0;
  std::int32_t result = 0;  // 0 delivered, 1 not

  static constexpr Kind kind = Kind::Result;
  static void fields(auto& self, auto&& each) { each(self.serial, self.result); }
};

// What became of a message that a device has sent. The relay keeps it until the device has taken
// it, as it does with messages.
struct Report {
  std::uint32_t id = 0;
  std::string contentType = {};
  std::int32_t status = 0;  // 0 error, 1 acked, 2 delivered
  std::int32_t error = 0;
  std::vector<std::string> destinations = {};
  std::vector<std::int64_t> lastActive = {};  // one for each destination, or none
  std::uint64_t serial = 0;

  static constexpr Kind kind = Kind::Report;
  static void fields(auto& self, auto&& each) {
    each(self.id, self.contentType, self.status, self.error, self.destinations, self.lastActive,
         self.serial);
  }
};

struct Config {
  std::string bytes = {};

  static constexpr Kind kind = Kind::Config;
  static void fields(auto& self, auto&& each) { each(self.bytes); }
};

}  // namespace platform::relay
