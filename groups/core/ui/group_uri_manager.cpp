#include "groups/core/ui/group_uri_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

GroupUriManager::GroupUriManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

}  // namespace kgx::core

namespace kgx::data {

void GroupUri::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupUri::toJson", element);
}

}  // namespace kgx::data

namespace kgx::core {

void GroupUriManager::add(const data::GroupUri& entry) {
  yul::unbuilt("kgx::core::GroupUriManager::add", entry, core_);
}

void GroupUriManager::loadAll(std::vector<data::GroupUri>& entries) const {
  yul::unbuilt("kgx::core::GroupUriManager::loadAll", entries);
}

void GroupUriManager::setEnabled(bool enabled) {
  yul::unbuilt("kgx::core::GroupUriManager::setEnabled", enabled);
}

}  // namespace kgx::core
