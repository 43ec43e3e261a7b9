#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "groups/core/messages/group_message.h"

// The kinds of messages that are more than text. Each is made of what all have; then its own fields
// are filled in.
namespace kgx::data {

template <MessageKind::type kind>
struct MessageOfKind : GroupContextMessage {
  using GroupContextMessage::GroupContextMessage;
  std::uint32_t getKind() const final { return kind; }
};

struct GroupStickerMessage : MessageOfKind<MessageKind::Sticker> {
  using MessageOfKind::MessageOfKind;
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;

  std::string stickerPackName, stickerName;
  std::int64_t stickerId = 0;  // of this device; 0: not known yet
};

// Shows a picture of the group's gallery in a chat; both have the same time.
struct GroupGalleryPhotoMessage : MessageOfKind<MessageKind::GalleryPhoto> {
  GroupGalleryPhotoMessage(Common common, std::uint32_t groupId, std::string caption)
      : MessageOfKind(std::move(common)), groupId(groupId), caption(std::move(caption)) {}
  const std::string& getDisplayText() const override { return caption; }
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;

  std::uint32_t groupId;
  std::string caption;
};

struct GroupQuoteMessage : MessageOfKind<MessageKind::Quote> {
  using MessageOfKind::MessageOfKind;
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;

  std::string source, quotedText;
  std::uint64_t quotedTimestamp = 0;  // milliseconds since 1970; 0: none
};

// Stands where messages have expired, on this device only.
struct GroupSystemMessage : MessageOfKind<MessageKind::System> {
  static constexpr std::uint8_t expired = 1;
  using MessageOfKind::MessageOfKind;
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;

  std::uint8_t systemType = 0;
};

// Tells the members that one of them has taken a screenshot.
struct GroupSharedSystemMessage : MessageOfKind<MessageKind::SharedSystem> {
  static std::uint8_t toSystemType(const std::string& name) { return name == "Screencap" ? 2 : 0; }
  using MessageOfKind::MessageOfKind;
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;

  std::uint8_t systemType = 0;
};

struct SharedUrlThumbnail {
  std::string url = {};
  std::uint64_t x = 0, y = 0;
};

struct GroupSharedUrlMessage : MessageOfKind<MessageKind::SharedUrl> {
  using MessageOfKind::MessageOfKind;
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;

  std::string url;
  std::optional<std::string> caption, contentType, filename;
  std::optional<std::uint64_t> size;
  std::vector<SharedUrlThumbnail> thumbnails;
};

// Takes the place of the message with its key.
using GroupStateChangeMessage = MessageOfKind<MessageKind::StateChange>;

// A small picture that travels inside the message.
struct GroupPictureMessage : MessageOfKind<MessageKind::Picture> {
  using MessageOfKind::MessageOfKind;
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;

  std::filesystem::path picturePath;  // of this device
  std::string caption, pictureData;
};

}  // namespace kgx::data
