/*
 * Answers a request for a user's picture either with the image on a stream or with a file path in
 * a "requestAvatarResult" reply. The request is checked first, and its source and id travel on as
 * an Asker through every later step, including the download callbacks. Small pictures of the local
 * user and of contacts come from local storage; those of other users, and large ones that aren't
 * on disk yet, are asked of the bus client. A streamed download is passed straight on, while a
 * large one is recorded first and answered with its path.
 */
#include "ui_service/ui_messenger/contacts/avatar_requests.h"

#include "services/profile_service/bus_client.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"
#include "transfer/avatars/avatar_manager.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using Download = BusClient::AvatarResult;

void AvatarRequests::requestAvatar(const UiRequest& request) try {
  const auto& body = request.body;
  const auto streamId = body.getOptionalString("streamId");
  const auto cookie = body.getOptionalString("cookie");
  const auto large = body.getOptionalBool("requestLarge");
  // A stream id excludes both other members, even "requestLarge": false, since has_value() looks
  // at presence only. Without a stream id the cookie is required, which is what makes *cookie
  // below valid.
  if (streamId ? cookie || large.has_value() : !cookie) {
    YUL_LOG(3) << owner_ << ": Refusing to process invalid requestAvatar message; " << body;
    return;
  }
  const auto uri = protocol::AnyUserUri::parse(body.get("userUri").asString());
  const Asker asker{request.source, streamId ? *streamId : *cookie};
  // A URI that names no user holds a registration ID instead. That can only be streamed, because
  // the search for files needs a user; with a cookie it ends in the exception.
  if (const auto* user = uri.first()) {
    streamId ? prv_streamAvatar(asker, *user) : prv_findFile(asker, *user, large.value_or(false));
  } else if (streamId) {
    prv_streamDownload(asker, uri.second()->value());
  } else {
    throw protocol::invalid_uri(uri.text(), "wrong type");
  }
} catch (const protocol::invalid_uri& error) {
  YUL_LOG(3) << owner_ << ": Refusing to process requestAvatar message: " << error.what();
}

void AvatarRequests::prv_streamAvatar(const Asker& asker, const data::UserUri& uri) {
  try {
    const data::User user(core_.db, uri.value());
    // The id 0 stands for the local user, whose hash is kept in the profile and not in the user's
    // record.
    if (user.id == 0 || user.isContact()) {
      const auto& hash = user.id == 0 ? core_.profile->avatarHash : user.details.avatarHash;
      if (std::string image; core_.avatars.loadSmallAvatar(user.id, hash, image)) {
        return core_.ui.sendStream(asker.id, asker.source, image);
      }
      YUL_LOG(2) << owner_ << ": Can't load avatar for " << uri
                 << "; sending streamError for id=" << asker.id;
    } else if (user.regId) {
      // Returns because the download sends its own answer. Each branch that has answered leaves
      // this way, so whoever reaches the end has had none and gets exactly one streamError there.
      return prv_streamDownload(asker, *user.regId);
    } else {
      YUL_LOG(5) << owner_ << ": Could not ask BUS for avatar of " << user
                 << "; no registration ID";
    }
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Error handling JSON requestAvatar object: " << error.what()
               << "; sending streamError for id=" << asker.id;
  }
  core_.ui.sendStreamError(asker.id, asker.source);
}

void AvatarRequests::prv_streamDownload(const Asker& asker, std::int64_t registrationId) {
  // The asker is captured by value, since the callback may run after this method and its arguments
  // are gone.
  const auto onAvatar = [this, asker](Download::type result, const BusClient::Avatar& avatar) {
    result == Download::Success ? core_.ui.sendStream(asker.id, asker.source, avatar.image)
                                : core_.ui.sendStreamError(asker.id, asker.source);
  };
  if (!core_.bus.requestAvatar(registrationId, onAvatar)) {
    core_.ui.sendStreamError(asker.id, asker.source);
  }
}

