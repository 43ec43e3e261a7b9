#include "services/partner_apps/partner_app_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

PartnerAppManager::PartnerAppManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

void PartnerAppManager::partnerAppAdd(const std::string&, const std::string&, const Cookie&) {
  yul::unbuilt("kmx::core::PartnerAppManager::partnerAppAdd");
}

void PartnerAppManager::generatePartnerToken(const std::string&, const std::string&,
                                             const Cookie&) {
  yul::unbuilt("kmx::core::PartnerAppManager::generatePartnerToken");
}

void PartnerAppManager::checkPartnerToken(const std::string&, const std::string&,
                                          const std::string&, const Cookie&) {
  yul::unbuilt("kmx::core::PartnerAppManager::checkPartnerToken");
}

void PartnerAppManager::listElements(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::PartnerAppManager::listElements");
}

}  // namespace kmx::core
