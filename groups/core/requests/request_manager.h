#pragma once

#include <string>

#include "groups/forward.h"

namespace kgx::core {

// Takes the user interface's messages to their handlers, by the table in request_manager.cpp. One
// that is refused or malformed is logged and gets no answer.
class RequestManager {
 public:
  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    const yul::crypto::KpCrypto& crypto;
    GlobalsManager& globals;
    GroupUriManager& uris;
    GroupManager& groups;
    ContactManager& contacts;
    NotificationManager& notifications;
    GroupUpdateManager& updates;
    ConversationManager& conversations;
    ChatManager& chats;
    TypingManager& typing;
    TaskManager& tasks;
    PictureManager& pictures;
    GroupCalendarManager& calendar;
    invite::InvitationManager& invitations;
    BackupManager& backup;
    sync::GroupSyncSender& syncSender;
    sync::InactiveMemberChecker& inactiveMembers;
  };
  struct Options {
    bool logMessages;  // their sizes
  };

  RequestManager(Neighbours neighbours, Options options);
  RequestManager(const RequestManager&) = delete;
  RequestManager& operator=(const RequestManager&) = delete;

  void receive(const std::string& from, const std::string& text);

  const Options options;

 private:
  const Neighbours core_;
};

}  // namespace kgx::core
