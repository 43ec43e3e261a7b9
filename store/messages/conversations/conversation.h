#pragma once

#include <memory>

#include "store/messages/conversations/participant.h"
#include "store/people/user.h"
#include "store/sql.h"

namespace kmx::data {

// A chat: with one user, a conference, or about a channel. A hidden one has neither URI nor
// external id, the name under which all its parties know it.
class Conversation {
 public:
  enum Flag : std::uint32_t {
    Restricted = 1,
    SubjectDirty = 2,
    Conference = 4,
    Protected = 8,
    Private = 16,
    TeamChat = 32,
  };
  struct Type {
    enum type { ContactChat = 1, Conference = 2, ChannelChat = 3 };
  };
  struct PrivateState {
    YUL_IM_VALUES(std::int32_t, Requested = 0, Established = 1, Stopped = 2);
  };
  struct PrivateStopReason {
    YUL_IM_VALUES(std::int32_t, Unknown = 0, Cancelled = 1, LocalEnded = 2, NoResponse = 3,
                  Busy = 4, Declined = 5, RemoteEnded = 6, Inactivity = 7, Expired = 8);
  };

  // Errors that callers tell apart from other database errors.
  struct blocked : virtual yul::db::db_error {
    blocked();
  };
  struct private_chat_unknown : virtual yul::db::db_error {
    private_chat_unknown();
  };
  struct not_a_contact : virtual yul::db::db_error {
    not_a_contact();
  };

  // An entry of the participants that were added or whose state changed; unset when nothing did.
  class ParticipantRef {
   public:
    ParticipantRef() = default;
    ParticipantRef(std::shared_ptr<std::vector<Participant>> list, int index)
        : list_(std::move(list)), index_(index) {}
    explicit operator bool() const { return index_ >= 0; }
    Participant& get() const { return (*list_)[index_]; }

   private:
    std::shared_ptr<std::vector<Participant>> list_;
    int index_ = -1;
  };

  // A change to a private chat; update() fills in the URI.
  struct PrivateUpdate {
    std::int64_t id = 0;
    ConversationUri uri = {};
    std::optional<std::string> externalId = {};
    std::optional<PrivateState::type> state = {};
    std::optional<PrivateStopReason::type> stopReason = {};

    void toJson(JsonWriter& element) const;
  };

  // A conversation's row in a backup.
  struct BackupEntry {
    std::int64_t id = 0;
    std::string externalId;
    bool isConference = false;
    std::optional<std::int64_t> ownerUserId;
    std::optional<std::int64_t> invitorUserId;
  };

  class MessageCountChange;

  explicit Conversation(MasterDb& db);  // empty
  // Finds or creates the chat with a party, who is its `participant`. The chat takes the requested
  // URI; `previous` then tells the one it had.
  Conversation(MasterDb& db, User& party, const std::optional<ConversationUri>& requested = {},
               std::optional<ConversationUri>* previous = nullptr,
               std::unique_ptr<Participant>* participant = nullptr);
  Conversation(const ListRequest& request, const JsonReader& element);  // "conversationUri"
  Conversation(Conversation&&) = default;
  Conversation& operator=(Conversation&&) = default;
  virtual ~Conversation();

  // A private chat that the local user asks a contact for, or that a peer asks for.
  static Conversation requestPrivate(MasterDb& db, User& invitee, const ConversationUri& uri);
  static Conversation receivePrivate(MasterDb& db, User& sender, const std::string& externalId);

  // A conference that the local user was invited to, or a new one of his own.
  static Conversation createConference(MasterDb& db, const std::string& externalId, User& invitor,
                                       User* owner, ParticipantRef& participant);
  static Conversation createOwnConference(MasterDb& db, const ConversationUri& uri);

  // The chat for a message from or to a user; `party` gets the user's participant. Throws blocked,
  // private_chat_unknown, or not_a_contact where only a contact may have a new chat.
  static Conversation getOrCreateContactChat(MasterDb& db, User& user,
                                             const std::optional<std::string>& externalId,
                                             std::unique_ptr<Participant>& party,
                                             bool allowNonContact = false);

  static Conversation loadByUri(MasterDb& db, const protocol::ChatUri& uri);
  static Conversation loadById(MasterDb& db, std::int64_t id, bool allowHidden = false);
  // With a participant, only where that user is active.
  static Conversation loadByExternalId(MasterDb& db, const std::string& externalId,
                                       const User* participant = nullptr);
  static Conversation loadOneToOneChat(MasterDb& db, const User& user, bool allowHidden = false);
  // Hidden ones too. Somebody has more than one after two entries of his have been joined.
  static std::vector<Conversation> loadOneToOneChats(MasterDb& db, const User& user);
  static Conversation loadPrivateContactChat(MasterDb& db);

  static bool loadAll(const ListRequest& request, std::vector<Conversation>& conversations);
  static bool loadProtectedConferences(MasterDb& db, const User& user,
                                       std::vector<Conversation>& conversations);
  static bool loadForBackup(MasterDb& db, std::vector<BackupEntry>& entries);

  static bool exists(MasterDb& db);  // any
  // Conferences to which a user has invited, and of which nothing has been read.
  static std::int64_t countUnseen(MasterDb& db, const User& invitor);
  static std::int64_t idByUri(MasterDb& db, const ConversationUri& uri);
  static bool isPrivate(MasterDb& db, std::int64_t id);  // also when that can't be told
  static bool isPrivateExternalId(const std::string& externalId);
  static bool isBlocked(MasterDb& db, const std::string& externalId);
  static bool isProtectedByExternalId(MasterDb& db, const std::string& externalId, bool& found);

