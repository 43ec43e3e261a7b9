#include "services/goods/virtual_goods_manager.h"

namespace kmx::core {

VirtualGoodsManager::VirtualGoodsManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

VirtualGoodsManager::~VirtualGoodsManager() = default;

}  // namespace kmx::core
