#pragma once

#include "ads/engine/engine.h"
#include "runtime/http/response.h"

namespace kmxads::ads {

// Downloads images into the folders of their ads.
class AdsImageManager : public yul::Concern<Ads> {
 public:
  using Completion = std::function<void(ProcessStatus::type result, std::uint32_t httpStatus)>;

  AdsImageManager(Ads& owner, const Ads::Neighbours& core);

  // Whether it was started; only then the completion is called. A name that isn't one of a plain
  // file ends as a WriteError.
  bool requestImage(const std::string& url, const std::string& listId, const std::string& imageName,
                    Completion completion);

 private:
  ProcessStatus::type prv_onImageResponse(const yul::http::Response& response,
                                          const std::string& listId, const std::string& imageName,
                                          const std::string& what) const;
  bool prv_writeImage(const std::string& bytes, const std::string& listId,
                      const std::string& imageName) const;

  std::string certificateStore_;  // empty: the one of all other requests
};

}  // namespace kmxads::ads
