#include "store/messages/texts/text_message_context.h"

#include <sstream>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "store/messages/texts/shared_post_image.h"
#include "store/query.h"

namespace kmx::data {

using db::Insert;
using db::Query;

namespace {

constexpr std::string_view className = "kmx::data::TextMessageContext";

using Type = TextMessageContext::Type;

bool isJson(Type::type type) { return type >= Type::RealtimeLocation; }

std::string textOf(const JsonReader& object) {
  std::string text;
  object.write(text);
  return text;
}

}  // namespace

TextMessageContext::TextMessageContext(MasterDb& db, Type::type type,
                                       const std::optional<std::string>& text)
    : type(type), content(text) {
  if (isJson(type)) {
    throw yul::db::db_error("TextMessageContext expected to include JSON content");
  }
  prv_insert(db);
}

TextMessageContext::TextMessageContext(MasterDb& db, Type::type type, const JsonReader& object)
    : type(type), content(textOf(object)) {
  prv_insert(db);
}

void TextMessageContext::prv_insert(MasterDb& db) {
  id = Insert(db, "TextMessageContext").put("Type", type).put("Message", content).run();
}

TextMessageContext::TextMessageContext(MasterDb& db, std::int64_t id) : id(id) {
  Query row(db, "select Type, Message from TextMessageContext where TextMessageContextId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("TextMessageContext not found for the given id=" + std::to_string(id));
  }
  row >> type >> content;
}

TextMessageContext::TextMessageContext(const ListRequest& request, const JsonReader& element)
    : TextMessageContext(request.db, idMember(element)) {}

bool TextMessageContext::exists(MasterDb& db, std::int64_t id) {
  return Query(db, "select 1 from TextMessageContext where TextMessageContextId = @id")
      .bind("@id", id)
      .next();
}

bool TextMessageContext::updateContent(MasterDb& db, const JsonReader& object) {
  auto text = textOf(object);
  std::ostringstream printed;
  printed << *this;
  return succeeds(printed.str(), ": Error updating Message: ", [&] {
    Query(db, "update TextMessageContext set Message = @content where TextMessageContextId = @id")
        .bind("@content", text)
        .bind("@id", id)
        .run();
    content = std::move(text);
  });
}

bool TextMessageContext::remove(MasterDb& db, std::int64_t id) {
  bool removed = false;
  const auto text = ": Error removing TextMessageContext with id=" + std::to_string(id) + ": ";
  succeeds(className, text, [&] {
    db::Transaction transaction(db);
    const TextMessageContext context(db, id);
    Query(db, "delete from TextMessageContext where TextMessageContextId = @id")
        .bind("@id", id)
        .run();
    if (context.type == Type::SharedChannelPost && !SharedChannelPostImage::removeAll(db, id)) {
      return;
    }
    transaction.commit();
    removed = true;
  });
  return removed;
}

void TextMessageContext::removeForConversation(MasterDb& db, std::int64_t conversationId) {
  Query(db,
        "delete from TextMessageContext where TextMessageContextId in (select TextMessageContextId"
        " from TextMessages where ConversationId = @convId and Type != 0)")
      .bind("@convId", conversationId)
      .run();
  SharedChannelPostImage::removeUnreferenced(db);
}

void TextMessageContext::removeAll(MasterDb& db) {
  Query(db, "delete from TextMessageContext").run();
  SharedChannelPostImage::removeUnreferenced(db);
}

void TextMessageContext::toJson(JsonWriter& element) const {
  std::string name(nameOf(type));
  element.add("id", id).add("type", name.empty() ? (std::ostringstream() << type).str() : name);
  if (!isJson(type)) {
    element.addOptional("content", content);
  } else if (!name.empty() && content) {
    name[0] += 'a' - 'A';
    element.addRaw(name, *content);
  }
}

std::ostream& operator<<(std::ostream& out, const TextMessageContext& context) {
  out << className << "[id=" << context.id << " type=" << context.type;
  if (context.content) out << " content=*omitted* (size=" << context.content->size() << ')';
  return out << ']';
}

}  // namespace kmx::data
