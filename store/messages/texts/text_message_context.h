#pragma once

#include "protocol/enumerations.h"
#include "store/record.h"

namespace kmx::data {

// What a text is about: a picture, a place, a quoted message and the like.
struct TextMessageContext {
  using Type = yul::yul_im::TextMessageContextType;

  // New ones. Simple types have a text, those from RealtimeLocation on a JSON object.
  TextMessageContext(MasterDb& db, Type::type type, const std::optional<std::string>& text);
  TextMessageContext(MasterDb& db, Type::type type, const JsonReader& object);
  // One that is only sent, and has no row.
  TextMessageContext(Type::type type, std::string content)
      : type(type), content(std::move(content)) {}

  TextMessageContext(MasterDb& db, std::int64_t id);
  TextMessageContext(const ListRequest& request, const JsonReader& element);
  static bool exists(MasterDb& db, std::int64_t id);

  bool updateContent(MasterDb& db, const JsonReader& object);
  static bool remove(MasterDb& db, std::int64_t id);
  static void removeForConversation(MasterDb& db, std::int64_t conversationId);
  static void removeAll(MasterDb& db);

  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  Type::type type;
  std::optional<std::string> content;

 private:
  void prv_insert(MasterDb& db);
};

std::ostream& operator<<(std::ostream& out, const TextMessageContext& context);

}  // namespace kmx::data
