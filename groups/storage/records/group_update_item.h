#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "runtime/pin/pin.h"

namespace kgx::data {

struct GroupUpdateType {
  enum type : std::uint8_t {
    SomebodyNewJoinsTheGroup,
    PicturePost,
    PictureCommentPost,
    ListItemNew,
    ListItemChange,
    ListItemCompleted,
    ListItemDeleted,
    ListCommentPost,
    PictureCaptionChange,
    PictureLike,
    CalendarEventNew,
    CalendarEventChange,
  };
};

// What happened in a group, as its members are told. Only this device keeps it.
struct GroupUpdateItem {
  using NameResolver = std::function<std::string(std::uint32_t groupId, const yul::pin::Pin&)>;

  static constexpr char listType[] = "groupUpdates";
  void toJson(JsonWriter& element) const;

  std::uint32_t groupId = 0;
  std::string updateId = {};    // its record's key
  std::uint64_t timestamp = 0;  // milliseconds since 1970
  GroupUpdateType::type updateType = {};
  std::string contactUri = {};  // who did it
  yul::pin::Pin contactPin = {};
  bool isUnread = false;
  std::optional<std::string> itemId = {};
  std::optional<std::string> messageId = {};
  std::optional<std::string> groupListUri = {};
  std::optional<std::string> pictureUri = {};
  std::optional<std::string> calendarAppointmentUri = {};
  std::optional<std::string> name = {};
  std::optional<std::string> itemName = {};
  NameResolver nameResolver = {};
  std::string contactName = {};  // spares asking the resolver

  std::string getContactName() const;

  // The value of its record, without group and key. Reading answers nothing for bytes that are
  // none, and logs why.
  std::string toByteVector() const;
  static std::optional<GroupUpdateItem> fromByteVector(std::uint32_t groupId,
                                                       NameResolver nameResolver,
                                                       const std::string& bytes,
                                                       std::string updateId);

 private:
  std::string prv_getContactUri() const;
};

}  // namespace kgx::data
