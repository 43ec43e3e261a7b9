#include "services/goods/virtual_goods_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void VirtualGoodsManager::requestContent(const std::string&, const std::string&,
                                         data::VirtualGoodsUpdates::ContentType::type) {
  yul::unbuilt("kmx::core::VirtualGoodsManager::requestContent");
}

void VirtualGoodsManager::startContentUpdateCheck() {
  yul::unbuilt("kmx::core::VirtualGoodsManager::startContentUpdateCheck");
}

bool VirtualGoodsManager::setContentParameters(const std::string&) {
  yul::unbuilt("kmx::core::VirtualGoodsManager::setContentParameters");
}

void VirtualGoodsManager::writeContentParametersJson(std::string&) const {
  yul::unbuilt("kmx::core::VirtualGoodsManager::writeContentParametersJson");
}

}  // namespace kmx::core
