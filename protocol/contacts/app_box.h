#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Carries what a SubMessageTle writes.
struct SubMessageEnvelope final : Coded<Message::SubMessageEnvelope> {
  std::string data;

  explicit SubMessageEnvelope(std::string data);
  SubMessageEnvelope(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Asks for the icons of applications.
struct AppIconRequest final : CodedSub<SubMessageType::AppIconRequest> {
  std::vector<std::int64_t> pcids;

  explicit AppIconRequest(std::vector<std::int64_t> pcids);
  AppIconRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct AppIcon final : Structure<"AppIcon"> {
  std::int64_t pcid;
  std::string imageData;

  AppIcon(std::int64_t pcid, std::string imageData);
  AppIcon(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct AppIconResponse final : CodedSub<SubMessageType::AppIconResponse> {
  List<AppIcon> icons;

  explicit AppIconResponse(List<AppIcon> icons);
  AppIconResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Asks for the icons of an application's items.
struct AppBoxItemIconRequest final : Coded<Message::AppBoxItemIconRequest> {
  std::int64_t pcid;
  std::vector<std::int32_t> externalIconIds;

  AppBoxItemIconRequest(std::int64_t pcid, std::vector<std::int32_t> externalIconIds);
  AppBoxItemIconRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct AppBoxItemIcon final : Structure<"AppBoxItemIcon"> {
  std::int32_t externalId;
  std::string imageData;

  AppBoxItemIcon(std::int32_t externalId, std::string imageData);
  AppBoxItemIcon(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct AppBoxItemIconResponse final : Coded<Message::AppBoxItemIconResponse> {
  std::int64_t pcid;
  List<AppBoxItemIcon> icons;

  AppBoxItemIconResponse(std::int64_t pcid, List<AppBoxItemIcon> icons);
  AppBoxItemIconResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct AppBoxState final : Structure<"AppBoxState"> {
  std::int64_t pcid;
  std::int64_t version;

  AppBoxState(std::int64_t pcid, std::int64_t version);
  AppBoxState(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The versions of the boxes that the sender has.
struct AppBoxUpdateRequest final : Coded<Message::AppBoxUpdateRequest> {
  List<AppBoxState> boxes;

  explicit AppBoxUpdateRequest(List<AppBoxState> boxes);
  AppBoxUpdateRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct AppBoxItem final : Structure<"AppBoxItem"> {
  std::int64_t timestamp;
  std::int32_t itemId;
  std::string text;
  std::int32_t iconId;
  std::optional<std::string> cookie;

  AppBoxItem(std::int64_t timestamp, std::int32_t itemId, std::string text, std::int32_t iconId,
             std::optional<std::string> cookie);
  AppBoxItem(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// An application's box of items.
struct AppBox final : Structure<"AppBox"> {
  std::int64_t pcid;
  std::int64_t version;
  List<AppBoxItem> items;

  AppBox(std::int64_t pcid, std::int64_t version, List<AppBoxItem> items);
  AppBox(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct AppBoxUpdateResponse final : Coded<Message::AppBoxUpdateResponse> {
  List<AppBox> newBoxes;
  List<AppBox> updatedBoxes;
  std::vector<std::int64_t> removedBoxes;

  AppBoxUpdateResponse(List<AppBox> newBoxes, List<AppBox> updatedBoxes,
                       std::vector<std::int64_t> removedBoxes);
  AppBoxUpdateResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Asks a contact for presence or the registration password.
struct ServiceRequest final : Coded<Message::ServiceRequest> {
  struct RequestCode {
    YUL_IM_VALUES(std::int32_t, PresenceRequest = 3, PasswordRequest = 4);
  };

  std::unique_ptr<PluginInfo> pluginInfo;
  RequestCode::type requestCode;

  ServiceRequest(RequestCode::type requestCode, std::unique_ptr<PluginInfo> pluginInfo);
  ServiceRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
