#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "groups/forward.h"
#include "ports/relay/rate_limiter.h"

namespace kgx::core {

// All that the groups engine uses of the rest of the library.
struct Outside {
  using SendResult = yul::hvx::RateLimiter::SendResult::type;
  // One of the engine's two content types on the relay.
  struct Relay {
    std::function<SendResult(const yul::hvx::MessageOut&, yul::hvx::RateLimiter::DequeueFunction)>
        send;
    std::function<void()> sendFromQueue;
  };
  // The answer is null when the user is no member.
  using MembersHandler =
      std::function<void(const std::string& serverGroupId, const JsonObject* answer)>;

  yul::io::AsyncLoop& loop;
  yul::http::Multi& http;
  const yul::db::Sqlite3& sqlite;
  const yul::crypto::KpCrypto& crypto;
  yul::crypto::KeyStore& keyStore;
  kmx::img::ImageProcessor& images;
  ZTL::ZTL* analytics;  // may be null

  std::function<void(const std::string& json)> sendUiMessage;
  std::function<std::uint32_t()> nextId;  // of a message or request
  std::function<void(const std::string& name, const std::string& value)> count;  // statistics

  Relay kgxk, kgxd;
  // Without PINs, to the server. Answers the name of the result, such as "Sent".
  std::function<std::string(const std::vector<std::string>& pins, std::string_view frame)>
      sendYulIm;
  std::function<SendResult(const Pin& to, std::string_view message)> sendCmime;
  std::function<void(yul::hvx::DeliveryInfo::Error::type error)> onRelayError;

  std::function<void(const std::string& serverGroupId, std::int64_t lastRequest,
                     const std::string& reason, MembersHandler)>
      getGroupMembers;

  // The id of a sticker that is here; else, with fetch, its pack is fetched.
  std::function<std::optional<std::int64_t>(const std::string& pack, const std::string& sticker,
                                            bool fetch)>
      internalStickerId;
  std::function<bool(std::int64_t id, std::string& pack, std::string& sticker)> externalStickerIds;
};

}  // namespace kgx::core
