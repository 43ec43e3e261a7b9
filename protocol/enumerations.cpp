/*
 * Prints a set of Capabilities bits as names. YUL_IM_VALUES would not do here, as it matches a
 * whole number to one name: 0x9, which is RegistrationGuidSupported (0x1) with
 * AvatarInCloudSupported (0x8), would be unknown to it. A new bit needs an entry in this table as
 * well as in the enumeration.
 */
#include "protocol/enumerations.h"

#include "runtime/log/names.h"

namespace yul::yul_im {

// Chosen only for Capabilities::type. A mask held as a plain integer prints as a number unless it
// is cast first.
std::ostream& operator<<(std::ostream& out, Capabilities::type capabilities) {
  using C = Capabilities;
  return log::printFlags(out, capabilities,
                         {{C::RegistrationGuidSupported, "RegistrationGuidSupported"},
                          {C::ReRegistrationSuidOptional, "ReRegistrationSuidOptional"},
                          {C::AvatarInCloudSupported, "AvatarInCloudSupported"},
                          {C::ChannelsSupported, "ChannelsSupported"},
                          {C::ProtectionAllowed, "ProtectionAllowed"},
                          {C::StickersSupported, "StickersSupported"},
                          {C::MessageRecallSupported, "MessageRecallSupported"},
                          {C::SystemMessage, "SystemMessage"},
                          {C::EphemeralMessaging, "EphemeralMessaging"},
                          {C::CloudTransferSupported, "CloudTransferSupported"},
                          {C::TransferStatusUpdateSupported, "TransferStatusUpdateSupported"},
                          {C::ProtectionSupported, "ProtectionSupported"},
                          {C::ProtectionPreferred, "ProtectionPreferred"},
                          {C::ProtectionAutoPassphrase, "ProtectionAutoPassphrase"},
                          {C::SubscriberBadge, "SubscriberBadge"},
                          {C::PrivateChatSupported, "PrivateChatSupported"},
                          {C::ShredRequestSupported, "ShredRequestSupported"}},
                         "");
}

}  // namespace yul::yul_im
