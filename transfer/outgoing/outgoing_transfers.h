#pragma once

#include <optional>
#include <string>
#include <vector>

#include "protocol/enumeration.h"
#include "transfer/file_transfer_manager.h"

namespace kmx::data {
class Conversation;
struct Participant;
}  // namespace kmx::data

namespace kmx::core {

// What becomes of the file that was sent.
struct OwnershipPolicy {
  YUL_IM_VALUES(std::int32_t, Copy, Move, Delete);
};

// Files and pictures that the user sends.
class OutgoingTransfers : public yul::Concern<FileTransferManager> {
 public:
  struct Ephemeral {  // of a file that is seen only so long
    std::string token;
    std::int32_t viewTime;  // seconds
  };
  struct File {
    std::string path;
    std::string description = {};
    std::optional<std::string> metaData = {};
    std::optional<Ephemeral> ephemeral = {};
  };

  using Concern::Concern;

  // Offers a file to participants of a conversation; the records tell what becomes of it. True when
  // a transfer has begun and none has failed. The file stays whatever the policy: the caller, who
  // may send it to further conversations, removes it.
  bool fileTransferSend(const File& file, OwnershipPolicy::type policy,
                        data::Conversation& conversation,
                        const std::vector<data::Participant>& participants);
};

}  // namespace kmx::core