void AvatarRequests::prv_findFile(const Asker& asker, const data::UserUri& uri, bool large) try {
  using Result = RequestAvatarResult;
  const auto& avatars = core_.avatars;
  // The local user has no contact to load; whether a path exists decides between Success and
  // NotSet.
  if (uri.value() == 0) {
    const auto path = large ? avatars.localLargeAvatarPath() : avatars.localSmallAvatarPath();
    return prv_sendRequestAvatarResult(asker, path ? Result::Success : Result::NotSet, path);
  }

  const data::Contact contact(core_.db, uri);
  const auto& hash = contact.user.details.avatarHash;
  // The hash is checked before any path is asked for: an empty one means that the contact has no
  // picture of either size.
  if (hash.empty()) {
    prv_sendRequestAvatarResult(asker, Result::NotSet);
  } else if (!large) {
    prv_sendRequestAvatarResult(asker, Result::Success, avatars.smallAvatarPath(uri.value(), hash));
  } else if (const auto path = avatars.largeAvatarPath(uri.value(), hash)) {
    // A large picture that is already on disk saves the download, which otherwise needs both a URL
    // that isn't empty and a registration ID.
    prv_sendRequestAvatarResult(asker, Result::Success, path);
  } else if (!contact.largeAvatarUrl.value_or("").empty() && contact.user.regId) {
    prv_downloadLarge(asker, contact);
  } else {
    YUL_LOG(5) << owner_ << ": No large avatar set for " << contact;
    prv_sendRequestAvatarResult(asker, Result::NotSet);
  }
} catch (const data::not_found& error) {
  // An unknown contact is treated like an invalid request, logged and not answered, while other
  // database errors below are answered with Failure.
  YUL_LOG(3) << owner_ << ": Refused to process requestAvatar message: " << error.what();
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Failed to process requestAvatar message: " << error.what();
  prv_sendRequestAvatarResult(asker, RequestAvatarResult::Failure);
}

void AvatarRequests::prv_downloadLarge(const Asker& asker, const data::Contact& contact) {
  using Result = RequestAvatarResult;
  const auto regId = *contact.user.regId;
  // The callback keeps the hash as it was when the download began, and the registration ID instead
  // of the contact, so that the contact is read afresh when the picture arrives.
  const auto onAvatar = [this, asker, regId, hash = contact.user.details.avatarHash](
                            Download::type result, const BusClient::Avatar& avatar) {
    const auto path =
        result == Download::Success ? prv_recordLarge(regId, hash, avatar.image) : std::nullopt;
    // Success depends on the path and not on the download alone: a picture that arrived but wasn't
    // recorded is reported as Failure.
    prv_sendRequestAvatarResult(asker, path ? Result::Success : Result::Failure, path);
  };
  if (!core_.bus.requestAvatar(*contact.largeAvatarUrl, regId, onAvatar)) {
    YUL_LOG(3) << owner_ << ": Failed to download large avatar for " << contact;
    prv_sendRequestAvatarResult(asker, Result::Failure);
  }
}

// Gives the path of the recorded file, or nothing if the contact is gone, his hash has changed, or
// recording failed. If the download began under hash A and the contact now has B, the image is
// dropped.
std::optional<std::string> AvatarRequests::prv_recordLarge(std::int64_t registrationId,
                                                           const std::string& hash,
                                                           const std::string& image) {
  try {
    const auto contact = data::Contact::byRegistrationId(core_.db, registrationId);
    // A picture that was replaced during its download mustn't pass for the new one.
    if (contact.user.details.avatarHash == hash &&
        core_.avatars.recordLargeAvatar(contact.user, hash, image)) {
      return core_.avatars.largeAvatarPath(contact.user.id, hash);
    }
  } catch (const data::not_found& error) {
    YUL_LOG(5) << owner_ << ": Ignoring large avatar response: " << error.what();
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Unable to process large avatar response: " << error.what();
  }
  return std::nullopt;
}

void AvatarRequests::prv_sendRequestAvatarResult(const Asker& asker,
                                                 RequestAvatarResult::type result,
                                                 const std::optional<std::string>& path) {
  // Only requests with a cookie get here, so the asker's id is that cookie, by which the interface
  // matches the reply to its request.
  sendReply(core_.ui, "requestAvatarResult", asker.source, [&](data::JsonWriter& reply) {
    reply.add("cookie", asker.id).add("result", data::nameOf(result)).addOptional("path", path);
  });
}

}  // namespace kmx::core
