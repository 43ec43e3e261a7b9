#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "protocol/enumeration.h"

namespace kmx::invitation {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmx::invitation::exception") {}
};

struct invalid_invitation : virtual exception {
  explicit invalid_invitation(const std::string& text)
      : std::runtime_error("kmx::invitation::invalid_invitation: " + text) {}
};

// What travels between two users who become contacts: in a CMIME message, a mail, a barcode or an
// NFC tag.
struct InvitationData {
  struct Type {
    YUL_IM_VALUES(std::int32_t, New = 1, Accept = 2, Reject = 5, IncorrectAnswer = 6, Delete = 8);
  };

  // Reads the payload at the front of the bytes; throws invalid_invitation.
  static InvitationData parse(std::string_view bytes);
  // Absent keys and credentials are written as empty ones. Throws invalid_invitation for a value of
  // more than 65535 bytes.
  std::string encode() const;

  Type::type type = Type::New;
  std::uint32_t cookie = 0;  // the inviter's; pairs an answer with its invitation
  std::optional<std::string> displayName = {};
  std::optional<std::string> publicKey = {};
  std::optional<std::string> encryptedPin = {};
  std::optional<std::string> encryptedPassword = {};
  std::optional<std::int64_t> registrationId = {};
  std::optional<std::string> confirm = {};      // proves the shared key
  std::optional<std::string> answerProof = {};  // of the very answer; old clients have none
  std::string securityQuestion = {};
  std::optional<std::string> senderPin = {};
  std::optional<std::int32_t> clientVersion = {};
  std::optional<std::string> autoAcceptToken = {};  // admits the answer without asking
};

}  // namespace kmx::invitation
