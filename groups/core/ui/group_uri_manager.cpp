#include "groups/core/ui/group_uri_manager.h"

#include "groups/core/ui/response_manager.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx {

void data::GroupUri::toJson(JsonWriter& element) const {
  element.addQuoted("id", id).add(type, uri);
}

namespace core {
namespace {

constexpr char logName[] = "KGX::core::GroupUriManager";

}  // namespace

GroupUriManager::GroupUriManager(Neighbours neighbours, Options options)
    : options(options), core_(neighbours), enabled_(options.enabled) {}

void GroupUriManager::add(const data::GroupUri& entry) {
  if (!enabled_) {
    YUL_LOG(6) << logName << "::add: mapping is disabled";
    return;
  }
  entries_.insert_or_assign(entry.id, entry);
  core_.ui.sendList(ListKind::listAdd, entry);
}

void GroupUriManager::loadAll(std::vector<data::GroupUri>& entries) const {
  for (const auto& [id, entry] : entries_) {
    YUL_LOG(6) << logName << "::loadAll: found id=" << id << " type=" << entry.type
               << " uri=" << entry.uri;
    entries.push_back(entry);
  }
}

void GroupUriManager::setEnabled(bool enabled) {
  enabled_ = enabled;
  if (!enabled) clear();
}

void GroupUriManager::clear() {
  entries_.clear();
  core_.ui.sendEmptyList(data::GroupUri::listType);
}

}  // namespace core
}  // namespace kgx
