#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Marks a text as more than plain chat: a sticker, a shared URL, a quote.
struct TextMessageContext final : Structure<"TextMessageContext"> {
  TextMessageContextType::type type;
  std::optional<std::string> content;

  TextMessageContext(TextMessageContextType::type type, std::optional<std::string> content);
  TextMessageContext(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// What a user writes into a chat, a conference or a channel chat.
struct TextMessage final : Coded<Message::TextMessage> {
  struct ConversationType {
    YUL_IM_VALUES(std::int32_t, Unknown = 0, OneToOneChat = 1, Conference = 2, ChannelChat = 3);
  };

  std::unique_ptr<PluginInfo> pluginInfo;
  std::int32_t messageId;
  std::string message;
  std::optional<std::string> convId;
  std::string displayName;
  std::optional<std::string> participants;
  std::optional<bool> isBroadcast;
  std::optional<std::string> subject;
  std::optional<std::int32_t> sequence;
  std::optional<std::string> appName;
  std::optional<std::string> externalChannelId;
  std::unique_ptr<TextMessageContext> context;
  std::optional<ConversationType::type> conversationType;
  std::optional<bool> isOuterCircle;

  TextMessage(std::int32_t messageId, std::string message, std::string displayName,
              std::optional<std::string> convId, std::optional<std::string> participants,
              std::optional<bool> isBroadcast, std::optional<std::string> subject,
              std::optional<std::int32_t> sequence, std::optional<std::string> appName,
              std::optional<std::string> externalChannelId,
              std::unique_ptr<TextMessageContext> context,
              std::optional<ConversationType::type> conversationType,
              std::optional<bool> isOuterCircle, std::unique_ptr<PluginInfo> pluginInfo);
  TextMessage(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
