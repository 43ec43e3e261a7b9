#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "groups/common/data_buffer.h"
#include "groups/sync/wire/kgxd_datums.h"
#include "groups/sync/wire/outgoing_message.h"

namespace kgx::msg::kgxd {

// Data for some members of a group: records, tables, a hello.
class OutgoingKgxdMessage : public OutgoingOuterMessage {
 public:
  void addInnerMessage(const Datum& datum);
  void clear();
  std::size_t estimatedSize() const { return estimatedSize_; }  // of its datums

 protected:
  OutgoingKgxdMessage(std::uint32_t type, std::string groupName);
  void pro_writeTypes(utils::DataBuffer& out) const;

  const std::string groupName_;  // the unique one
  utils::DataBuffer payload_;

 private:
  std::size_t estimatedSize_ = 0;
};

// That of a plain group. No reader checks its signature, and it goes without one if need be.
class OutgoingUnprotectedKgxdMessage : public OutgoingKgxdMessage {
 public:
  using Signer = std::function<std::string(std::string_view data)>;

  OutgoingUnprotectedKgxdMessage(std::string groupName, Signer signer);
  void serialize(utils::DataBuffer& out) const override;

  // Puts the sub-type that has that bit into the bytes of one.
  static void setRetryBit(std::string& serialized, std::uint32_t appSubType);

 private:
  const Signer signer_;
};

// That of a protected group.
class OutgoingProtectedKgxdMessage : public OutgoingKgxdMessage {
 public:
  struct Protection {
    const yul::crypto::KpCrypto& crypto;
    Pin localPin;
    std::uint32_t& counter;                    // of the messages that were encrypted
    std::optional<std::string> groupKey = {};  // without it, nothing is encrypted
    std::function<std::string(std::string_view prefix, std::string_view data)> signer = {};
  };

  OutgoingProtectedKgxdMessage(std::string groupName, Protection protection);

  // Has it carry the group's key for the one who shares this secret; throws utils::io_error.
  void setGroupKey(const Pin& recipient, std::string secret);
  void serialize(utils::DataBuffer& out) const override;  // with a new nonce each time

 private:
  const Protection protection_;
  Pin keyRecipient_;
  std::string keySecret_;
};

// One that has come from a member, or from anybody else.
struct IncomingKgxdMessage {
  // What can be read without a key. Throws utils::io_error; the position stays.
  struct Head {
    explicit Head(utils::DataBuffer& in);

    std::string groupName;
    bool isProtected = false;
  };
  // What opens a protected one; the functions are about its sender.
  struct Keys {
    const yul::crypto::KpCrypto& crypto;
    Pin localPin;
    std::string groupKey;
    std::function<bool(std::string_view prefix, std::string_view data, std::string_view signature)>
        verify;
    std::function<std::string()> sharedSecret;
  };

  // Nothing, with a line in the log, for bytes that are none or whose signature is wrong.
  static std::optional<IncomingKgxdMessage> construct(utils::DataBuffer& in, const Pin& sender,
                                                      std::uint64_t timeReceived, const Keys& keys);

  Pin sender;
  bool isProtected = false;
  bool isSigned = true;
  std::optional<std::string> newGroupKey = {};  // only under a signature
  std::vector<Datum> datums = {};
  // For whoever hands it on.
  bool isMember = false;
  std::uint32_t storedId = 0;
};

}  // namespace kgx::msg::kgxd
