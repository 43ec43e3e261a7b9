#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "messaging/cmime/cmime_messenger.h"
#include "ports/relay/envelope.h"
#include "ports/relay/unreported.h"
#include "ports/ui/message_sender.h"
#include "store/people/invitation.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::io {
class AsyncLoop;
}
namespace yul::yul_im {
struct InviteAcceptedDataBlob;
}
namespace kmx::data {
struct Contact;
}
namespace kmx::hvx {
class YulImSender;
}
namespace kmx::metrics {
class Emitter;
}
namespace kmx::system {
class Notifier;
}

namespace kmx::invitation {

struct EmailInvitation {
  std::int32_t accountId;  // the local mail account
  std::string to;
  std::string subject;
  std::string body;
  std::optional<InvitationData> data = {};
};

}  // namespace kmx::invitation

namespace kmx::core {

class HvxMessenger;
class UserManager;

// How two users become contacts: one invites, by PIN, mail, barcode or NFC tag, the other accepts.
//
//   inviter  New: a public key, bound to the answer of his security question   inviting.cpp
//   invitee  Accept: his key, a proof of the shared key, his credentials       accepting.cpp
//   inviter  InviteAcceptedDataBlob: his credentials
//
// What comes in is sorted by receiving.cpp. Failures are logged, and none is thrown.
class InvitationManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    const data::Profile& profile;
    const data::IdGenerator& ids;
    metrics::Emitter& emitter;
    system::Notifier& notifier;
    kmxds::MessageSender& ui;
    hvx::YulImSender& sender;
    HvxMessenger& hvxMessenger;
    UserManager& users;
    CmimeMessenger& cmime;

