#include "services/goods/service.h"

#include "runtime/http/multi.h"
#include "services/web.h"
#include "store/profile/profile.h"

namespace kmx::core::goods {

ServiceClient::ServiceClient(const VirtualGoodsManager::Neighbours& core,
                             const VirtualGoodsManager::Options& options)
    : core_(core), options_(options), urlPrefix_(web::withSlash(options.urlPrefix)) {}

bool ServiceClient::pro_get(const std::string& url, std::function<void(const Response&)> handler,
                            const std::string& entityTag) {
  auto options = web::requestOptions(core_.profile.userAgent(), options_.requestTimeout,
                                     options_.maxResponseSize);
  if (!entityTag.empty()) options.addHeader("If-None-Match", entityTag);
  return core_.http.sendRequest(std::move(handler), url, options);
}

}  // namespace kmx::core::goods
