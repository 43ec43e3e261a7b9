#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "ports/ui/message_sender.h"
#include "protocol/enumerations.h"
#include "store/people/blocking.h"
#include "store/people/user.h"

namespace kmx::data {
class ServerRequestsState;
struct Contact;
}  // namespace kmx::data

namespace kmx::core {

class BusClient;
class ConversationManager;
class ProtectionManager;
class SdkReceiver;
class UiMessenger;
struct EnvelopeIn;

// What counts of a client until it tells.
struct AssumedClient {
  static constexpr std::uint32_t version = yul::yul_im::ClientVersion::Version10_0,
                                 capabilities = yul::yul_im::Capabilities::MessageRecallSupported |
                                                yul::yul_im::Capabilities::EphemeralMessaging;
};

struct GetUserOptions {
  GetUserOptions() = default;
  // With what the packet tells of its sender's client; the envelope may be null.
  explicit GetUserOptions(const EnvelopeIn* envelope);

  bool create = true;
  std::optional<std::int64_t> registrationId = {};  // as the user's own screen gives it
  std::optional<std::string> displayName = {};
  std::optional<std::string> feedId = {};  // for the update that a new name makes
  std::optional<std::uint32_t> capabilities = {};
  bool sameOrganisation = false;
  std::optional<std::uint32_t> clientVersion = {};
  bool clearLastConnectedTime = false;
};

// Finds or makes the users behind messages, spreads what changed of them, and keeps the lists of
// blocked users in step with the profile service.
class UserManager {
 public:
  struct Neighbours {
    db::MasterDb& db;
    const data::Profile& profile;
    data::ServerRequestsState& dueRequests;
    kmxds::MessageSender& ui;
    UiMessenger& uiMessenger;
    BusClient& bus;
    ProtectionManager& protection;
    SdkReceiver& sdk;
    ConversationManager& conversations;
  };

  using GetOptions = GetUserOptions;

  explicit UserManager(Neighbours neighbours);
  UserManager(const UserManager&) = delete;
  UserManager& operator=(const UserManager&) = delete;

  // The user with a PIN, brought up to date. Throws data::not_found when there is none and none is
  // to be made.
  std::unique_ptr<data::User> getUser(const data::Pin& pin, const GetOptions& options = {});
  void removeNewUnreferencedUser(data::User& user);  // undoes a getUser that came to nothing

  // Tells everybody concerned what changed of a user since the record was loaded.
  void process(data::User& user) const;
  void process(data::Contact& contact) const;
  void emitUser(const data::User& user) const;  // the user interface only
  // Whole elements of the list "user", with what only the profile knows.
  void sendUsers(kmxds::ListMessage::type kind, std::span<const data::User> users,
                 const kmxds::SendArgs& args = {}) const;
  void publishRemoved(std::span<const data::RemovedUser> users) const;

  // What the user doesn't want of whom: everything, or one kind of content.
  data::UserBlockedItem addBlockedItem(const data::JsonReader& element);
  data::UserBlockedItem addBlockedItem(const data::UserUri& user, data::UserBlockedItem::Type::type,
                                       const std::optional<data::AppUri>& app = {});
  // Whether there was one; a user that nothing refers to any more goes too.
  bool removeBlockedItem(const data::UserUri& user, data::UserBlockedItem::Type::type,
                         const std::optional<data::AppUri>& app,
                         std::optional<data::RemovedUser>* removedUser = nullptr);
  void addBlockedUserRequests(const data::UserUri& user,
                              std::vector<data::UserBlockedItem>& removed);  // lifts his blocks
  void processBlockedUserRequests();  // with the profile service, when they are due
  void markBlockUserRequestNeeded();  // a record has queued a block, or the end of one
  void markBlockedUsersListNeeded();  // it has changed there

 private:
  data::User prv_findOrCreate(const data::Pin& pin, const GetOptions& options);
  void prv_update(data::User& user, const GetOptions& options);
  void prv_processChanges(data::User& user, const std::optional<std::string>& feedId,
                          bool suppress) const;

  void prv_requestBlockedUsers();
  void prv_onBlockUserResult(std::int64_t requestId);

  const Neighbours core_;
};

std::ostream& operator<<(std::ostream& out, const UserManager&);

// The user behind a message that is being handled. One that was made for it goes again unless the
// message was taken.
class ScopedUser {
 public:
  ScopedUser(UserManager& users, std::unique_ptr<data::User> user)
      : users_(users), user_(std::move(user)) {}
  ~ScopedUser();
  ScopedUser(const ScopedUser&) = delete;
  ScopedUser& operator=(const ScopedUser&) = delete;

  data::User& operator*() const { return *user_; }
  data::User* operator->() const { return user_.get(); }
  void keep() { kept_ = true; }

 private:
  UserManager& users_;
  const std::unique_ptr<data::User> user_;
  bool kept_ = false;
};

}  // namespace kmx::core
