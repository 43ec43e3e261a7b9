/*
 * Decides how a message is protected when it leaves and whether one that arrives may be taken. An
 * inbound ProtectedMessage gets its key names and prefix, has its signature checked, is decrypted
 * and goes back to the messenger's dispatch in an envelope marked as protected; that mark is what
 * later lets the inner message past the check for unprotected ones. A refusal takes one of two
 * ways: a ProtectedMessageRejected to the sender if he numbered his message and the sending works,
 * else a not_delivered exception. Callers must let that exception through, as it is then the only
 * sign of the refusal.
 */
#include "messaging/protection/protected_messages.h"

#include <algorithm>

#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/early_messages.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "messaging/protection/chat_protection.h"
#include "messaging/protection/pending_messages.h"
#include "messaging/protection/protection_policy.h"
#include "messaging/users/user_manager.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/protection/protected_message.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "security/prefix.h"
#include "security/shared_values.h"
#include "store/master_db.h"
#include "store/messages/conversations/conversation.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::Conversation;
using hvx::not_delivered;
using yul::db::db_error;
using yul::string::printed;
using yul::yul_im::ProtectedMessage;
using yul::yul_im::ProtectedMessageRejected;
using Reason = ProtectedMessageRejected::Reason;

// What a message is signed and encrypted under.
struct ProtectedMessages::Cipher {
  // The first name is for decrypting, the second for checking the signature. The prefix goes into
  // both, so a wrong one makes either step fail.
  std::string keyName, signingKeyName;
  yul::crypto::Prefix prefix;
};

// Without a context the message goes out unprotected: for types that need no protection, chats
// that aren't protected, and chats with a channelId.
std::optional<hvx::ProtectionContext> ProtectedMessages::prepareProtectedSend(
    yul::yul_im::Message::type messageType, Conversation& conversation,
    std::optional<std::uint32_t> messageId) {
  if (!ProtectionManager::requiresProtection(messageType) ||
      !conversation.has(Conversation::Protected) || conversation.channelId) {
    return std::nullopt;
  }
  // Taking the context uses up a number of the conversation's counter, so call this once for a
  // message that is really to be sent.
  return hvx::ProtectionContext{.keyName = conversation.keyName(),
                                .counter = conversation.incrementProtectedCounter(),
                                .messageExpiry = core_.profile->messageExpiry,
                                .externalId = conversation.externalId,
                                .isConference = conversation.has(Conversation::Conference),
                                .messageId = messageId};
}

// False lets the caller process the message; true means it was refused and the sender has been
// told, so the caller must drop it. The third outcome is not_delivered.
bool ProtectedMessages::rejectUnprotected(const EnvelopeIn& envelope, const data::User* from,
                                          const Unprotected& message) {
  if (envelope.isProtected || !ProtectionManager::requiresProtection(message.messageType) ||
      !prv_mustBeProtected(from, message)) {
    return false;
  }
  constexpr auto refusal = "Rejecting unprotected message that should have been protected";
  // Comes before any lookup or answer, so such a message causes no rejection, chat entry or change
  // of protection.
  if (message.refuseAtOnce) throw not_delivered(refusal);

  const auto type = message.messageType;
  // A known sender is loaded anew by his id; without one, the pin is the last means to find whom
  // to answer.
  auto sender = from ? data::User(core_.db, from->id) : prv_userWith(message.pin);
  if (!sender) {
    YUL_LOG(4) << owner_ << ": Received unprotected " << type
               << " from an unidentified source when a protected message was expected; ignoring";
    throw not_delivered(refusal);
  }
  const auto received = printed(owner_, ": Received unprotected ", type, " from ", *sender,
                                " when a protected message was expected; responding with ");
  // Without a messageId a rejection couldn't say what it is about, so that case goes the same way
  // as a failed send.
  if (message.messageId &&
      prv_sendProtectedMessageRejected(*message.messageId, Reason::ProtectionExpected, *sender,
                                       message.externalId)) {
    YUL_LOG(4) << received << "YUL_IM ProtectedMessageRejected and ignoring message";
    owner_.pending->addRejectedEntry(*sender);
    return true;
  }
  // A peer who can't be told would never be heard again.
  YUL_LOG(4) << received << "HVX NotDelivered and removing protection for " << *sender;
  owner_.chats->disableProtection(*sender);
  throw not_delivered(refusal);
}

bool ProtectedMessages::prv_mustBeProtected(const data::User* from,
                                            const Unprotected& message) const {
  // The most specific knowledge wins: the message's own flag, then the conversation it names, then
  // the sender. For example, a message for a known unprotected conversation is accepted even from
  // a user with protection enabled, while an unknown externalId falls through to the user.
  if (message.mustBeProtected) return *message.mustBeProtected;
  if (message.externalId) {
    bool found = false;
    const bool isProtected =
        Conversation::isProtectedByExternalId(core_.db, *message.externalId, found);
    if (found) return isProtected;
  }
  // Messages marked refuseAtOnce aren't judged by the sender alone; one of the two tests above has
  // to demand protection.
  return from && from->protectionEnabled && !message.refuseAtOnce;
}

