/*
 * Creates, changes and deletes posts in the user's channels, and tells the user interface how it
 * went. A new post is first stored as a PendingPost, then its image is uploaded if it has one,
 * then it is sent; success replaces the stored row with the published post, failure marks the row.
 * Changes to published posts have no such row: an Edit travels through the callbacks instead, and
 * answers go to its client. Callbacks for new posts carry only the row's id and look it up again,
 * since the user can remove it at any moment.
 */
#include "channels/messenger/owned/post_editing.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/images/image_uploads.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/channel.h"

namespace kmx::channels {
namespace {

using Reading = ImageUploads::Reading;

// Serves creation and update alike. The image is the result of an upload, not the path on this
// device.
std::string bodyOf(const PostText& text) {
  return jsonText([&](JsonWriter& body) {
    body.addOptional("content", text.content)
        .addOptional("title", text.title)
        .addOptional("image", text.image);
  });
}

// The braces fill CropRect by position, so this order has to match its members. The values arrive
// as texts: "640" becomes 640.
data::PendingPost::CropRect readCropRect(const JsonReader& rect) {
  const auto read = [&](const char* key) {
    return rect.get(key).asValue().asFromString<std::uint32_t>();
  };
  return {read("width"), read("height"), read("xOffset"), read("yOffset")};
}

}  // namespace

// How the log begins, for each reason.
struct PostEditing::Refusal {
  // Callers that give two texts get the second one for a failed lookup as well.
  const char *unknown, *notOwned, *unloadable = notOwned;
};

// Loading the channel settles everything at once: a missing one throws not_found, a failing
// database throws db_error, and a loaded one is asked for its owner. A null result means that the
// caller may go on.
const char* PostEditing::prv_refusal(const Refusal& words, const std::string& channelId) const try {
  if (data::Channel(core_.db, channelId).isOwner()) return nullptr;
  YUL_LOG(3) << messengerName << words.notOwned
             << " User does not own channelId=" << inQuotes(channelId);
  return "ChannelNotOwned";
} catch (const not_found&) {
  YUL_LOG(3) << messengerName << words.unknown << " channelId=" << inQuotes(channelId)
             << " does not exist.";
  return "ChannelUnknown";
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << words.unloadable
             << " Failed to lookup channelId=" << inQuotes(channelId) << ": " << e.what();
  return "GeneralFailure";
}

// New posts.

void PostEditing::addPendingPosts(const JsonArray& elements) {
  constexpr Refusal refusal{": Can't post to channel. Skipping PendingPost with",
                            ": Can't post to channel. Skipping PendingPost;",
                            ": Can't post to channel. Skipping PendingPost; Skipping PendingPost;"};
  for (const auto& element : elements) {
    // Declared outside the try so that the database handler can still name the channel. Each
    // element has its own try, so a bad one doesn't keep the others from being posted.
    std::string channelId;
    try {
      channelId = channelIdOf(element.asObject());
      if (prv_refusal(refusal, channelId)) continue;
      prv_addPendingPost(channelId, element.asObject());
    } catch (const json_error& e) {
      YUL_LOG(3) << messengerName << ": Skipping pendingPost that can not be parsed: " << e.what();
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName << ": Can't insert post to database; Skipping PendingPost with "
                 << "channelId=" << inQuotes(channelId) << ": " << e.what();
    }
  }
}

void PostEditing::prv_addPendingPost(const std::string& channelId, const JsonReader& element) {
  const auto imagePath = element.getOptionalString("imagePath");
  const auto crop = element.find("cropRect");
  // Checked before the row is made, so an ignored post leaves nothing in the database or in the
  // list.
  if (crop && !imagePath) {
    YUL_LOG(4) << messengerName
               << ": Received cropping rectangle with no image path; ignoring post "
               << "with channelId=" << inQuotes(channelId);
    return;
  }
  // This constructor inserts the row, while the one that takes an id loads it. The arguments are
  // read first, so an element that can't be parsed throws before anything is stored.
  const PendingPost post(core_.db, channelId, element.get("content").asString(),
                         element.getOptionalString("title"), imagePath,
                         element.getOptionalString("imageHash"),
                         crop ? std::optional(readCropRect(crop->asObject())) : std::nullopt);
  // The entry must be in the list before the next step, which can fail at once, for example on an
  // unreadable image. That failure is sent as a change to this entry.
  sendOne(core_.ui, listAdd, list::pendingPost, post);
  imagePath ? prv_uploadImageOf(post) : prv_sendPost(post, std::nullopt);
}

void PostEditing::prv_uploadImageOf(const PendingPost& post) {
  using Error = PendingPost::Error;
  // The callbacks below keep the id and not the post, which is a local of the caller and gone by
  // the time they run.
  const auto id = post.id;
  std::string image;
  const auto result = owner_.uploads->readImageFile(*post.imagePath, "post image", image);
  if (result != Reading::Done) {
    return prv_failPendingPost(
        id, result == Reading::TooLarge ? Error::ImageTooLarge : Error::ImageInvalidPath);
  }
  const auto onPublished = [id, this](const std::string& publishResult, const std::string&) {
    YUL_LOG(5) << messengerName << ": Successfully uploaded image for PendingPost with id=" << id;
    try {
      // Loaded afresh: when the row has been removed during the upload, this throws and nothing is
      // sent to the service.
      prv_sendPost(PendingPost(core_.db, id), publishResult);
    } catch (const not_found& e) {  // the user has removed it
      YUL_LOG(5) << messengerName << ": Can't find pending post with pendingPostId=" << id << ": "
                 << e.what();
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName << ": Error on loading pending post with pendingPostId=" << id
                 << ": " << e.what();
      prv_failPendingPost(id, Error::NetworkFailure);
    }
  };
  // The image is moved into the upload and is not to be used after this. Its failure handler
  // ignores the flag, so a failed upload ends as NetworkFailure whatever the cause.
  owner_.uploads->uploadImage(
      {.channelId = post.channelExternalId,
       .bytes = std::move(image),
       .crop = post.cropRect(),
       .hash = post.imageHash,
       .attributesName =
           "the media storage attributes of uploading image for post with pendingPostId=" +
           std::to_string(id),
       .isWanted = [id, this] { return prv_isPending(id); },
       .onPublished = onPublished,
       .onFailure = [id, this](bool) { prv_failPendingPost(id, Error::NetworkFailure); }});
}

// The user may have removed it.
bool PostEditing::prv_isPending(std::int64_t id) const try {
  // Loaded only to see whether it throws.
  const PendingPost post(core_.db, id);
  return true;
} catch (const not_found& e) {
  YUL_LOG(5) << messengerName << ": Can't find pending post with pendingPostId=" << id << ": "
             << e.what();
  return false;
} catch (const db_error&) {
  // A failing database doesn't show that the post was removed. Answering yes lets
  // prv_failPendingPost still report the error.
  return true;
}

void PostEditing::prv_sendPost(const PendingPost& post, const std::optional<std::string>& image) {
  using Error = PendingPost::Error;
  const PostText text{post.content, post.title, image};
  const auto onResponse = [this, text, id = post.id,
                           channelId = post.channelExternalId](const Response& response) {
    if (response.status == 201) return prv_onPostCreated(id, channelId, text, response.entity);
    YUL_LOG(2) << messengerName << ": Received error response from server when attempting to add a "
               << "post for pendingPostId=\"" << id << "\"; response status=" << response;
    // The status alone is not enough: a 404 without the channelGone code in its body ends as
    // NetworkFailure.
    const bool isGone =
        response.status == 404 && notFoundCode(response.entity) == code::channelGone;
    // Has to come before isGone below. Once the channel is dropped, the pending post goes too, and
    // prv_failPendingPost would find no row and stay silent.
    prv_failPendingPost(id, response.status == 401 ? Error::AuthorizationFailure
                            : isGone               ? Error::UnknownChannelId
                                                   : Error::NetworkFailure);
    owner_.removal->isGone(response, channelId);  // the pending post goes with the channel
  };
  const auto url = core_.client.feedPath(post.channelExternalId);
  // False means that the request was not sent, so the post is marked as failed right here.
  if (!core_.client.post(url, bodyOf(text), onResponse)) {
    YUL_LOG(2) << messengerName << ": Can't send channel post for url=" << inQuotes(loggedUrl(url));
    prv_failPendingPost(post.id, Error::NetworkFailure);
  }
}

// The user may have removed the pending post meanwhile: it is published all the same.
void PostEditing::prv_onPostCreated(std::int64_t id, const std::string& channelId,
                                    const PostText& sent, const std::string& entity) try {
  // Done before the response is parsed, so an unreadable answer doesn't leave a published post
  // pending. It also takes the entry off the list before the published post is shown, so the two
  // don't appear together. When the user has already removed the row, there is no entry to take
  // off.
  if (PendingPost::remove(core_.db, id)) {
    sendOne(core_.ui, listRemove, list::pendingPost, Emittable(id));
  }
  if (!data::Channel::isOwner(core_.db, channelId)) return;  // it has gone meanwhile
  // Handed to readPost by pointer and then to publishRecent, so the post must be read before the
  // recent ones are published.
  data::ChannelPost::Removed trimmed;
  const auto post = owner_.posts->readPost(channelId, JsonReader(entity),
                                           {.trimmed = &trimmed, .defaults = sent});
  owner_.posts->noteChange(post.externalId);
  owner_.posts->publishPost(post);
  owner_.posts->publishRecent(channelId, std::span(&post, 1), trimmed);
  owner_.globals->setHasNewChannelUpdate();
  owner_.publisher->refreshStats(channelId);
} catch (const json_error& e) {
  // The service has the post by now, so trouble from here on is logged and not reported as a
  // failure to post.
  YUL_LOG(3) << messengerName << ": Can't process post response; " << e.what();
} catch (const db_error& e) {
  YUL_LOG(3) << messengerName << ": Can't process post response; " << e.what();
}

void PostEditing::prv_failPendingPost(std::int64_t id, PendingPost::Error::type error) {
  // A removed post has no entry that could show the error.
  if (!prv_isPending(id)) return;
  YUL_LOG(4) << messengerName << ": Responding with error when creating post with id=" << id;
  const PendingPost::Failure failure{id, error};
  // The user interface is told even if the error can't be stored. It then shows the failure,
  // though the row doesn't have it.
  if (!PendingPost::setError(core_.db, failure)) {
    YUL_LOG(4) << messengerName << ": Failed to update PendingPost with id=" << id
               << " with mostRecentError=" << error;
  }
  sendOne(core_.ui, listChange, list::pendingPost, failure);
}

void PostEditing::removePendingPosts(const JsonArray& elements) {
  // Collects the ids that really had a row and sends them as one message. If 3, 4 and 5 are asked
  // for and 4 is already gone, the list loses 3 and 5. Nothing is cancelled at the service: a post
  // already on its way is still published.
  std::vector<Emittable> removed;
  forEachObject(elements, [&](const JsonReader& element) {
    const auto id = kmx::data::idMember(element);
    YUL_LOG(5) << messengerName << ": Processing request to remove pendingPostId=" << id;
    if (PendingPost::remove(core_.db, id)) {
      removed.emplace_back(id);
    } else {
      YUL_LOG(3) << messengerName << ": Skipping request to remove pendingPostId=" << id;
    }
  });
  sendList(core_.ui, listRemove, list::pendingPost, removed);
}

// Published ones.

void PostEditing::requestChannelPostUpdate(const UiRequest& request) {
  const auto& body = request.body;
  // Read before anything else because every error answer needs it. A request without a channel or
  // post id throws to the caller instead of being answered here.
  const Edit edit{"channelUpdatePostError", replyTo(request), channelIdOf(body),
                  body.get("postId").asString()};
  // The image stays unset here and is filled in only after an upload.
  const PostText text{body.get("content").asString(), body.getOptionalString("title")};
  const auto imagePath = body.getOptionalString("imagePath");
  const auto imageHash = body.getOptionalString("imageHash");
  constexpr Refusal refusal{": Can't update post for channel", ": Can't update post for channel."};
  if (const char* error = prv_refusal(refusal, edit.channelId)) {
    return prv_respondError(edit, error);
  }
  if (imagePath == "") {
    YUL_LOG(4) << messengerName << ": Received empty image path, ignoring post's image";
  }
  if (!imagePath || imagePath->empty()) {
    // Waits if an image for the same post is still uploading. Say edit A has an image and edit B,
    // made a second later, only text: B is held until A's update has gone out. Sent at once, B
    // would be overwritten by A.
    return turns_.take(edit.postId, [=, this] { prv_sendPostUpdate(edit, text); });
  }

  // Read now and not when the turn comes, so a bad path is answered at once and never holds up
  // other edits of the post.
  std::string image;
  const auto result = owner_.uploads->readImageFile(*imagePath, "post image", image);
  if (result != Reading::Done) {
    return prv_respondError(edit,
                            result == Reading::TooLarge ? "ImageTooLarge" : "ImageInvalidPath");
  }
  const auto onPublished = [=, this](const std::string& publishResult, const std::string&) {
    YUL_LOG(5) << messengerName
               << ": Successfully uploaded updated image for Post with id=" << edit.postId;
    // The order matters: this update must go out before onUploadEnded releases the waiting edits,
    // or the older text would be the last to arrive.
    prv_sendPostUpdate(edit, {text.content, text.title, publishResult});
    turns_.onUploadEnded(edit.postId);
  };
  const auto onFailure = [=, this](bool) {
    prv_respondError(edit, "NetworkFailure");
    // A failed upload has to end its turn as well, otherwise later edits of this post would wait
    // forever.
    turns_.onUploadEnded(edit.postId);
  };
  const ImageUploads::Upload upload{
      .channelId = edit.channelId,
      .bytes = std::move(image),
      .hash = imageHash,
      .attributesName =
          "media storage attributes for uploading new image for post with id=" + edit.postId,
      .onPublished = onPublished,
      .onFailure = onFailure};
  // The upload is captured by value, as the lambda may be kept until an earlier upload ends, long
  // after this method has returned.
  turns_.takeUpload(edit.postId, [=, this] { owner_.uploads->uploadImage(upload); });
}

// Nothing when the post's id is none; the client has been told then.
std::optional<std::string> PostEditing::prv_pathOf(const Edit& edit, const char* verb) {
  // The user interface knows the post by a sequence; the service's path needs the external id
  // inside it.
  if (const auto key = data::parseSequence(edit.postId)) {
    return core_.client.feedPath(edit.channelId, key->externalId);
  }
  YUL_LOG(3) << messengerName << ": Unable to process " << verb
             << " channel post; Can't parse sequence =" << inQuotes(edit.postId);
  prv_respondError(edit, "PostIdInvalid");
  return std::nullopt;
}

void PostEditing::prv_sendPostUpdate(const Edit& edit, const PostText& text) {
  const auto onResponse = [=, this](const Response& response) {
    if (response.status == 200) return prv_onPostUpdated(edit, text, response.entity);
    YUL_LOG(2) << messengerName << ": Error updating post id=" << inQuotes(edit.postId) << ": "
               << response;
    // isGone comes first, so a vanished channel is reported as ChannelUnknown and other failures
    // as whatever failureOf makes of them.
    prv_respondError(edit, owner_.removal->isGone(response, edit.channelId, edit.client.cookie)
                               ? "ChannelUnknown"
                               : failureOf(response, "NetworkFailure"));
  };
  const auto url = prv_pathOf(edit, "update");
  // Without a url prv_pathOf has already answered, so no second error is sent.
  if (url && !core_.client.put(*url, bodyOf(text), onResponse)) {
    YUL_LOG(2) << messengerName
               << ": Can't send request to update post with url=" << inQuotes(loggedUrl(*url));
    prv_respondError(edit, "NetworkFailure");
  }
}

void PostEditing::prv_onPostUpdated(const Edit& edit, const PostText& sent,
                                    const std::string& entity) {
  // Shared by both handlers. The service has accepted the change by then, so the client gets no
  // error.
  const auto log = [&](const std::exception& e) {
    YUL_LOG(2) << messengerName
               << ": Can't parse the update post response  channelId=" << inQuotes(edit.channelId)
               << ": " << e.what();
  };
  try {
    data::ChannelPost::Fields changes(edit.channelId, edit.postId);
    const JsonReader answer(entity);
    // An answer without this time throws here, before the store or the user interface has been
    // touched.
    changes.timeUpdated = answer.get("timeUpdated").asUint64();
    ServiceReader::readPostText(answer, sent, changes);
    owner_.posts->update(changes);
    owner_.posts->publishChanges(edit.channelId, std::span(&changes, 1),
                                 {.cookie = edit.client.cookie});
  } catch (const json_error& e) {
    log(e);
  } catch (const data::exception& e) {
    log(e);
  }
}

void PostEditing::requestChannelPostDelete(const UiRequest& request) {
  const Edit edit{"channelDeletePostError", replyTo(request), channelIdOf(request.body),
                  request.body.get("postId").asString()};
  constexpr Refusal refusal{": Can't remove post from channel",
                            ": Can't remove post from channel."};
  if (const char* error = prv_refusal(refusal, edit.channelId)) {
    return prv_respondError(edit, error);
  }
  const auto onResponse = [=, this](const Response& response) {
    if (response.status != 200) {
      YUL_LOG(2) << messengerName << ": Error removing post id=" << inQuotes(edit.postId) << ": "
                 << response;
      const auto key = data::parseSequence(edit.postId);
      // Take two delete requests for one post: the first gets 200 and removes it locally, the
      // second gets 404 and finds no local post. The second then counts as done and not as an
      // error.
      const bool isDeleted =  // elsewhere, or by a request before this one
          response.status == 404 && key && !data::ChannelPost::exists(core_.db, key->externalId);
      // isGone stands first so that it runs for each error response, also when the post is already
      // deleted. A vanished channel isn't an error here either: the post is gone with it.
      if (!owner_.removal->isGone(response, edit.channelId, edit.client.cookie) && !isDeleted) {
        return prv_respondError(edit, failureOf(response, "NetworkFailure"));
      }
    }
    // Reached after a 200, for a vanished channel and for a post already deleted. The cookie goes
    // along in each case.
    owner_.posts->removePostLocally(edit.channelId, edit.postId, edit.client.cookie);
  };
  const auto url = prv_pathOf(edit, "remove");
  // Deletion is a PUT of "true" to a path below the post, not an HTTP DELETE. The word is appended
  // as it stands, with no separator added.
  if (url && !core_.client.put(*url + "deleted", "true", onResponse)) {
    YUL_LOG(2) << messengerName
               << ": Can't send request to remove post with url=" << inQuotes(loggedUrl(*url));
    prv_respondError(edit, "NetworkFailure");
  }
}

// Errors about published posts go out here, addressed to the client that asked; pending posts show
// theirs as list changes.
void PostEditing::prv_respondError(const Edit& edit, const char* error) {
  owner_.publisher->respondPostError(edit.errorName, edit.client, edit.channelId, edit.postId,
                                     std::nullopt, error);
}

}  // namespace kmx::channels
