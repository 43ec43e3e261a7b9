#include "services/profile_service/bus_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void BusClient::requestBlockedUsers(
    std::function<void(const yul::json::parser::Array& blocked,
                       const yul::json::parser::Array& blockedBy, std::uint64_t latestTimestamp)>) {
  yul::unbuilt("kmx::core::BusClient::requestBlockedUsers");
}

void BusClient::ackBlockList(std::uint64_t) { yul::unbuilt("kmx::core::BusClient::ackBlockList"); }

void BusClient::blockUser(const data::BlockedUserRequest&,
                          std::function<void(std::int64_t requestId)>) {
  yul::unbuilt("kmx::core::BusClient::blockUser");
}

void BusClient::getGroupMembers(
    const Text&, std::int64_t, const Text&,
    std::function<void(const Text& groupId, const yul::json::parser::Object* members)>) {
  yul::unbuilt("kmx::core::BusClient::getGroupMembers");
}

bool BusClient::searchCloudDirectory(const Text&, bool,
                                     std::function<void(bool success, const Text& entity)>) {
  yul::unbuilt("kmx::core::BusClient::searchCloudDirectory");
}

}  // namespace kmx::core
