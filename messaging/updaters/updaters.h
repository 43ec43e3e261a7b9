#pragma once

#include <string>

namespace kmx::channels {
class ChannelMessenger;
}
namespace kmx::data {
class Profile;
}
namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}

// Take over what the application says of the device: into the profile, and from there to contacts
// and servers.
namespace kmx::core {

class HvxMessenger;

// The country that the user is in.
class LocationUpdater {
 public:
  LocationUpdater(kmxds::MessageSender& ui, HvxMessenger& hvxMessenger, data::Profile& profile);
  void onLocationChanged(const std::string& countryCode);

 private:
  kmxds::MessageSender& ui_;
  HvxMessenger& hvxMessenger_;
  data::Profile& profile_;
};

class TimeZoneUpdater {
 public:
  TimeZoneUpdater(db::MasterDb& db, kmxds::MessageSender& ui, HvxMessenger& hvxMessenger,
                  data::Profile& profile);
  void onTimeZoneChanged(const std::string& zone);  // such as "Europe/Paris"

 private:
  db::MasterDb& db_;
  kmxds::MessageSender& ui_;
  HvxMessenger& hvxMessenger_;
  data::Profile& profile_;
};

// The language. Only the channels service wants it.
class LocaleUpdater {
 public:
  explicit LocaleUpdater(channels::ChannelMessenger& channels);
  void onLocaleChanged(const std::string& locale);

 private:
  channels::ChannelMessenger& channels_;
};

}  // namespace kmx::core
