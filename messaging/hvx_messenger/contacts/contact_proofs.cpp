/*
 * Keeps two devices agreed on whether they are each other's contacts, by handling failed
 * verifications, client versions, registration passwords and notices of deletion. A received
 * message is first matched with a stored user or contact by PIN, and ignored if there is none.
 * What it changes is stored first, and then passed on to the user manager, the chat's publisher or
 * the contact list queue. For deletions, partings_ keeps the notices that may have to be repeated,
 * and doubted_ the senders who were already asked for a better proof.
 */
#include <algorithm>

#include "messaging/conversations/publisher.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/users/user_manager.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/account/registration.h"
#include "protocol/contacts/contact_messages.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "security/shared_values.h"
#include "store/master_db.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact.h"
#include "store/people/contact_list_request.h"
#include "store/people/invitation.h"
#include "store/profile/profile.h"

namespace kmx::core {

using namespace yul::yul_im;
using data::Contact;
using yul::crypto::crypto_error;
using yul::crypto::shared::clientVersionRequest;

// Who is whose contact.

void ContactKeys::sendFailedContactVerification(const data::Pin& to) {
  // A receiver that handles the notice as prv_suggestInvitation does will put an invitation into
  // the chat, so none is sent before our own set-up has succeeded.
  if (core_.profile.setupState() != data::SyncState::Success) {
    YUL_LOG(4) << owner_ << ": Suppressing Failed ContactVerification because KMX is not setup";
    return;
  }
  YUL_LOG(4) << owner_ << ": Sending Failed ContactVerification";
  core_.sender.send(ContactVerification(false, {}, {}, {}, {}, ContactVerification::State::Failed,
                                        {}, {}, {}, {}),
                    RecipientAddress(to.text()));
}

void ContactKeys::receiveContactVerification(const EnvelopeIn& envelope,
                                             const ContactVerification& message,
                                             const data::Pin& from) {
  std::unique_ptr<data::User> user;
  try {
    user = owner_.getSenderUser(from, envelope);
  } catch (const data::not_found&) {
    YUL_LOG(5) << owner_ << ": Ignoring ContactVerification from unknown " << from;
    return;
  } catch (const yul::db::db_error& error) {
    YUL_LOG(4) << owner_ << ": Ignoring ContactVerification from " << from << ": " << error.what();
    return;
  }
  // The failed state is looked at first, whatever else the message holds. Otherwise only an answer
  // that repeats the text of clientVersionRequest is taken; requests end in the log.
  if (message.state == ContactVerification::State::Failed) {
    prv_suggestInvitation(envelope, *user);
  } else if (!message.isRequest && message.message == clientVersionRequest) {
    prv_takeClientVersion(message, *user);
  } else {
    YUL_LOG(4) << owner_ << ": Unable to process " << message.name() << " from " << from
               << "; no support for received message";
  }
}

// We aren't a contact of that user's: the chat with him says so, but not twice in a row.
void ContactKeys::prv_suggestInvitation(const EnvelopeIn& envelope, data::User& user) try {
  using data::TextMessage;
  using Type = TextMessage::Type;
  YUL_LOG(5) << owner_ << ": Received Failed ContactVerification from " << user;
  yul::db::Transaction transaction(core_.db.database());
  std::unique_ptr<data::Participant> party;
  // Also fills party, which the note below needs. A chat created here is part of the transaction,
  // so it isn't kept without its note.
  auto chat = data::Conversation::getOrCreateContactChat(core_.db, user, std::nullopt, party);
  // An empty chat has no last message to load. In any other, an invitation as the last entry means
  // that the user has been told; once something else follows it, a new note is written.
  if (chat.messageCount) {
    const auto last =
        TextMessage::loadByConversationUriAndOrdinal(core_.db, chat.uri, chat.messageOrdinal).type;
    if (last == Type::ContactReInvite || last == Type::ContactInvite) {
      YUL_LOG(5) << owner_ << ": Ignoring duplicate ContactVerification::Failed";
      return;
    }
  }
  TextMessage note(core_.db, chat, *party,
                   user.isContact() ? Type::ContactReInvite : Type::ContactInvite,
                   {.timestamp = envelope.timestamp});
  transaction.commit();
  // Published after the commit, so the UI doesn't show a note that the database then fails to
  // keep.
  core_.conversations.publisher->publishMessage(chat, note);
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to request " << user
             << " be re-invited to the user's contact list: " << error.what();
}

// The answer proves itself with our registration password, which only contacts have.
void ContactKeys::prv_takeClientVersion(const ContactVerification& message, data::User& user) try {
  constexpr auto unable =
      ": Unable to process ContactVerification response for clientVersionRequest from ";
  std::string digest, expected;
  // The expected proof is the hex text of the MD5 digest over the request's text followed by our
  // registration password. The sender has to build it in the same order and the same notation to
  // match.
  core_.crypto.md5(std::string(clientVersionRequest) + core_.profile->registrationPassword, digest);
  yul::string::hex::encode(expected, digest);

  if (!user.isContact()) {
    YUL_LOG(5) << owner_ << ": Ignoring ContactVerification response from non-contact " << user;
  } else if (!message.clientVersion) {
    YUL_LOG(6) << owner_ << ": Received ContactVerification response for clientVersionRequest from "
               << user << " without a client version; assuming client version is old";
  } else if (!message.hash) {
    YUL_LOG(4) << owner_ << unable << user << "; missing required verification hash";
  } else if (message.hash != expected) {
    YUL_LOG(4) << owner_ << unable << user
               << "; verification hash=*sensitive* does not match expected=*sensitive*";
  } else if (const std::uint32_t version = *message.clientVersion; version != user.clientVersion) {
    yul::db::Transaction transaction(core_.db.database());
    // The new version and the queued update for the server are stored together, so the server's
    // list can't miss a change that was kept here. Sending waits until both are committed.
    user.update(core_.db, {.clientVersion = version});
    data::ContactListRequest::addUpdate(core_.db, *user.contactId);
    transaction.commit();
    core_.users.process(user);
    owner_.contactList->processContactListRequests();
  }
} catch (const crypto_error& error) {
  YUL_LOG(3) << owner_ << ": Can't hash ContactVerification response from " << user
             << "; ignoring: " << error.what();
} catch (const yul::db::db_error& error) {
  YUL_LOG(4) << owner_ << ": Unable to update clientVersion for " << user
             << " in response to ContactVerification: " << error.what();
}

void ContactKeys::receiveRegistrationInfo(const EnvelopeIn&, const RegistrationInfo& message,
                                          const data::Pin& from) try {
  // Throws not_found for a sender who is no contact, which the handler below treats as a message
  // to ignore. As the user comes from a contact, contactId is set.
  auto user = Contact::byPin(core_.db, from).user;
  yul::db::Transaction transaction(core_.db.database());
  // Leaves without a commit when the password wasn't set; then there is no pass over the queue and
  // no news for the user manager either.
  if (!Contact::setRegistrationPassword(core_.db, *user.contactId, message.password)) return;
  transaction.commit();
  YUL_LOG(5) << owner_ << ": Updated registration password for " << user;
  owner_.contactList->processContactListRequests();
  core_.users.process(user);
} catch (const data::not_found&) {
  YUL_LOG(5) << owner_ << ": Ignoring RegistrationInfo message from non-contact with pin=" << from;
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Failed to update registration password for contact, pin=" << from
             << ": " << error.what();
}

// The end of a contact.

void ContactKeys::sendDeleteContactBlob(const RecipientAddress& to,
                                        const std::optional<std::string>& encryptedEncryptionKey) {
  const auto& pin = core_.profile.pin();
  // Noted before the proof is made, so the PIN counts as parted even if the encryption fails and
  // no notice goes out.
  parted_.insert(data::Pin(to.pin));
  try {
    std::string proof;
    // The proof is our own PIN, encrypted with the contact's key. The other side decrypts it and
    // compares it with the PIN it has stored for us, as prv_isProven does.
    core_.crypto.encryptToBase64(keyOf(encryptedEncryptionKey.value_or("")), pin.text(), proof,
                                 true);
    const auto sent = core_.sender.send(DeleteContactBlob(proof, {}), to);
    // Remembered only if the message was accepted for sending. Recipient and key are kept with its
    // id because the contact may be gone from the database when repeatDeleteContactBlobs needs
    // them.
    if (sent) partings_.add(sent.id, {{to}, encryptedEncryptionKey});
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Unable to encrypt profile pin=" << pin
               << " using contact's encryptionKey: " << error.what()
               << "; DeleteContactBlob will not be sent";
  }
}

// Collects the keys from accepted inbound invitations that differ from the key the contact has
// now. Without a PIN there are no invitations to look up, and the result is empty.
std::vector<std::string> ContactKeys::keysOnTheWay(const Contact& contact) const {
  using data::Invitation;
  std::vector<std::string> keys;
  std::vector<Invitation> invitations;
  if (contact.user.pin) {
    Invitation::loadByPin(core_.db, *contact.user.pin, Invitation::Direction::Inbound, invitations);
  }
  std::string own;
  try {
    if (!contact.encryptedEncryptionKey.empty()) own = keyOf(contact.encryptedEncryptionKey);
    for (const auto& invitation : invitations) {
      const auto& key = invitation.encryptionKey;
      const bool isAccepted = invitation.status == Invitation::Status::Accepted && !key.empty();
      // Compared in plain form but returned as prv_keyForRecord makes it. If the contact has no
      // key yet, own is empty and each accepted key counts.
      if (isAccepted && key != own) keys.push_back(prv_keyForRecord(key));
    }
  } catch (const crypto_error& error) {
    // A failure ends the search but not the call: the keys found before it are still returned.
    YUL_LOG(4) << owner_ << ": Can't tell which keys " << contact << " has: " << error.what();
  }
  return keys;
}

// Then the end of the old contact would be that of the new one.
bool ContactKeys::prv_isWantedAgain(const data::Pin& pin) const {
  using data::Invitation;
  // An existing contact settles it. Failing that, an accepted invitation in either direction is
  // enough, since a contact may be about to come from it; one in another status doesn't count.
  if (data::succeeds([&] { Contact::byPin(core_.db, pin); })) return true;
  for (const auto direction : {Invitation::Direction::Outbound, Invitation::Direction::Inbound}) {
    std::vector<Invitation> invitations;
    Invitation::loadByPin(core_.db, pin, direction, invitations);
    const auto isAccepted = [](const Invitation& invitation) {
      return invitation.status == Invitation::Status::Accepted;
    };
    if (std::ranges::any_of(invitations, isAccepted)) return true;
  }
  return false;
}

void ContactKeys::repeatDeleteContactBlobs() {
  // Runs over what take() hands out and not over partings_ itself, because sendDeleteContactBlob
  // adds new entries to partings_ during the loop. Each entry was stored with a single recipient,
  // hence front().
  for (const auto& [to, encryptedEncryptionKey] : partings_.take()) {
    if (prv_isWantedAgain(data::Pin(to.front().pin))) continue;
    sendDeleteContactBlob(to.front(), encryptedEncryptionKey);
  }
}

void ContactKeys::receiveDeleteContactBlob(const EnvelopeIn&, const DeleteContactBlob& message,
                                           const data::Pin& from) try {
  auto contact = Contact::byPin(core_.db, from);
  if (!prv_isProven(message, contact)) {
    // Our keys may differ. He answers with a proof by a new one if he means it.
    if (doubted_.insert(from).second) sendContactKeyExchange(contact);
    return;
  }
  // For the user's lists. Without the key, so that the contact gets no notice back.
  const data::CollateralChanges::RemovedContact removed{
      contact.user.details.categoryId, contact.user.uri(), contact.user.pin, std::nullopt};
  // The contact is moved away here, which is why its category, URI and PIN were copied into
  // removed beforehand. queueRemove leaves a removal in the queue, and the pass below sends it to
  // the server.
  auto user = Contact::remove(core_.db, std::move(contact), {.queueRemove = true});
  user.collateral().removedContacts.push_back(removed);
  owner_.contactList->processContactListRequests();
  core_.users.process(user);
} catch (const data::not_found&) {
  YUL_LOG(5) << owner_ << ": Received DeleteContactBlob from " << from << "; ignoring";
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't process DeleteContactBlob from " << from << ": " << error.what();
}

// Old clients have no proof to give.
bool ContactKeys::prv_isProven(const DeleteContactBlob& message, const Contact& contact) const {
  constexpr auto cant = ": Can't process DeleteContactBlob from ";
  // Below Version2_5 the notice is accepted as it is; from that version on a missing, unreadable
  // or wrong proof gives false.
  if (contact.user.clientVersion < ClientVersion::Version2_5) return true;
  if (!message.encryptedDevicePIN) {
    YUL_LOG(2) << owner_ << cant << contact << "; encryptedDevicePin is missing";
    return false;
  }
  YUL_LOG(6) << owner_ << ": Verifying encrypted device pin";
  // Changed between the two steps, so that the one handler below can tell whether the contact's
  // key or the PIN couldn't be decrypted.
  const char* failure = "; failed to decrypt contact's encryptionKey: ";
  try {
    const auto key = keyOf(contact.encryptedEncryptionKey);
    failure = "; verification of encrypted device PIN failed: ";
    const auto pin = core_.crypto.decryptPin(key, *message.encryptedDevicePIN);
    if (pin == contact.user.pin) return true;
    YUL_LOG(2) << owner_ << cant << contact << "; decrypted device pin=" << pin
               << " does not match the contact's PIN";
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << cant << contact << failure << error.what();
  }
  return false;
}

}  // namespace kmx::core
