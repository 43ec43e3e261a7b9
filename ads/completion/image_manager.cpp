/*
 * Downloads an image over HTTP, stores it in the folder of its ad and tells the caller how that
 * went. requestImage sends the request, and its response goes through prv_onImageResponse to
 * prv_writeImage, whose outcome reaches the completion together with the HTTP status. The
 * constructor chooses the certificate store once, for all requests. The manager has to outlive its
 * pending requests, as their callbacks use it.
 */
#include "ads/completion/image_manager.h"

#include "ads/data/image_files.h"
#include "ads/engine/reading.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"

namespace kmxads::ads {

namespace {
constexpr auto name = "kmxads::ads::AdsImageManager";
}

AdsImageManager::AdsImageManager(Ads& owner, const Ads::Neighbours& core) : Concern(owner, core) {
  const auto& path = owner.options.imageCertPath;
  try {
    // A path that doesn't exist gives false without an exception; other trouble, such as a folder
    // that may not be read, throws. Either way certificateStore_ stays empty and images can still
    // be requested.
    if (std::filesystem::is_regular_file(path)) {
      certificateStore_ = path;
      YUL_LOG(5) << name << ": using certificate store: " << path;
    } else {
      YUL_LOG(5) << name << ": using KMX default certificate store ";
    }
  } catch (const std::filesystem::filesystem_error& error) {
    YUL_LOG(5) << name << ": The image certificate store " << path
               << " doesn't exist. Use KMX default certificate store: " << error.what();
  }
}

bool AdsImageManager::requestImage(const std::string& url, const std::string& listId,
                                   const std::string& imageName, Completion completion) {
  const std::string what = "image url=" + yul::http::loggedUrl(url) + ", adListId=" + listId +
                           ", imageName=" + imageName;
  // Everything is captured by copy, because the response may come when the caller's strings are
  // gone. The completion is called for bad responses too.
  const auto onResponse = [=, this](const yul::http::Response& response) {
    completion(prv_onImageResponse(response, listId, imageName, what), response.status);
  };

  yul::http::RequestOptions options;
  options.timeout = owner_.options.ads.timeout.count();
  options.maxResponseSize = owner_.options.maxImageSize;
  options.limitResponseSize = true;
  options.verifyTls = owner_.options.ads.verifyCertificate;
  options.caInfo = certificateStore_;
  if (core_.http.sendRequest(onResponse, url, options)) return true;
  YUL_LOG(3) << name << ": Can't send GET " << what;
  return false;
}

ProcessStatus::type AdsImageManager::prv_onImageResponse(const yul::http::Response& response,
                                                         const std::string& listId,
                                                         const std::string& imageName,
                                                         const std::string& what) const {
  // An empty body counts as a failure even with a good status, or an empty file would pass for an
  // image.
  if (!response.isGood() || response.entity.empty()) {
    YUL_LOG(4) << name << ": Failed to retrieve " << what
               << ". Response status=" << response.status;
    return failureOf(response);
  }
  YUL_LOG(6) << name << ": Successfully downloaded " << what;
  // A download can succeed and its storing fail. The completion then gets WriteError beside a
  // status such as 200, so callers have to go by the result, not by the status.
  return prv_writeImage(response.entity, listId, imageName) ? ProcessStatus::Success
                                                            : ProcessStatus::WriteError;
}

bool AdsImageManager::prv_writeImage(const std::string& bytes, const std::string& listId,
                                     const std::string& imageName) const {
  // Panels bring names chosen by the server. One with folders in it could lead out of the ad's
  // folder, and an absolute path would replace that folder altogether when joined with the
  // operator / below.
  if (!data::isPlainFileName(imageName)) {
    YUL_LOG(2) << name << ": Can't save image as " << imageName << "; discarding: not a file name";
    return false;
  }
  const auto path = Ad::imageCacheFolder(owner_.db, listId) / imageName;
  YUL_LOG(6) << name << ": writing image to disk file " << path << ". ";
  // The mode, in octal, lets the owner and the group read and write, and gives others no access.
  if (yul::string::writeFile(path, bytes, 0660)) return true;
  // Copied at once, since the logging that follows may itself change errno.
  const int error = errno;
  YUL_LOG(2) << name << ": Can't write " << bytes.size() << " byte image to " << path << ": "
             << yul::os::errorText(error);
  return false;
}

}  // namespace kmxads::ads
