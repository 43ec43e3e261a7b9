#include "ui_service/ui_messenger/contacts/invitation_requests.h"

#include <span>

#include "messaging/invitations/invitation_manager.h"
#include "runtime/text/printed.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using data::Invitation;
using Method = Invitation::Method;

namespace {

std::optional<InvitationManager::Security> securityOf(const data::JsonReader& body) {
  const auto question = body.getOptionalString("securityQuestion");
  if (!question) return std::nullopt;
  return InvitationManager::Security{*question, body.get("securityAnswer").asString()};
}

InvitationManager::Details detailsOf(const data::JsonReader& body, const char* greetingKey) {
  return {.greeting = body.get(greetingKey).asString(),
          .security = securityOf(body),
          .categoryId = body.getOptionalInt64("categoryId"),
          .nickname = body.getOptionalString("nickname")};
}

}  // namespace

void InvitationRequests::contactInvitation(const UiRequest& request) {
  const auto& body = request.body;
  const auto pin = body.getOptional<data::Pin>("pin");
  if (!pin && !body.find("ecoId")) {
    YUL_LOG(3) << owner_
               << ": Unable to process contactInvitation, pin or ecoId is required: " << body.size()
               << " members";
    return;
  }
  auto details = detailsOf(body, "greeting");
  details.displayName = body.getOptionalString("displayName");
  if (!pin) return core_.invitations.inviteByEcoId(body.get("ecoId").asString(), details);
  details.vanityPin = body.getOptionalString("vanityPin");
  core_.invitations.inviteByPin(*pin, details);
}

void InvitationRequests::contactEmailInvitation(const UiRequest& request) {
  const auto& body = request.body;
  core_.invitations.inviteByEmail({.remote = body.get("remoteAddress").asString(),
                                   .accountId = std::int32_t(body.get("accountId").asUint32()),
                                   .local = body.get("localAddress").asString()},
                                  body.get("subject").asString(), detailsOf(body, "body"));
}

void InvitationRequests::contactInvitationAccept(const UiRequest& request) {
  const auto id = data::idMember(request.body);
  const auto answer = request.body.getOptionalString("securityAnswer");
  const auto categoryId = request.body.getOptionalInt64("categoryId");
  try {
    Invitation invitation(core_.db, id);
    if (invitation.direction != Invitation::Direction::Inbound) {
      YUL_LOG(3) << owner_ << ": Can't accept " << invitation
                 << "; invitation originated from this user";
    } else if (!invitation.securityQuestion.empty() && !answer) {
      YUL_LOG(3) << owner_ << ": Can't accept " << invitation
                 << "; response is missing a security answer";
    } else {
      core_.invitations.acceptInvitation(invitation, answer, categoryId);
    }
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Unable to accept invitation, id=" << id << ": " << error.what();
  }
}

void InvitationRequests::barcodeScreenState(const UiRequest& request) {
  const auto state = request.body.get("state").asString();
  if (state == "Visible") core_.invitations.setBarcodeHash(request.body.get("hash").asString());
  if (state == "Closed") core_.invitations.setBarcodeHash({});
}

void InvitationRequests::inviteCreate(const UiRequest& request) {
  const auto method = request.body.get("type").as<Method::type>();
  const auto cached = core_.invitations.createCachedInvitation(method, securityOf(request.body));
  const auto id = cached.id;
  if (cached.data.empty()) {
    YUL_LOG(2) << owner_ << ": Failed to create invitation for " << method
               << "; No response will be sent.";
    return;
  }
  if (method == Method::Nfc) {
    if (const auto previous = std::exchange(nfcInvitations_[request.source], id)) {
      YUL_LOG(4) << owner_ << ": Client with id=" << request.source
                 << " requested a new NFC  while one is outstanding; cleaning up previous "
                    "invitation with id="
                 << previous << " new invitation has id=" << id;
      prv_removeCachedInvitation(previous);
    }
  }
  sendReply(core_.ui, "inviteCreated", request.source,
            [&](data::JsonWriter& reply) { reply.add("id", id).add("invite", cached.data); });
}

void InvitationRequests::inviteSent(const UiRequest& request) {
  const auto id = prv_takeCached(request);
  try {
    Invitation invitation(core_.db, id);
    if (!invitation.setStatus(core_.db, Invitation::Status::Accepted)) return;
    invitation.markSent(core_.db);
    sendList(core_.ui, ListMessage::listAdd, list::pendingContact, std::span(&invitation, 1));
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Failed to load Invitation with id=" << id
               << "; clients will not be notified of the pending contact: " << error.what();
  }
}

void InvitationRequests::inviteCancelled(const UiRequest& request) {
  prv_removeCachedInvitation(prv_takeCached(request));
}

void InvitationRequests::inviteReceived(const UiRequest& request) {
  const auto& body = request.body;
  const auto data = body.get("invite").asString();
  const auto method = body.get("type").as<Method::type>();
  const bool autoAccept = body.get("autoAccept").asBool();
  if (method != Method::Email && method != Method::Nfc) {
    throw JsonError(yul::string::printed("InviteMethod ", method, " not supported"));
  }
  core_.invitations.processInviteData(data, method, autoAccept, body.getOptionalString("cookie"));
}

void InvitationRequests::onClientDisconnected(const std::string& source) {
  const auto entry = nfcInvitations_.extract(source);
  if (!entry) return;
  YUL_LOG(5) << owner_ << ": Client with id=" << source
             << " has disconnected; cleaning up cached NFC invitation with id=" << entry.mapped();
  prv_removeCachedInvitation(entry.mapped());
}

std::int64_t InvitationRequests::prv_takeCached(const UiRequest& request) {
  const auto id = data::idMember(request.body);
  const auto entry = nfcInvitations_.find(request.source);
  if (entry != nfcInvitations_.end() && entry->second == id) nfcInvitations_.erase(entry);
  return id;
}

void InvitationRequests::prv_removeCachedInvitation(std::int64_t id) {
  bool isShown = false;  // it has been sent already
  data::succeeds([&] { isShown = Invitation(core_.db, id).status != Invitation::Status::Cached; });
  if (Invitation::remove(core_.db, id)) {
    if (isShown) core_.invitations.publishRemoved({id});
    return;
  }
  YUL_LOG(3) << owner_ << ": Failed to remove cached invitation with id=" << id;
}

}  // namespace kmx::core
