#include "channels/messenger/images/image_uploads.h"

#include <sys/stat.h>

#include "channels/client/channels_client.h"
#include "channels/steps.h"
#include "channels/store/channel_data.h"
#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "runtime/os/file.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"
#include "runtime/text/uri.h"
#include "store/profile/profile.h"

namespace kmx::channels {

using data::ChannelData;
using yul::string::uri::encode;

ImageUploads::ImageUploads(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core)
    : Concern(owner, core),
      cookies_(yul::http::Share(core.http.curl(), yul::http::Share::Cookies).handle()) {}

ImageUploads::Reading ImageUploads::readImageFile(const std::string& name, const char* kind,
                                                  std::string& bytes) const {
  const std::filesystem::path path = name;
  const auto limit = owner_.options.maxImageSize;
  try {
    const auto file = owner_.options.imageDirectories.open(name);
    struct stat status;
    if (!fstat(file.descriptor(), &status) && status.st_size > std::int64_t{limit}) {
      YUL_LOG(3) << messengerName << ": The " << kind << " size=" << status.st_size
                 << " exceeds limit of " << limit << " bytes; ignoring request";
      return Reading::TooLarge;
    }
    if (yul::string::readAll(file, bytes)) return Reading::Done;
    YUL_LOG(2) << messengerName << ": Could not read image from file=" << path;
  } catch (const yul::os::system_error& e) {
    YUL_LOG(2) << messengerName << ": Could not open image file=" << path << ": " << e.what();
  }
  YUL_LOG(2) << messengerName << ": Unable to read imagePath " << path;
  return Reading::InvalidPath;
}

void ImageUploads::uploadImage(Upload upload) {
  prv_upload(std::make_shared<Attempt>(Attempt{std::move(upload)}));
}

void ImageUploads::prv_upload(const Shared& upload) {
  const auto& channelId = upload->channelId;
  std::optional<ChannelData> channel;
  if (!kmx::data::succeeds(
          messengerName,
          ": Can't send request to upload image; Error on loading channel with channelId=" +
              channelId + ": ",
          [&] { channel.emplace(core_.db, channelId); })) {
    return upload->onFailure(false);
  }
  if (!channel->mediaStorageUrl || !channel->mediaStorageAuthHeader) {
    return prv_requestMediaStorageAttributes(upload);
  }
  auto url = *channel->mediaStorageUrl +
             "/pelta/FlashPutFile?filename=&transform=kmxc_publish_image&PIN=" +
             core_.profile.pin().text() + (upload->isChannelImage ? "&filetype=13" : "&filetype=6");
  if (upload->crop) url += "&attrName=crvAltResCropRect&attrValue=" + encode(*upload->crop);
  if (upload->hash) url += "&originalResMd5Hash_t=" + encode(*upload->hash);

  yul::http::RequestOptions options;
  options.method = yul::http::Method::POST;
  options.entity = upload->bytes;
  options.addHeader("Content-Type", "application/octet-stream");
  options.addHeader("accept", "application/json");
  options.addHeader("X-Corvina-Svc", "kmxchannels");
  options.addCredential("X-Corvina-Auth", *channel->mediaStorageAuthHeader);
  options.addHeader("User-Agent", core_.profile.userAgent());
  options.timeout = owner_.options.imageTimeout.count();
  options.maxResponseSize = owner_.options.maxResponseSize;
  options.limitResponseSize = true;
  options.verifyTls = owner_.options.verifyCertificate;
  options.postOn301 = options.postOn302 = true;
  options.share = cookies_;
  YUL_LOG(5) << messengerName << ": Uploading image of size=" << upload->bytes.size();
  if (!core_.http.sendRequest([=, this](const auto& response) { prv_onUploaded(upload, response); },
                              url, options)) {
    YUL_LOG(2) << messengerName
               << ": Can't send request to upload image for channelId=" << channelId;
    upload->onFailure(false);
  }
}

void ImageUploads::prv_requestMediaStorageAttributes(const Shared& upload) {
  const auto& channelId = upload->channelId;
  YUL_LOG(5) << messengerName
             << ": Sending request to refresh media storage attributes for channelId=" << channelId;
  const auto onResponse = [upload, this](const Response& response) {
    prv_onMediaStorageAttributes(upload->channelId, response) ? prv_upload(upload)
                                                              : upload->onFailure(false);
  };
  if (!core_.client.get(core_.client.channelPath(channelId) + "/mediaStorageAttrs", onResponse)) {
    YUL_LOG(2) << messengerName
               << ": Can't retrieve Media Storage Attributes with channelId=" << channelId;
    upload->onFailure(false);
  }
}

bool ImageUploads::prv_onMediaStorageAttributes(const std::string& channelId,
                                                const Response& response) try {
  if (response.status != 200) {
    YUL_LOG(2) << messengerName
               << ": Can't retrieve Media Storage Attributes for channelId=" << channelId
               << "; status=" << response << " response=" << sizeOf(response.entity);
    return false;
  }
  YUL_LOG(5) << messengerName
             << ": Successfully retrieved Media Storage Attributes with channelId=" << channelId;
  const JsonReader answer(response.entity);
  if (ChannelData::apply(core_.db, {.externalId = channelId,
                                    .mediaStorageAuthHeader = answer.get("authHeader").asString(),
                                    .mediaStorageUrl = answer.get("url").asString()})) {
    return true;
  }
  YUL_LOG(2) << messengerName
             << ": Can't record Media Storage Attributes of channelId=" << inQuotes(channelId);
  return false;
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't parse Media Storage Attributes with channelId=" << channelId << ": "
             << e.what();
  return false;
}

void ImageUploads::prv_onUploaded(const Shared& upload, const Response& response) {
  const auto& channelId = upload->channelId;
  if (response.status != 200) {
    YUL_LOG(2) << messengerName << ": Can't upload image"
               << (upload->isChannelImage ? " for channelId=" + channelId : "\"")
               << ". Response status=" << response << ", response=" << sizeOf(response.entity);
    return upload->onFailure(true);
  }
  bool needsAttributes = false;
  if (const auto result = prv_parseUploadResponse(channelId, response.entity, needsAttributes)) {
    upload->onPublished(*result, upload->bytes);
  } else if (!needsAttributes || (upload->isWanted && !upload->isWanted())) {
    upload->onFailure(false);
  } else if (!std::exchange(upload->retried, true)) {
    prv_upload(upload);
  } else {
    YUL_LOG(2) << messengerName << ": Stop refreshing " << upload->attributesName;
    upload->onFailure(true);
  }
}

std::optional<std::string> ImageUploads::prv_parseUploadResponse(const std::string& channelId,
                                                                 const std::string& entity,
                                                                 bool& needsAttributes) try {
  const JsonReader answer(entity);
  const auto login = answer.get("loginResults").asObject();
  const auto loginCode = login.get("result").asInt64();
  auto result = login.find("publishresult");
  if (!result) result = answer.find("publishresult");
  const auto publishCode = result ? result->asObject().get("code").asInt64() : -1;
  YUL_LOG(5) << messengerName
             << ": Parsing the response for image upload. loginResultCode=" << loginCode
             << "; publishResultCode=" << publishCode;
  if (loginCode == 0 && publishCode == 200) {
    std::string text;
    result->write(text);
    return text;
  }
  needsAttributes = loginCode == 1;
  ChannelData::Fields cleared{.externalId = channelId};
  cleared.mediaStorageAuthHeader.emplace();
  cleared.mediaStorageUrl.emplace();
  if (!needsAttributes) {
    YUL_LOG(3) << messengerName << ": Upload image failed for channelId=" << channelId;
  } else if (ChannelData::apply(core_.db, cleared)) {
    YUL_LOG(3) << messengerName
               << ": AuthHeader for media storage is invalid: channelId=" << channelId;
  }
  return std::nullopt;
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse upload image response;  response=" << sizeOf(entity)
             << "; channelId=" << channelId << ": " << e.what();
  return std::nullopt;
}

}  // namespace kmx::channels
