#pragma once

#include <memory>

#include "groups/forward.h"

namespace kgx::core {

class IncomingTasks;
class TaskItems;
class TaskLists;

// The task lists of groups, with their items and comments.
class TaskManager {
 public:
  static constexpr char logName[] = "KGX::core::TaskManager";
  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    metrics::Emitter& emitter;
    ContactManager& contacts;
    NotificationManager& notifications;
    GroupUpdateManager& updates;
    sync::GroupSyncSender& syncSender;
  };

  explicit TaskManager(Neighbours neighbours);
  ~TaskManager();
  TaskManager(const TaskManager&) = delete;
  TaskManager& operator=(const TaskManager&) = delete;

 private:
  const Neighbours core_;

 public:
  const std::unique_ptr<TaskLists> lists;  // and their comments
  const std::unique_ptr<TaskItems> items;
  const std::unique_ptr<IncomingTasks> incoming;  // what other members do to them
};

}  // namespace kgx::core
