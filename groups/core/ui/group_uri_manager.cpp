#include "groups/core/ui/group_uri_manager.h"

#include "groups/core/ui/response_manager.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx {

void data::GroupUri::toJson(JsonWriter& element) const {
  element.addQuoted("id", id).add(type, uri);
}

namespace core {

GroupUriManager::GroupUriManager(Neighbours neighbours, Options options)
    : options(options), core_(neighbours), enabled_(options.enabled) {}

void GroupUriManager::add(const data::GroupUri& entry) {
  if (!enabled_) {
    YUL_LOG(6) << "KGX::core::GroupUriManager::add: mapping is disabled";
    return;
  }
  entries_.insert_or_assign(entry.id, entry);
  core_.ui.sendList(ListKind::listAdd, entry);
}

void GroupUriManager::loadAll(std::vector<data::GroupUri>& entries) const {
  for (const auto& [id, entry] : entries_) entries.push_back(entry);
}

void GroupUriManager::setEnabled(bool enabled) {
  enabled_ = enabled;
  if (enabled) return;
  entries_.clear();
  core_.ui.sendEmptyList(data::GroupUri::listType);
}

}  // namespace core
}  // namespace kgx
