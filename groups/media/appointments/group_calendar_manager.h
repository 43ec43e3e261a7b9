#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/media/appointments/group_calendar.h"

namespace kgx::core {

// The calendars of groups: stores and shows appointments, and which of them come next.
class GroupCalendarManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    metrics::Emitter& emitter;
    ContactManager& contacts;
    NotificationManager& notifications;
    GroupUpdateManager& updates;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::uint32_t sendCapacity;  // appointments shown within the window; 0: no limit
    std::chrono::milliseconds sendInterval{800};  // by which each lengthens the window
    std::chrono::seconds sendDelay{90};
  };

  GroupCalendarManager(Neighbours neighbours, Options options);
  GroupCalendarManager(const GroupCalendarManager&) = delete;
  GroupCalendarManager& operator=(const GroupCalendarManager&) = delete;

  std::optional<data::GroupCalendar> getGroupCalendarAppointment(const std::string& groupUri,
                                                                 const std::string& uri,
                                                                 bool upcomingOnly);
  void clearCalendarDataForGroup(std::uint32_t groupId);  // what is held in memory

  // Of other members; their records are stored or deleted already.
  bool handleIncomingCalendarAddMessage(const sync::ReceivedRecord& in);
  bool handleIncomingCalendarChangeMessage(const sync::ReceivedRecord& in);
  bool handleIncomingCalendarRemoveMessage(const sync::ReceivedRecord& in);

  const Options options;

 private:
  const Neighbours core_;
  std::map<std::uint32_t, std::map<std::string, std::uint32_t>> groupEventMap_;
};

}  // namespace kgx::core
