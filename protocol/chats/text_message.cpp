#include "protocol/chats/text_message.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

TextMessageContext::TextMessageContext(TextMessageContextType::type type,
                                       std::optional<std::string> content)
    : type(type), content(std::move(content)) {}

void TextMessageContext::describe(FieldVisitor& field) {
  field(1, "type", type);
  field(2, "content", content);
}

TextMessage::TextMessage(std::int32_t messageId, std::string message, std::string displayName,
                         std::optional<std::string> convId, std::optional<std::string> participants,
                         std::optional<bool> isBroadcast, std::optional<std::string> subject,
                         std::optional<std::int32_t> sequence, std::optional<std::string> appName,
                         std::optional<std::string> externalChannelId,
                         std::unique_ptr<TextMessageContext> context,
                         std::optional<ConversationType::type> conversationType,
                         std::optional<bool> isOuterCircle, std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      messageId(messageId),
      message(std::move(message)),
      convId(std::move(convId)),
      displayName(std::move(displayName)),
      participants(std::move(participants)),
      isBroadcast(isBroadcast),
      subject(std::move(subject)),
      sequence(sequence),
      appName(std::move(appName)),
      externalChannelId(std::move(externalChannelId)),
      context(std::move(context)),
      conversationType(conversationType),
      isOuterCircle(isOuterCircle) {}

void TextMessage::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "messageId", messageId);
  field(2, "message", message);
  field(3, "convId", convId);
  field(4, "displayName", displayName);
  field(5, "participants", participants);
  field(18, "isBroadcast", isBroadcast);
  field(19, "subject", subject);
  field(20, "sequence", sequence);
  field(21, "appName", appName);
  field(22, "externalChannelId", externalChannelId);
  field(24, "context", context);
  field(25, "conversationType", conversationType);
  field(26, "isOuterCircle", isOuterCircle);
}

}  // namespace yul::yul_im