    // For platforms that have mail accounts. False: the mail wasn't taken.
    std::function<bool(const invitation::EmailInvitation&)> sendEmail = [](const auto&) {
      return false;
    };
    // For those that have a directory of identity accounts: the function is told an account's PINs.
    // False: there will be no answer.
    using OnPins = std::function<void(const std::vector<data::Pin>& pins)>;
    std::function<bool(const std::string& ecoId, OnPins)> requestPinsForEcoId =
        [](const auto&, const auto&) { return false; };
  };
  struct Options {
    std::chrono::milliseconds autoAcceptTokenExpiry;  // of mails that admit the answer unasked
    std::string defaultPassphrase;  // stands for the answer where no question is asked
  };

  // A question that only the right person can answer.
  struct Security {
    std::string question;
    std::string answer;
  };
  // What the inviter says of the other.
  struct Details {
    std::string greeting = {};
    std::optional<Security> security = {};
    std::optional<std::int64_t> categoryId = {};
    std::optional<std::string> nickname = {};
    std::optional<std::string> displayName = {};
    std::optional<std::string> vanityPin = {};
  };
  struct EmailAddress {
    std::string remote;
    std::int32_t accountId;
    std::string local;
  };
  struct CachedInvitation {
    std::int64_t id;
    std::string data;  // Base64, for a tag; empty when it couldn't be made
  };

  // What was cached in the last run goes.
  InvitationManager(Neighbours neighbours, Options options);
  InvitationManager(const InvitationManager&) = delete;
  InvitationManager& operator=(const InvitationManager&) = delete;

  // The user invites.
  void inviteByPin(const data::Pin& pin, const Details& details);
  void inviteByEcoId(const std::string& ecoId, const Details& details);
  void inviteByEmail(const EmailAddress& address, const std::string& subject,
                     const Details& details);  // the greeting is the mail's text
  CachedInvitation createCachedInvitation(data::Invitation::Method::type method,
                                          const std::optional<Security>& security);
  void resendPendingInvitations();  // those of the last run that the relay never took
  void repeatInvitations();         // and answers to them, that it couldn't take for the moment
  void onDeliveryInfo(const yul::hvx::DeliveryInfo& info);

  void rejectInvitation(const data::Invitation& invitation);
  void withdrawInvitation(const data::Invitation& invitation);  // only an accepted one of ours

  // What the user interface is shown of invitations.
  void publishRemoved(const std::vector<std::int64_t>& ids);
  void clearHasNewInvite();

  // The user accepts an invitation, or somebody accepts one of his.
  void acceptInvitation(data::Invitation& invitation,
                        const std::optional<std::string>& securityAnswer = {},
                        std::optional<std::int64_t> categoryId = {});
  void receiveInviteAcceptedDataBlob(const EnvelopeIn& envelope,
                                     const yul::yul_im::InviteAcceptedDataBlob& message,
                                     const data::Pin& from);

  // Invitations, and answers to them, come as messages for old clients, too. Throws
  // hvx::not_delivered.
  void onCmimeInvitation(const invitation::CmimeInvitation& invitation,
                         const yul::hvx::MessageIn& packet);
  // From a mail or a tag that the user has opened.
  void processInviteData(const std::string& base64, data::Invitation::Method::type method,
                         bool autoAccept, const std::optional<std::string>& cookie);
  void setBarcodeHash(std::string hash) { barcodeHash_ = std::move(hash); }  // of the one on screen

 private:
  using Invitation = data::Invitation;
  using Data = invitation::InvitationData;
  using Method = Invitation::Method;
  using Status = Invitation::Status;
  using ClientCookie = std::optional<std::string>;  // of the request that an invitation came by
  struct Peer;
  struct TokenMatch;
  struct Sent {
    std::int64_t invitationId;
    std::optional<data::Pin> newContact = {};  // whose acceptance it confirms
  };

  // invitation_manager.cpp: messages, records, the user interface.
  void prv_resend(Invitation& invitation);
  Data prv_payload(Data::Type::type type, const Invitation& invitation) const;
  void prv_sendOverRelay(const data::Pin& to, const Invitation& invitation, Data payload);
  void prv_awaitReport(std::uint32_t messageId, Sent sent);
  bool prv_sendEmail(const Invitation& invitation, const std::string& body, Data payload);
  void prv_reply(const Invitation& invitation, Data payload);
  void prv_sendResponse(const Invitation& invitation, Data::Type::type type);
  bool prv_setStatus(Invitation& invitation, Status::type status);
  void prv_deleteInvitation(std::int64_t id);
  std::chrono::milliseconds prv_tokenTimeLeft(const Invitation& mail) const;
  void prv_deleteWhenExpired(const Invitation& mail);
  void prv_publishInvitation(Invitation& invitation, const ClientCookie& cookie = {});
  void prv_publishNewInvitation(Invitation& invitation, const ClientCookie& cookie);
  void prv_publishRemoved(std::int64_t id, const std::optional<data::RemovedUser>& user);

  // inviting.cpp
  std::optional<Invitation> prv_create(Invitation::New fields,
                                       const std::optional<Security>& security,
                                       const std::string& failure);
  Data prv_newPayload(const Invitation& invitation) const;
  void prv_onPinsForEcoId(const std::vector<data::Pin>& pins, const std::string& ecoId,
                          std::int64_t placeholderId);
  void prv_inviteEach(const std::vector<data::Pin>& pins, const Invitation& placeholder);
  void prv_answerEmailInvitation(const data::Pin& pin, const std::string& token,
                                 std::optional<std::int64_t> replacedId,
                                 const std::string& displayName, const ClientCookie& cookie);

  // accepting.cpp
  bool prv_agreeOnKey(Invitation& invitation, const std::string& passphrase,
                      std::optional<std::int64_t> categoryId);
  void prv_sendAccept(const Invitation& invitation);
  void prv_processAccept(Invitation& invitation, const data::Pin& from, const Data& accept);
  void prv_confirmAcceptance(Invitation& invitation, const data::Contact& contact);
  std::optional<data::Contact> prv_addOrUpdateContact(const Invitation& invitation,
                                                      const Peer& peer);
  std::string prv_keyForRecord(const std::string& key) const;
  void prv_settleInvitations(const Invitation& accepted, const data::Pin& peer);
  void prv_introduceTo(const data::Contact& contact) const;

  // receiving.cpp
  void prv_receivePlainText(const data::Pin& from, const std::string& text);
  std::optional<Invitation> prv_findAnswered(const data::Pin& from, const Data& answer);
  void prv_receiveAnswer(const data::Pin& from, const Data& answer);
  void prv_receiveNew(const data::Pin& from, std::string greeting, const Data& payload);
  std::optional<TokenMatch> prv_matchToken(const data::Pin& from, const Data& payload);
  void prv_spendToken(TokenMatch& match, const data::Pin& from);
  void prv_takeInviteData(const data::Pin& from, Data payload, Method::type method, bool autoAccept,
                          const ClientCookie& cookie);
  bool prv_mayAutoAccept() const;
  bool prv_isKnownContact(const data::Pin& from, const Data& payload) const;
  bool prv_isBlocked(const data::Pin& from) const;
  std::optional<Invitation> prv_recordInboundInvitation(Invitation::New fields, const Data& payload,
                                                        const ClientCookie& cookie = {});

  const Neighbours core_;
  const Options options_;
  std::string barcodeHash_;
  yul::hvx::Unreported<Sent> unreported_;
  std::map<std::int64_t, Sent> refused_;  // for the moment, by invitation
};

std::ostream& operator<<(std::ostream& out, const InvitationManager&);

}  // namespace kmx::core
