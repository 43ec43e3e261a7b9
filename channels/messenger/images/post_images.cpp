/*
 * Answers the user interface's requests for post pictures, both those of channel posts and those
 * of posts shared in a chat. For each element the local store is asked first, and a hit joins one
 * list that is sent when the request has been gone through. A miss starts a download, whose
 * callback stores the picture and later sends that element by itself. Where no download can be
 * started, or it fails, the element goes out with just its URL. One request may thus be answered
 * by a list and several single messages.
 */
#include "channels/messenger/images/post_images.h"

#include "channels/messenger/images/channel_images.h"
#include "channels/steps.h"
#include "channels/store/post.h"
#include "channels/store/post_image.h"
#include "store/files.h"
#include "store/messages/texts/shared_post_image.h"
#include "store/messages/texts/text_message_context.h"

namespace kmx::channels {
namespace {

using data::PostImage;
using kmx::data::SharedChannelPostImage;

std::string describe(const std::string& url, std::int64_t contextId, const char* quote = "") {
  return printed("url=", quote, loggedUrl(url), quote, ", textMessageContextId=", contextId);
}

}  // namespace

// Of the posts in a channel.

void PostImages::listElementsPostImage(const SendArgs& args, const JsonArray& elements) {
  std::vector<PostImage> images;
  // Leaves a readable element in one of three ways: put into images, left to the callback of
  // prv_fetch(), or dropped because its sequence can't be parsed.
  const auto take = [&](const JsonReader& element) {
    const auto id = element.get("imageId").asObject();
    const PostImage wanted(id.get("url").asString(), id.get("channelUri").as<ChannelExternalUri>(),
                           id.get("postId").asString());
    try {
      images.emplace_back(core_.db, wanted.channelUri, wanted.sequence, wanted.url, false);
    } catch (const not_found&) {
      YUL_LOG(6) << messengerName
                 << ": Cached post image not found for url=" << loggedUrl(wanted.url);
      // prv_fetch() looks the post up by its external id, which the request gives only as a part
      // of postId.
      const auto key = data::parseSequence(wanted.sequence);
      if (!key) {
        YUL_LOG(3) << messengerName << ": Invalid sequence=" << inQuotes(wanted.sequence)
                   << "; ignoring";
      } else if (!prv_fetch(wanted, key->externalId, args)) {
        images.push_back(wanted);
      }
    }
  };
  forEachObject(elements, take,
                {.unloadable = {.before = ": Error looking up post image", .level = 2}});
  // When all pictures are being fetched or were dropped, images is empty and no list goes out.
  if (!images.empty()) sendList(core_.ui, listElements, list::postImage, images, args);
}

// Only those of stored posts are kept.
bool PostImages::prv_fetch(const PostImage& wanted, const std::string& postExternalId,
                           const SendArgs& args) {
  if (!data::ChannelPost::exists(core_.db, postExternalId)) return false;
  YUL_LOG(6) << messengerName << ": Fetching image for cached postId=" << postExternalId;
  // The callback runs after this call has returned, so wanted and args are captured by value.
  // Returning true hands the answer over to it; the caller must not list the element as well.
  if (owner_.images->download(wanted.url, [=, this](const Response& response) {
        sendOne(core_.ui, listElements, list::postImage, prv_onPostImageResponse(wanted, response),
                args);
      })) {
    return true;
  }
  YUL_LOG(2) << messengerName << ": Can't request image for postId=" << inQuotes(wanted.sequence);
  return false;
}

// Gives back what is to be sent: the stored image with its file, or wanted unchanged when the
// answer is bad or saving fails.
PostImage PostImages::prv_onPostImageResponse(const PostImage& wanted, const Response& response) {
  YUL_LOG(5) << messengerName
             << ": Received response to image request for channelUri=" << wanted.channelUri
             << ", sequence=" << wanted.sequence << ", url=" << loggedUrl(wanted.url);
  if (!response.isGood()) {
    YUL_LOG(2) << messengerName << ": Error fetching image for postId=" << inQuotes(wanted.sequence)
               << ": " << response;
    return wanted;
  }
  const auto log = [&](const std::exception& e) {
    YUL_LOG(2) << messengerName << ": Can't save image for postId=" << inQuotes(wanted.sequence)
               << ": " << e.what();
  };
  try {
    // Record and file belong together: commit() comes after saveImage() has succeeded, so an early
    // return or an exception leaves the transaction uncommitted.
    Transaction transaction(core_.db.database());
    PostImage image(core_.db, wanted.channelUri, wanted.sequence, wanted.url, true);
    const std::filesystem::path file = *image.path;
    kmx::data::files::createDirectory(file.parent_path(), core_.db.config().channelsDirectoryMode);
    if (!owner_.images->saveImage(response.entity, file)) return wanted;
    transaction.commit();
    return image;
  } catch (const db_error& e) {
    log(e);
  } catch (const std::filesystem::filesystem_error& e) {
    log(e);
  }
  return wanted;
}

// Of posts that were shared in a chat.

void PostImages::listSharedChannelPostImages(const SendArgs& args, const JsonArray& elements) {
  std::vector<SharedChannelPostImage> images;
  // Tells an empty list that is an answer from one that would be premature. With one cached, one
  // downloading and one refused picture, the list has two entries and the third follows by
  // sendOne(). With a single picture that is downloading no list is sent; with a single one that
  // was skipped, an empty list is.
  bool isDownloading = false;
  const auto take = [&](const JsonReader& element) {
    const auto id = element.get("imageId").asObject();
    const auto url = id.get("url").asString();
    const auto contextId = kmx::data::idMember(id, "textMessageContextId");
    if (!kmx::data::TextMessageContext::exists(core_.db, contextId)) {
      YUL_LOG(3) << messengerName
                 << ": Can't request image for non-existing textMessageContextId=" << contextId;
      return;
    }
    try {
      images.emplace_back(core_.db, url, contextId);
      // Found in the store, so the download below must not be started.
      return;
    } catch (const not_found&) {
      YUL_LOG(6) << messengerName << ": Cached shared channel post image not found for "
                 << describe(url, contextId);
    }
    if (owner_.images->download(url, [=, this](const Response& response) {
          prv_onSharedChannelPostImageResponse(url, contextId, args, response);
        })) {
      isDownloading = true;
    } else {
      YUL_LOG(2) << messengerName << ": Can't request image for " << describe(url, contextId, "\"");
      images.emplace_back(url, contextId);
    }
  };
  forEachObject(
      elements, take,
      {.unloadable = {.before = ": Can't look up shared channel post image: ", .level = 2}});
  if (!isDownloading || !images.empty()) {
    sendList(core_.ui, listElements, list::sharedChannelPostImage, images, args);
  }
}

// Starts from an image that has only the URL and replaces it once the picture is stored, so the
// element is sent whether or not that worked.
void PostImages::prv_onSharedChannelPostImageResponse(const std::string& url,
                                                      std::int64_t contextId, const SendArgs& args,
                                                      const Response& response) {
  const auto name = describe(url, contextId);
  YUL_LOG(5) << messengerName << ": Received response to post image request for " << name;
  SharedChannelPostImage image(url, contextId);
  if (response.isGood()) {
    kmx::data::succeeds(
        messengerName, ": Can't save shared channel post image for " + name + ": ",
        [&] { image = SharedChannelPostImage::create(core_.db, url, contextId, response.entity); });
  } else {
    YUL_LOG(2) << messengerName << ": Error fetching shared channel post image for " << name << ": "
               << response;
  }
  sendOne(core_.ui, listElements, list::sharedChannelPostImage, image, args);
}

}  // namespace kmx::channels
