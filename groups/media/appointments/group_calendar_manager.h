#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "groups/analytics/group_emitter.h"
#include "groups/forward.h"
#include "groups/media/appointments/group_calendar.h"

namespace kgx::core {

class AppointmentEditing;
class AppointmentLimiter;
class UpcomingEvents;

// The calendars of groups: stores and shows appointments, and which of them come next.
class GroupCalendarManager {
 public:
  static constexpr char logName[] = "KGX::core::GroupCalendarManager";
  using Appointment = data::GroupCalendar;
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
  ~GroupCalendarManager();
  GroupCalendarManager(const GroupCalendarManager&) = delete;
  GroupCalendarManager& operator=(const GroupCalendarManager&) = delete;

  // Gives it a new sync version.
  std::optional<Appointment> getGroupCalendarAppointment(std::uint32_t groupId,
                                                         const std::string& uri,
                                                         bool upcomingOnly = false);
  // Those with these URIs, or all; what ended over a year ago is deleted instead. When limited,
  // those beyond the send capacity are shown later.
  bool getGroupCalendarAppointments(std::uint32_t groupId, std::vector<Appointment>& appointments,
                                    const std::vector<std::string>& uris, bool limited = false);
  void clearCalendarDataForGroup(std::uint32_t groupId);  // what is held in memory

  // Of other members; their records are stored or deleted already.
  bool handleIncomingCalendarAddMessage(const sync::ReceivedRecord& in);
  bool handleIncomingCalendarChangeMessage(const sync::ReceivedRecord& in);
  bool handleIncomingCalendarRemoveMessage(const sync::ReceivedRecord& in);

  // For its concerns. The operation is for the log.
  std::optional<Appointment> read(std::uint32_t groupId, const database::Record& record,
                                  std::string syncVersion = {}) const;
  void storeSyncVersion(const Appointment& appointment, const char* operation);
  void deleteSyncVersion(std::uint32_t groupId, const std::string& uri, const char* operation);
  void emitCalendarMetric(metrics::Emitter::Event event, const Pin& author,
                          const Appointment& appointment);

 private:
  std::string prv_getSyncVersion(std::uint32_t groupId, const std::string& uri);
  std::optional<Appointment> prv_readAsNew(std::uint32_t groupId, const database::Record& record,
                                           const char* operation);
  std::optional<Appointment> prv_readReceived(const sync::ReceivedRecord& in,
                                              const char* operation);
  bool prv_deleteOldEvent(const Appointment& appointment);
  bool prv_deleteHere(std::uint32_t groupId, const char* table, const std::string& key);
  void prv_tellNews(const sync::ReceivedRecord& in, const Appointment& appointment);

  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<AppointmentEditing> editing;  // by the user
  const std::unique_ptr<UpcomingEvents> upcoming;
  const std::unique_ptr<AppointmentLimiter> limiter;
};

}  // namespace kgx::core
