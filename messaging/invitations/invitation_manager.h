#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "messaging/cmime/cmime_messenger.h"
#include "ports/relay/envelope.h"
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
    HvxMessenger& hvxMessenger;
    UserManager& users;
    CmimeMessenger& cmime;

    // For platforms that have mail accounts, and a directory of identity accounts: the function is
    // told an account's PINs. False: there will be no answer.
    std::function<void(const invitation::EmailInvitation&)> sendEmail = [](const auto&) {};
    using OnPins = std::function<void(const std::vector<data::Pin>& pins)>;
    std::function<bool(const std::string& ecoId, OnPins)> requestPinsForEcoId =
        [](const auto&, const auto&) { return false; };
  };
  struct Options {
    std::chrono::milliseconds autoAcceptTokenExpiry;  // of mails that admit the answer unasked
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
    std::int64_t categoryId = 0;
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
  void resendPendingInvitations();  // of the last run

  void rejectInvitation(const data::Invitation& invitation);
  void withdrawInvitation(const data::Invitation& invitation);  // only an accepted one of ours

  // What the user interface is shown of invitations.
  void sendPendingContacts(kmxds::ListMessage::type kind,
                           const std::vector<data::Invitation>& invitations,
                           const kmxds::SendArgs& args = {});
  void publishRemoved(const std::vector<std::int64_t>& ids);
  void clearHasNewInvite();

  // The user accepts an invitation, or somebody accepts one of his.
  void acceptInvitation(data::Invitation& invitation,
                        const std::optional<std::string>& securityAnswer = {},
                        std::optional<std::int64_t> categoryId = {});
  void receiveInviteAcceptedDataBlob(const EnvelopeIn& envelope,
                                     const yul::yul_im::InviteAcceptedDataBlob& message,
                                     const data::Pin& from);

  // Invitations, and answers to them, come as messages for old clients, too.
  void onCmimeInvitation(const invitation::CmimeInvitation& invitation);
  // From a mail or a tag that the user has opened.
  void processInviteData(const std::string& base64, data::Invitation::Method::type method,
                         bool autoAccept, const std::optional<std::string>& cookie);
  void setBarcodeHash(std::string hash) { barcodeHash_ = std::move(hash); }  // of the one on screen

 private:
  const Neighbours core_;
  const Options options_;
  std::string barcodeHash_;
};

}  // namespace kmx::core
