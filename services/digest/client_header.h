#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>

namespace yul::pavane {

// The value of "X-Pavane-Client", which describes the device, the application, the user and the
// network to the services of channels, tags and advertising.
class ClientHeader {
 public:
  // Which facts a request carries.
  struct Kind {
    enum type : std::uint32_t {
      Ad,        // all, with the time and the type of connection
      Channels,  // only those that all kinds share
      Shared,    // the same
      Timed,     // all, with the time
      Tag,       // the shared ones, the browser and whether ads may track
    };
  };

  // What an update changes; the names are those on the wire.
  struct Fields {
    using Text = std::optional<std::string>;

    Text override = {};  // unless it is empty, it stands for every value
    bool clearOverride = false;
    Text platform = {}, os = {}, app_version = {};
    Text sw = {}, sh = {}, sd = {};  // the screen's width, height and density
    Text mf = {}, device = {};       // manufacturer and model
    Text pin = {};
    Text country = {}, carrier = {}, mcc = {}, mnc = {};      // of the current network
    Text hcountry = {}, hcarrier = {}, hmcc = {}, hmnc = {};  // of the home network
    Text waid = {}, android_id = {}, idfg = {}, idfa = {};    // identifiers for advertisers
    Text bua = {};                                            // the browser's user agent
    std::optional<std::optional<bool>> adt = {};  // ad tracking; present but empty clears it
  };

  ClientHeader();  // all facts are empty

  void update(const Fields& fields);
  std::string getValue(Kind::type kind, std::time_t time,
                       const std::optional<std::string>& ct = {}) const;

 private:
  void prv_compose();

  Fields facts_;
  std::string shared_, ads_, tag_;
};

}  // namespace yul::pavane
