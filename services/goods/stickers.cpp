/*
 * Defines five member functions of VirtualGoodsManager whose bodies do nothing but hand their own
 * qualified name to yul::unbuilt(); their arguments are unnamed and unread. The two with a result
 * have no return statement, so control must not come back from that call.
 */
#include "services/goods/virtual_goods_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void VirtualGoodsManager::startTransfers() {
  yul::unbuilt("kmx::core::VirtualGoodsManager::startTransfers");
}

void VirtualGoodsManager::refreshStickerPacks() {
  yul::unbuilt("kmx::core::VirtualGoodsManager::refreshStickerPacks");
}

void VirtualGoodsManager::stickerPackNeeded(const std::string&, const std::string&, std::int64_t) {
  yul::unbuilt("kmx::core::VirtualGoodsManager::stickerPackNeeded");
}

std::optional<std::int64_t> VirtualGoodsManager::findOrRequestSticker(const std::string&,
                                                                      const std::string&) {
  yul::unbuilt("kmx::core::VirtualGoodsManager::findOrRequestSticker");
}

bool VirtualGoodsManager::getExternalStickerIds(std::int64_t, std::string&, std::string&) {
  yul::unbuilt("kmx::core::VirtualGoodsManager::getExternalStickerIds");
}

}  // namespace kmx::core
