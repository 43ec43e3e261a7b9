#pragma once

#include <functional>
#include <string>

#include "runtime/http/response.h"
#include "services/goods/virtual_goods_manager.h"

namespace kmx::core::goods {

using yul::http::Response;

inline constexpr char logName[] = "kmx::core::VirtualGoodsManager";

// What asks the goods service for things.
class ServiceClient {
 public:
  ServiceClient(const VirtualGoodsManager::Neighbours& core,
                const VirtualGoodsManager::Options& options);

 protected:
  ~ServiceClient() = default;

  // Whether it was sent. With an entity tag the answer may be that nothing has changed.
  bool pro_get(const std::string& url, std::function<void(const Response&)> handler,
               const std::string& entityTag = {});

  const VirtualGoodsManager::Neighbours& core_;
  const VirtualGoodsManager::Options& options_;
  const std::string urlPrefix_;
};

}  // namespace kmx::core::goods
