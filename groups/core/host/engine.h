#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "groups/analytics/group_emitter.h"
#include "groups/common/profile.h"
#include "groups/common/profiler.h"
#include "groups/core/chat/chat_manager.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/conversations/typing_manager.h"
#include "groups/core/group/group_manager.h"
#include "groups/core/host/core.h"
#include "groups/core/host/outside.h"
#include "groups/core/host/profile_subscriber.h"
#include "groups/core/host/startup_manager.h"
#include "groups/core/members/membership_manager.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/requests/request_manager.h"
#include "groups/core/tasks/task_manager.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/core/ui/group_uri_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/forward.h"
#include "groups/media/appointments/group_calendar_manager.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/media/transfers/connection.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/receiving/group_sync_receiver.h"
#include "groups/sync/relay/group_transport_messenger.h"
#include "groups/sync/relay/inactive_member_checker.h"
#include "groups/sync/relay/persisted_hvx_connection.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/server/message_sender.h"
#include "groups/sync/server/persisted_proxy.h"
#include "ports/device/notifier.h"
#include "runtime/version/version.h"

namespace kgx::core {

// Every object of the groups engine, in the order in which they are made. Each is given references
// to the others that it calls: its constructor may use those before it, and only keep the later
// ones.
class Engine {
 public:
  struct Options {
    std::filesystem::path dataDirectory;
    std::filesystem::path configurationDirectory;
    yul::version::Version appVersion = {};
    std::string databaseKey = {};
    std::uint64_t maxSizeToPatchInMemory = 0;  // bytes, of a database
    std::uint32_t displayWidth = 0, displayHeight = 0;
  };

  // Throws what keeps it from starting. It must live as long as the loop runs.
  Engine(Outside rest, const Options& options);
  ~Engine();
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  // The ground.
  utils::ServiceProfiler profiler{"KGXGroups"};
  const Outside outside;
  Profile profile;
  database::DatabaseManager db;
  const std::unique_ptr<metrics::Emitter> emitter;
  kmx::system::Notifier notifier;  // shows nothing on this platform
  corvina::ImageHelper imageHelper;
  Core core;

  // To the user interface.
  ResponseManager ui;
  GlobalsManager globals;
  GroupUriManager uris;

  // To the members, and to the server.
  hvx::PersistedHVXConnection kgxk;  // keys and joins
  hvx::PersistedHVXConnection kgxd;  // data
  proxy::PersistedProxy proxy;
  proxy::MessageSender server;
  KeyManager keyManager;
  sync::GroupSyncSender syncSender;
  sync::GroupSyncReceiver syncReceiver;
  sync::GroupTransportMessenger transport;
  sync::InactiveMemberChecker inactiveMembers;

  // Groups, and who is in them.
  GroupManager groups;
  ContactManager contacts;
  MembershipManager membership;
  invite::InvitationManager invitations;
  BackupManager backup;

  // What is in a group.
  NotificationManager notifications;
  GroupUpdateManager updates;
  ConversationManager conversations;
  ChatManager chats;
  TypingManager typing;
  TaskManager tasks;
  GroupCalendarManager calendar;
  PictureManager pictures;
  corvina::Connection fileStore;
  PersistedPictureTransferManager transfers;

  // What sets them going.
  RequestManager requests;
  ProfileSubscriber profileSubscriber;
  StartupManager startup;

 private:
  Engine(Outside rest, const Options& options, const Setup& setup);

  database::DatabaseManager::Callbacks prv_databaseCallbacks();
  std::unique_ptr<metrics::Emitter> prv_makeEmitter();
  std::vector<StartupManager::Activity> prv_activities();
  void prv_startUp(const Options& options, const Setup& setup);

  std::shared_ptr<yul::io::TimerTask> retryTimer_;
};

}  // namespace kgx::core
