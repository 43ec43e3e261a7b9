/*
 * Holds the record of one invitation and the operations on it. The caller fills in a New and hands
 * it to createInbound or createOutbound; what comes back is an Invitation that owns its user.
 * Later steps load it again by cookie, PIN, e-mail address or token, move it on with setStatus,
 * markSent and recordKeys, and remove it once it has become a contact. Profile details that arrive
 * in between are recorded by user id, not through an Invitation object.
 */
#pragma once

#include "store/people/user.h"

namespace kmx::data {

// An invitation to become a contact, sent or received.
struct Invitation {
  // The wrapping struct gives the enumerators a scope of their own, so that Status::New and the
  // struct New below don't clash; the value itself has the type Direction::type.
  struct Direction {
    YUL_IM_VALUES(std::int32_t, Outbound = 0, Inbound = 1);
  };
  struct Status {
    // Cached: made ahead, for whoever will answer it (an NFC tag, a link in a mail).
    YUL_IM_VALUES(std::int32_t, New = 0, Accepted = 1, BadPassword = 2, Rejected = 3, Cached = 4);
  };
  struct Method {
    YUL_IM_VALUES(std::int32_t, Pin = 1, Barcode = 2, Email = 3, Nfc = 4);
  };

  // The input for a new invitation. Callers name the fields in designated initializers, which have
  // to follow the order of declaration: {.pin, .nickname, .cookie, .categoryId} compiles only
  // while the members stand in this order. An empty optional means that the value isn't known,
  // which a plain string can't tell from an empty text.
  struct New {
    std::optional<data::Pin> pin = {};
    std::optional<std::string> ecoId = {};
    std::optional<std::string> remoteEmail = {};
    std::optional<std::int32_t> accountId = {};
    std::string localEmail = {};
    std::string subject = {};
    std::string greeting = {};
    std::string nickname = {};
    std::string displayName = {};
    std::string securityQuestion = {};
    std::optional<std::string> vanityPin = {};
    // Has to be unused for an outbound invitation; a second one with the same cookie is refused
    // with db_error.
    std::int32_t cookie = 0;
    Method::type method = Method::Pin;
    std::optional<std::int64_t> regId = {};
    std::optional<std::uint32_t> clientVersion = {};
    std::string localPublicKey = {};
    std::string localPrivateKey = {};
    std::string remotePublicKey = {};
    std::string token = {};
    std::optional<std::int64_t> categoryId = {};
    bool accepted = false;
    // An outbound Nfc invitation needs this: without it the same fields are refused. A cached one
    // can also be made when the limit on contacts is reached.
    bool cached = false;
  };

  Invitation(MasterDb& db, std::int64_t id);
  Invitation(const ListRequest& request, const JsonReader& element);

  // Both find or make the user by PIN, eco id, e-mail address or cookie, and throw db_error when
  // the invitation isn't allowed.
  static Invitation createInbound(MasterDb& db, const New& fields);
  static Invitation createOutbound(MasterDb& db, const New& fields);

  static Invitation loadByPinAndCookie(MasterDb& db, const data::Pin& pin, std::int32_t cookie);
  static Invitation loadOutboundByCookie(MasterDb& db, std::int32_t cookie);
  static Invitation loadByEmailAndCookie(MasterDb& db, const std::string& email,
                                         std::int32_t cookie);
  static Invitation loadOutboundEmailByToken(MasterDb& db, const std::string& token);

  static bool loadAll(const ListRequest& request, std::vector<Invitation>& invitations);
  static bool loadByPin(MasterDb& db, const data::Pin& pin, Direction::type direction,
                        std::vector<Invitation>& invitations);
  static bool loadPendingResend(MasterDb& db, std::vector<Invitation>& invitations);
  static bool loadUsedEmailTokens(MasterDb& db, std::vector<Invitation>& invitations);
  static bool existsAcceptedNfcFrom(MasterDb& db, const data::Pin& pin);

  // Also marks the invitation read. False when there are too many contacts to accept it.
  bool setStatus(MasterDb& db, Status::type status);
  bool markSent(MasterDb& db, bool value = true);
  // Of an acceptance, which has yet to be sent.
  bool recordKeys(MasterDb& db, const std::string& localPublicKey, const std::string& encryptionKey,
                  const std::string& confirm, std::optional<std::int64_t> categoryId);
  void markTokenAccepted(MasterDb& db);
  static bool applyChange(const ListRequest& request, const JsonReader& element);  // "read"

  // What a user who isn't a contact yet tells about himself.
  static void recordProfileFields(MasterDb& db, std::int64_t userId,
                                  const std::optional<std::string>& personalMessage,
                                  std::optional<std::int64_t> pcid,
                                  const std::optional<std::string>& status,
                                  std::optional<bool> busy,
                                  const std::optional<std::string>& vanityPin);

  // False after a database error only; a user that nothing refers to any more goes too.
  static bool remove(MasterDb& db, std::int64_t id,
                     std::optional<RemovedUser>* removedUser = nullptr);
  static std::vector<std::int64_t> removeAllOfUser(MasterDb& db, const UserUri& user);
  // Without a method the deletion isn't limited to one; invitations that aren't cached stay.
  static void deleteCached(MasterDb& db, std::optional<Method::type> method);

  void toJson(JsonWriter& element) const;
  void changeToJson(JsonWriter& element) const;

  std::int64_t id = 0;
  // Held by value and moved in, so the collateral changes noted in the user travel with the
  // invitation.
  User user;
  // Separate from user.pin: User::assignPin can take a PIN away from a user, and doesn't touch the
  // one noted here.
  std::optional<data::Pin> pin;
  std::optional<std::string> remoteEmail;
  std::optional<std::int32_t> accountId;
  std::optional<std::string> localEmail;
  std::optional<std::string> ecoId;
  std::int32_t cookie = 0;
  Direction::type direction = Direction::Outbound;
  Status::type status = Status::New;
  Method::type method = Method::Pin;
  bool isSent = false;
  bool isRead = false;
  std::string subject;
  std::string greeting;
  std::int64_t timestamp = 0;
  std::string nickname;
  std::string displayName;
  std::string securityQuestion;
  std::optional<std::int64_t> regId;
  std::optional<std::uint32_t> clientVersion;
  std::string localPublicKey;
  std::string localPrivateKey;
  std::string remotePublicKey;
  std::string encryptionKey;
  std::string confirm;
  std::optional<std::int64_t> categoryId;
  std::string token;
  bool isTokenAccepted = false;
  // From here on stands what recordProfileFields stores for the user. An Invitation that was
  // loaded before that call has to be loaded again to show it, and it has to be there when
  // Contact::addOrUpdate turns the invitation into a contact.
  std::optional<std::string> personalMessage;
  std::optional<std::int64_t> personalMessagePcid;
  std::optional<std::string> statusMessage;
  std::optional<bool> isStatusBusy;
  std::optional<std::string> vanityPin;

 private:
  // Inside the parentheses of the initializer, user is the parameter, which hides the member. The
  // other members keep the defaults given above until they are read.
  explicit Invitation(User&& user) : user(std::move(user)) {}
  static Invitation prv_loadById(MasterDb& db, std::int64_t id, const std::string& error);
  static Invitation prv_read(MasterDb& db, db::Query& row);
  // Takes the user over by value; finding or making him comes before the insertion.
  static Invitation prv_insert(MasterDb& db, const New& fields, Direction::type direction,
                               User user);
  static bool prv_loadAll(db::Query& rows, MasterDb& db, std::vector<Invitation>& invitations);
};

std::ostream& operator<<(std::ostream& out, const Invitation& invitation);

}  // namespace kmx::data