// A failed lookup gives the same result as an unknown pin, so the caller ends with not_delivered
// in both cases.
std::optional<data::User> ProtectedMessages::prv_userWith(const data::Pin* pin) const {
  try {
    if (pin) return data::User::find(core_.db, {.pin = *pin});
  } catch (const data::not_found&) {
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to lookup user via pin=" << *pin << ": " << error.what();
  }
  return std::nullopt;
}

void ProtectedMessages::receiveProtectedMessage(const EnvelopeIn& envelope,
                                                const ProtectedMessage& message,
                                                const data::UserWithPin& sender) {
  // The decrypted payload is dispatched with isProtected set, so a ProtectedMessage inside another
  // arrives here again and stops, instead of being unwrapped layer by layer.
  if (envelope.isProtected) {
    throw not_delivered("ProtectedMessage not allowed as the payload of a ProtectedMessage");
  }
  if (envelope.ephemeral) {
    throw not_delivered("ProtectedMessage not allowed as the payload of an EphemeralMessage");
  }
  const auto& from = sender.user;
  // The sender is told why, if he has named his message; else only the relay's report tells him.
  const auto refuse = [&](Reason::type reason, const std::string& text) {
    if (!prv_rejectProtectedMessage(message, reason, from)) throw not_delivered(text);
  };
  // Applies to chats of two only. With a keyId the message belongs to a conference, and
  // prv_cipherOf decides by what is known of that.
  if (!message.keyId &&
      !ProtectionManager::isProtectionPossible(core_.profile, from, message.type())) {
    return refuse(Reason::CapabilitiesMismatch, "Protected messaging not possible");
  }

  auto& keys = core_.db.keyStore();
  try {
    const auto cipher = prv_cipherOf(envelope, message, from);
    // An empty cipher isn't an error: the message has been dealt with, and a refusal here would
    // answer the sender twice or reject a message that is being kept.
    if (!cipher) return;
    const auto& [keyName, signingKeyName, prefix] = *cipher;
    const auto isSignedWith = [&](const std::string& name) {
      return keys.verify(message.signature->sValue, message.signature->rValue, cipher->prefix,
                         message.payload, name);
    };
    const auto ownKeyName = from.signingKeyName();
    // A conference may list a signing key for the sender that differs from his own, so his own is
    // tried second. In a chat of two both names are the same and one failed check is enough. This
    // stands before the decryption, so a payload with a bad signature is never decrypted.
    if (!isSignedWith(signingKeyName) &&
        (signingKeyName == ownKeyName || !isSignedWith(ownKeyName))) {
      return refuse(Reason::SignatureFailed,
                    printed("Invalid signature for ProtectedMessage from ", from));
    }
    std::string plaintext;
    keys.decryptWithSecret(message.payload, prefix, message.nonce,
                           yul::crypto::shared::messageLabel, keyName, plaintext);
    prv_dispatch(envelope, message, plaintext, from);
    // Reached only when the dispatch hasn't thrown.
    owner_.policy->recordEnterprisePerimeter();
  } catch (const yul::crypto::crypto_error& error) {
    // Missing keys are told apart from other failures because they may mean that the stored
    // protection state of the sender is out of date; it is checked before he is answered.
    const bool isMissing = error.code() == keys.keyNotFoundCode();
    if (isMissing) prv_noticeMissingKeys(from);
    refuse(isMissing ? Reason::MissingKeys : Reason::DecryptionFailed,
           printed("Unable to decrypt ProtectedMessage from ", from, ": ", error.what()));
  } catch (const yul::yul_im::invalid_message&) {
    // If the sender can't be told, the original exception goes on unchanged.
    if (!prv_rejectProtectedMessage(message, Reason::InvalidPayload, from)) throw;
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to process " << message.name() << " from " << from.address()
               << ": " << error.what();
    throw not_delivered(error.what());
  }
}

