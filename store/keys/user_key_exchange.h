#pragma once

#include "protocol/enumerations.h"
#include "store/people/user.h"

namespace kmx::data {

class Conversation;

// An exchange of keys with a peer, which protects the chats with him. One per peer can be active: a
// new one retires the others.
class UserKeyExchange {
 public:
  struct State {
    YUL_IM_VALUES(std::int32_t, Initiated = 0, Authenticate = 1, Progressing = 2, Success = 4,
                  FailedCancelled = 5, FailedTimedOut = 6, FailedAuthError = 7,
                  FailedCancelledLocal = 8, FailedCancelledRemote = 9);
  };
  static bool isFinishedState(State::type state) { return state >= State::Success; }
  static bool isFailureState(State::type state) { return state > State::Success; }

  // The other direction's exchange stands, since its party has the lower PIN.
  struct superior_exists : virtual yul::db::db_error {
    explicit superior_exists(std::int64_t id);
    std::int64_t id;
  };

  struct Crypto {
    std::optional<std::string> prefix = {};
    std::optional<std::string> encKey = {};
    std::optional<std::string> hmacKey = {};
    std::optional<std::string> nonce = {};
    std::optional<std::string> proofKey = {};
  };

  // What an operation changed, for the user interface.
  struct Update {
    void toJson(JsonWriter& element) const;

    std::int64_t id = 0;
    std::optional<yul::yul_im::ProtectionVersion::type> version = {};
    std::optional<std::string> password = {};
    std::optional<State::type> state = {};
    std::optional<std::optional<std::int32_t>> expectedMessage = {};
    std::optional<bool> isObsolete = {};
    std::optional<std::uint8_t> attemptsRemaining = {};
    Crypto crypto = {};
  };

  struct Removed {
    std::int64_t id;
    std::string externalId;
    State::type state;
    User user;
  };

  // New ones. The updates of the exchanges that they retire are appended; `superseded` gets these
  // exchanges' external ids.
  static UserKeyExchange addOutbound(MasterDb& db, const User& peer, const std::string& externalId,
                                     const std::string& password, const std::string& address,
                                     std::uint8_t attempts, bool isAutoPassphrase,
                                     std::vector<Update>& updates,
                                     std::vector<std::string>& superseded);
  // Throws superior_exists.
  static UserKeyExchange addInbound(MasterDb& db, const User& peer, const std::string& externalId,
                                    const std::string& address, std::uint8_t attempts,
                                    yul::yul_im::ProtectionVersion::type version,
                                    const std::string& prefix, bool isAutoPassphrase,
                                    std::vector<Update>& updates);

  static UserKeyExchange loadById(MasterDb& db, std::int64_t id);
  static UserKeyExchange loadByExternalId(MasterDb& db, const User& peer,
                                          const std::string& externalId);
  UserKeyExchange(const ListRequest& request, const JsonReader& element);
  static bool loadAll(const ListRequest& request, std::vector<UserKeyExchange>& exchanges);
  static bool loadMatching(const ListRequest& request, std::vector<UserKeyExchange>& exchanges);
  static bool hasActiveOutbound(MasterDb& db, const User& peer);

  // Of one user, or of all. Updates are appended; errors are logged.
  static void markFinishedObsolete(MasterDb& db, std::vector<Update>& updates,
                                   std::optional<std::int64_t> userId = std::nullopt);
  static void cancelAllActive(MasterDb& db, std::vector<Update>& updates,
                              std::optional<std::int64_t> userId = std::nullopt);

  // With their keys. Errors are logged.
  static std::optional<Removed> remove(MasterDb& db, std::int64_t id);
  static void removeAll(MasterDb& db, std::vector<Removed>& removed);
  static void removeForConversation(MasterDb& db, const Conversation& conversation,
                                    std::vector<Removed>& removed);
  static bool removeForUser(MasterDb& db, const User& user, std::vector<Removed>& removed);

  // These write the change, and add it to `changes` when that is given.
  void update(const std::optional<std::string>& password, State::type state, bool useAttempt,
              Update* changes = nullptr);
  bool fail(State::type state, Update* changes = nullptr);  // false: it had failed
  // The user's passphrase for the peer's exchange; false when it doesn't wait for one.
  bool authenticationFailed(const std::string& password, Update* changes = nullptr);
  // The passphrases differ; false when the exchange had failed.
  bool authenticationInvalid(Update* changes = nullptr);
  void updateCrypto(const Update& changes);  // version, expected message and keys
  void markObsolete(Update* changes = nullptr);

  // Names of its keys in the key store.
  std::string publicKeyName() const { return prv_keyName("public"); }
  std::string privateKeyName() const { return prv_keyName("private"); }
  std::string remoteKeyName() const { return prv_keyName("remote"); }
  std::string signingKeyName() const { return prv_keyName("signing"); }
  std::string encryptionKeyName() const { return prv_keyName("encryption"); }
  std::string sharedKeyName() const { return prv_keyName("shared"); }

  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  UserUri user;
  std::string externalId;  // bytes
  bool isInbound = false;
  bool isAutoPassphrase = false;
  std::string password;
  std::string address;
  State::type state = State::Initiated;
  std::optional<std::int32_t> expectedMessage;  // its type
  bool isObsolete = false;
  std::uint8_t attemptsMax = 0;
  std::uint8_t attemptsRemaining = 0;
  std::int64_t timestamp = 0;
  yul::yul_im::ProtectionVersion::type version = yul::yul_im::ProtectionVersion::Version0;
  Crypto crypto;

 private:
  explicit UserKeyExchange(MasterDb& db) : db_(&db) {}
  void prv_read(db::Query& row);
  static UserKeyExchange prv_load(MasterDb& db, db::Query& row, const char* key,
                                  const std::string& sought);
  static UserKeyExchange prv_loadById(MasterDb& db, std::int64_t id, const char* key);
  std::string prv_keyName(const char* kind) const;
  void prv_checkSuperior(const User& peer) const;
  void prv_insert(std::vector<Update>& updates, std::vector<std::string>& superseded);

  MasterDb* db_;
};

std::ostream& operator<<(std::ostream& out, const UserKeyExchange& exchange);

}  // namespace kmx::data