  // Adds the user or changes his state; without a state, to what the conversation admits.
  ParticipantRef addParticipant(const User& user,
                                std::optional<Participant::State::type> state = std::nullopt);

  // Count and last ordinal of the messages: another record of this conversation may have added
  // some.
  void reloadMessageCount();

  void changeExternalId();  // to a new one: somebody else has a better right to it
  void makeConference();    // without an owner: every member may invite
  void setSubject(const std::string& subject, bool dirty);  // dirty: the others don't know it yet
  void clearSubjectDirty();
  void clearRestricted();
  void setTeamChat();
  // With a key the chat takes it; a conference without one gets a new key.
  void setProtected(bool isProtected, const std::optional<std::string>& key = std::nullopt);
  std::uint32_t incrementProtectedCounter();
  // Takes what somebody says of a member's key. One that is known stays, and another, as of a
  // member who has come back with new ones, counts beside it in this conference only. Throws
  // yul::crypto::crypto_error.
  void storeSigningKey(const User& member, const std::string& key) const;

  static bool updatePrivate(MasterDb& db, PrivateUpdate& update);
  static bool setMuteExpiryTime(MasterDb& db, const ConversationUri& uri,
                                std::optional<std::int64_t> time);
  static bool applyChange(const ListRequest& request, const JsonReader& element);

  static bool hide(MasterDb& db, std::int64_t id);  // its messages count as read
  // With its messages, participants, key, and the users that nothing refers to any more.
  static bool remove(MasterDb& db, std::int64_t id, std::vector<RemovedUser>& removedUsers,
                     ConversationUri* removed = nullptr);
  static bool block(MasterDb& db, const std::string& externalId);
  static bool clearHistory(MasterDb& db, std::int64_t id);
  static bool clearAllHistory(MasterDb& db, std::vector<Conversation>& conversations);
  static void removeAllHidden(MasterDb& db, std::vector<RemovedUser>& removedUsers);

  Type::type type() const;
  bool has(Flag flag) const { return flags & flag; }
  bool isHidden() const { return uri.empty(); }
  std::string keyName() const;  // in the key store
  std::string signingKeyName(const User& member) const;
  void passSigningKey(const User& from, const User& to) const;  // throws crypto_error
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  ConversationUri uri;
  std::string externalId;
  std::optional<std::int64_t> ownerId;  // participants
  std::optional<std::int64_t> invitorId;
  std::optional<std::int64_t> channelId;
  std::string subject;
  std::optional<std::string> draftMessage;
  std::optional<std::int64_t> draftViewTime;
  std::optional<std::int64_t> muteExpiryTime;
  std::uint32_t protectedCounter = 0;
  std::uint32_t flags = 0;
  std::uint64_t messageCount = 0;
  std::uint64_t messageOrdinal = 0;  // of the latest message
  std::int64_t messageTimestamp = 0;
  std::int64_t timestamp = 0;
  std::optional<PrivateState::type> privateState;
  std::optional<PrivateStopReason::type> privateStopReason;
  std::optional<bool> isOwnedByLocalUser;  // unset without an owner

  // What this handling did.
  std::shared_ptr<std::vector<Participant>> added = std::make_shared<std::vector<Participant>>();
  std::shared_ptr<std::vector<Participant>> changed = std::make_shared<std::vector<Participant>>();
  bool isNew = false;
  bool isAdded = false;  // to the interface: new, or under another URI
  bool isChanged = false;
  bool becameConference = false;
  bool isShownAgain = false;
  bool externalIdChanged = false;
  bool summaryChanged = false;
  bool enabledChanged = false;

 protected:
  // The columns that read() takes, "from Conversations C": append joins and conditions.
  static const db::Sql baseSelect;
  // Joins and conditions for the chat with @userId, neither a conference nor private.
  static const db::Sql contactChatOfUser;
  void read(db::Query& row);
  bool load(db::Query& query);  // the first row; false when there is none

  void insert();
  void save();
  void checkLimit() const;
  void assignFreshUri();
  void assignFreshExternalId();
  void reloadParticipants();
  Participant addActive(const User& user);  // as addParticipant; answers the stored entry
  void protectFor(const User& party);       // when protection with the party is established

  // The party's chat that a statement with the parameter @userId finds, best the one with the
  // requested URI; else a new one that belongs to the local user.
  void findOrCreate(User& party, const db::SqlText& byParty,
                    const std::optional<ConversationUri>& requested,
                    std::optional<ConversationUri>* previous,
                    std::unique_ptr<Participant>* participant);

  MasterDb& db() const { return *db_; }

 private:
  ParticipantRef prv_keepChange(Participant&& participant);
  std::string prv_memberKeyName(std::int64_t userId) const;

  MasterDb* db_;
};

std::ostream& operator<<(std::ostream& out, const Conversation& conversation);

// A change to the summary of a conversation's messages. It is written at once, and taken over into
// the record by apply() when the caller's transaction is committed.
class Conversation::MessageCountChange {
 public:
  // A new message, before which `removed` older ones went.
  static MessageCountChange add(Conversation& conversation, std::uint64_t ordinal,
                                std::int64_t timestamp, std::uint64_t removed);
  static MessageCountChange remove(Conversation& conversation, std::uint64_t removed);
  void apply();

 private:
  explicit MessageCountChange(Conversation& conversation) : conversation_(&conversation) {}

  Conversation* conversation_;
  std::uint64_t count_ = 0;
  std::uint64_t ordinal_ = 0;
  std::int64_t timestamp_ = 0;
};

}  // namespace kmx::data
