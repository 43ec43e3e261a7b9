/*
 * Gives fileTransferSend a body that reads none of its arguments and only hands its qualified name
 * to yul::unbuilt.
 */
#include "transfer/outgoing_transfers.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool OutgoingTransfers::fileTransferSend(const File&, OwnershipPolicy::type, data::Conversation&,
                                         const std::vector<data::Participant>&) {
  yul::unbuilt("kmx::core::OutgoingTransfers::fileTransferSend");
}

}  // namespace kmx::core