// A conference has a key of its own; two users share one for all their chats. None when the sender
// was told that the user isn't in the conference, or the message waits for his invitation.
std::optional<ProtectedMessages::Cipher> ProtectedMessages::prv_cipherOf(
    const EnvelopeIn& envelope, const ProtectedMessage& message, const data::User& from) const {
  using namespace yul::crypto;
  const std::uint32_t counter = message.counter;
  if (!message.keyId) {
    // The sender's pin comes before the user's own, since the prefix has to equal the one made on
    // the sending side; swapping them breaks both signature and decryption.
    return Cipher{from.sharedKeyName(), from.signingKeyName(),
                  makeUserPrefix(*from.pin, core_.profile.pin(), 1, message.nonce, counter,
                                 PrefixFlags::Both)};
  }
  const auto leave = [&](const std::string& why) -> std::optional<Cipher> {
    // The ConfLeave below is itself sent under the key shared with the sender, so without
    // protection between the two there is no way to send it.
    if (!from.protectionEnabled) throw not_delivered(why);
    using yul::yul_im::ConfLeave;
    YUL_LOG(4) << owner_ << ": " << why << "; responding with ConfLeave to " << from;
    // Noted before the answer goes out, whatever becomes of the sending.
    core_.conversations.conferences->rememberDenied(*message.keyId);
    core_.sender.send(
        ConfLeave(*message.keyId, yul::yul_im::ConfLeaveReason::UnknownConference, nullptr),
        from.address(),
        {.protection = hvx::ProtectionContext{.keyName = from.sharedKeyName(), .counter = 0}});
    return std::nullopt;
  };
  try {
    const auto conference = Conversation::loadByExternalId(core_.db, *message.keyId);
    // The chat of two from which it has grown has the same id.
    if (!conference.has(Conversation::Conference)) {
      // Thrown to the handler below, so a chat of two with this id is treated like an unknown
      // conference: the invitation that turns it into one may still be on its way.
      throw data::not_found(printed(conference, " is no conference here"));
    }
    if (!conference.has(Conversation::Protected)) {
      throw not_delivered(
          printed("Received ProtectedMessage for ", conference, " that is not protected"));
    }
    // The prefix holds the conference's id in place of a recipient's pin, so one encrypted message
    // serves every member. The signing key still depends on the sender.
    return Cipher{
        conference.keyName(), conference.signingKeyName(from),
        makeUserIdPrefix(*from.pin, *message.keyId, message.nonce, counter, PrefixFlags::Both)};
  } catch (const Conversation::blocked&) {
    // A blocked conference skips the early messages: keeping its message would be no use.
    return leave("Conversation externalId=" + *message.keyId + " is blocked");
  } catch (const data::not_found& error) {
    // Who can't be told later has to learn now that it wasn't taken.
    if (from.protectionEnabled && core_.conversations.early->keep(envelope, *message.keyId)) {
      return std::nullopt;
    }
    return leave(error.what());
  }
}

void ProtectedMessages::prv_dispatch(const EnvelopeIn& envelope, const ProtectedMessage& message,
                                     const std::string& plaintext, const data::User& from) {
  // Ends up as a rejection with InvalidPayload in receiveProtectedMessage.
  if (plaintext.empty()) throw yul::yul_im::invalid_message("ProtectedMessage without a payload");
  auto expiry = core_.profile->messageExpiry;
  // The shorter time wins: 60 from the message and 3600 from the profile give 60. If the profile
  // has none, the largest 32-bit value stands in, so the message's 60 holds; if the message has
  // none, the profile's is kept.
  if (message.expiry) expiry = std::min<std::uint32_t>(*message.expiry, expiry.value_or(~0u));
  const EnvelopeIn inner{.timestamp = envelope.timestamp,
                         .packetInfo = envelope.packetInfo,
                         .isProtected = true,
                         .expiry = expiry};
  const auto* pos = reinterpret_cast<const std::uint8_t*>(plaintext.data());
  // The pointers reach into the plaintext, which ends with receiveProtectedMessage, so whoever
  // keeps bytes for longer has to copy them.
  core_.hvxMessenger.dispatchInbound(inner, pos, pos + plaintext.size(), {from.pin->text(), {}});
}

// Called from within a catch block, where a db_error would no longer meet the handlers beside it.
// It is therefore caught here, and the sender still gets his rejection.
void ProtectedMessages::prv_noticeMissingKeys(const data::User& from) try {
  data::User user(core_.db, from.id);  // what the packet has changed of him is told already
  user.checkProtectionKeys(core_.db, core_.profile);
  core_.users.process(user);
} catch (const db_error& error) {
  YUL_LOG(4) << owner_ << ": Could not determine protection enabled state for " << from
             << " ignoring: " << error.what();
}

bool ProtectedMessages::prv_rejectProtectedMessage(const ProtectedMessage& message,
                                                   Reason::type reason,
                                                   const data::User& from) const {
  // Without a messageId nothing is sent and the result is false, which callers turn into an
  // exception. The keyId names the conference; in a chat of two it is unset.
  return message.messageId &&
         prv_sendProtectedMessageRejected(*message.messageId, reason, from, message.keyId);
}

bool ProtectedMessages::prv_sendProtectedMessageRejected(
    std::int32_t messageId, Reason::type reason, const data::User& to,
    const std::optional<std::string>& conversationId) const {
  const ProtectedMessageRejected rejection(messageId, reason, conversationId);
  const auto outcome = core_.sender.send(rejection, to.address());
  const auto what = printed(" ProtectedMessageRejected to ", to.address(),
                            " with reason=", rejection.reason, " for messageId=", messageId);
  if (outcome) {
    YUL_LOG(5) << owner_ << ": " << outcome.result << what;
  } else {
    YUL_LOG(3) << owner_ << ": Failed to send" << what << ": " << outcome.result;
  }
  // True says that the sending succeeded, not that the peer has read the rejection. Callers rely
  // on it to choose between staying quiet and throwing.
  return bool(outcome);
}

}  // namespace kmx::core
