#include "services/policy/intersect_messenger.h"

#include "messaging/internal/internal_messenger.h"
#include "messaging/protection/chat_protection.h"
#include "messaging/protection/protection_policy.h"
#include "platform/ztl.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "security/shared_values.h"
#include "services/policy/entitlements.h"
#include "services/routing/zdrs_client.h"
#include "store/profile/profile.h"
#include "store/profile/server_requests_state.h"

namespace kmx::core {

using JsonError = yul::json::parser::exception;
using yul::json::parser::Object;
namespace shared = yul::crypto::shared;

constexpr auto name = "kmx::core::IntersectMessenger";

IntersectMessenger::IntersectMessenger(Neighbours neighbours) : core_(std::move(neighbours)) {}

void IntersectMessenger::poke() {
  auto& flag = core_.dueRequests.policy;
  if (!flag.dirty()) return;
  YUL_LOG(6) << name << ": Sending poke to Davizuvuz";
  core_.routing.poke("KMX",
                     [due = data::ServerRequestsState::Flag::Copy(flag)](bool success) mutable {
                       if (!success) {
                         YUL_LOG(5) << name << ": Unable to poke Davizuvuz for policies";
                         return;
                       }
                       YUL_LOG(6) << name << ": Marking policy state as being requested";
                       data::succeeds(name, ": Can't update policy state: ", [&] { due.clear(); });
                     });
}

void IntersectMessenger::handleNotification(const Object& document) {
  if (!core_.profile->registrationId) {
    YUL_LOG(4) << name << ": Ignoring intersectNotification when not registered";
    return;
  }
  YUL_LOG(6) << name << ": Received Davizuvuz notification:\n*sensitive*";
  std::string transactionId;
  try {
    const auto notification =
        document.get("content").asObject().get("intersectNotification").asObject();
    transactionId = notification.get("transactionId").asString();
    YUL_LOG(5) << name << ": Processing transactionId=" << transactionId;
    if (!prv_process(notification, transactionId)) return;
  } catch (const JsonError& error) {  // it would be no better the next time
    YUL_LOG(4) << name << ": Error parsing Davizuvuz notification: " << error.what();
  }
  if (transactionId.empty()) return;
  YUL_LOG(5) << name << ": Acking transactionId=" << transactionId;
  core_.routing.ack(transactionId, true, [](bool success) {
    if (!success) YUL_LOG(5) << name << ": Unable to ack Davizuvuz policies";
  });
}

bool IntersectMessenger::prv_process(const Object& notification, const std::string& transactionId) {
  if (const auto subscriber = notification.find("subscriber")) {
    const auto ecoId = subscriber->asObject().getOptionalString("ecoId");
    if (ecoId && ecoId != core_.profile->ecoId.value_or("")) {
      YUL_LOG(4) << name << ": Ignoring Davizuvuz notification for different ecoId";
      return true;
    }
  }
  const auto services = notification.get("services").asArray();
  std::string text;
  notification.write(text);
  core_.internal.sendPolicies(text, "transport");

  bool isDone = prv_processArchiving(text, transactionId);
  for (const auto& service : services) {
    try {
      isDone &= prv_processService(service.asObject(), transactionId);
    } catch (const JsonError& error) {
      YUL_LOG(4) << name << ": Error parsing Davizuvuz notification: " << error.what()
                 << "; ignoring";
    }
  }
  return isDone;
}

bool IntersectMessenger::prv_processArchiving(const std::string& notification,
                                              const std::string& transactionId) {
  const bool before = core_.analytics.IsArchivingEnabled();
  if (!core_.analytics.SetCorpLiableEntitlement(notification)) {
    YUL_LOG(4) << name
               << ": Failed to process notification for archiving; suppressing ack for "
                  "transactionId="
               << transactionId;
    return false;
  }
  const bool after = core_.analytics.IsArchivingEnabled();
  const auto* state = after ? "enabled" : "disabled";
  if (after == before) {
    YUL_LOG(5) << name << ": Archiving state did not change after processing notification; still "
               << state;
  } else {
    YUL_LOG(5) << name << ": Archiving became " << state << " after processing notification";
    core_.protection.chats->onArchivingChanged(after);
  }
  return true;
}

bool IntersectMessenger::prv_processService(const Object& service,
                                            const std::string& transactionId) {
  const auto serviceName = service.get("serviceName").asString();
  YUL_LOG(6) << name << ": Processing service " << serviceName;
  if (data::idMember(service, "serviceId") != core_.profile->registrationId) {
    YUL_LOG(4) << name << ": Ignoring " << serviceName << " for different regId";
    return true;
  }
  const auto isActive = [&](const char* what) {
    const bool active = service.get("status").asString() == "active";
    YUL_LOG(5) << name << ": Received " << what << (active ? " enabling " : " disabling ")
               << serviceName;
    return active;
  };
  ProtectedAttributes attributes;
  if (serviceName == shared::preferredService) {
    attributes.preferred = isActive("policy");
  } else if (serviceName != shared::protectedService) {
    return true;
  } else {
    try {
      attributes = readEntitlements(service, isActive("policies"));
    } catch (const JsonError& error) {
      YUL_LOG(3) << name << ": Failed to parse service " << serviceName << ": " << error.what();
      return true;
    }
  }
  if (!core_.protection.policy->applyAttributes(attributes)) {
    YUL_LOG(4) << name << ": Failed to apply protected policies; suppressing ack for transactionId="
               << transactionId;
    return false;
  }
  YUL_LOG(5) << name << ": Successfully processed " << serviceName;
  return true;
}

}  // namespace kmx::core
