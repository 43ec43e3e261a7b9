/*
 * Cuts a list into JSON messages of about maxMessageSize and passes them to MessageSender::send in
 * one call. An answer begins with a message that holds the range but no elements; chunks follow,
 * the final one marked as last. Other kinds repeat the range in each part.
 */
#include "ports/ui/list_message.h"

namespace kmx::kmxds {

namespace {

// What may still follow a message's last element.
constexpr std::string_view ending = R"(],"last":true}})";

// The two objects of which every message consists, closed when it ends.
struct MessageWriter {
  MessageWriter(std::string& json, ListMessage::type kind, std::string_view listType,
                const SendArgs& args)
      : message(json), list(message.addObject(nameOf(kind))) {
    list.add("type", listType).addOptional("id", args.id);
  }

  void addRange(const SendArgs& args) {
    list.addOptional("cookie", args.cookie).addOptional("estimatedTotal", args.estimatedTotal);
    const auto addBound = [this](const char* key, const std::optional<std::string>& id,
                                 const char* inclusiveKey, const std::optional<bool>& inclusive) {
      if (id) list.add(key, *id).addOptional(inclusiveKey, inclusive);
    };
    addBound("minId", args.minId, "minIdInclusive", args.minIdInclusive);
    addBound("maxId", args.maxId, "maxIdInclusive", args.maxIdInclusive);
  }

  // Declared before `list`, which is made from it; destruction runs the other way and closes the
  // inner object first.
  yul::json::Object message;
  yul::json::Object list;
};

}  // namespace

void sendElements(MessageSender& sender, ListMessage::type kind, std::string_view listType,
                  std::size_t count, const WriteNext& writeNext, const SendArgs& args) {
  const bool isAnswer = kind == ListMessage::listAll || kind == ListMessage::listElements ||
                        kind == ListMessage::sparseElements;
  if (!count && !isAnswer) return;

  std::vector<std::string> messages;
  auto partKind = kind;
  if (isAnswer) {
    // The writer is a temporary, so it has closed its objects before the next emplace_back can
    // move the string they write to.
    MessageWriter(messages.emplace_back(), kind, listType, args).addRange(args);
    partKind =
        kind == ListMessage::sparseElements ? ListMessage::sparseChunk : ListMessage::listChunk;
  }
  std::size_t written = 0;
  // Runs once even for a count of zero, so an empty answer still gets a chunk with no elements and
  // the last mark.
  do {
    auto& json = messages.emplace_back();
    MessageWriter part(json, partKind, listType, args);
    if (!isAnswer) part.addRange(args);
    {
      auto elements = part.list.addArray("elements");
      while (written < count) {
        writeNext(elements);
        ++written;
        // Checked after writing, so each part takes at least one element and a large one can't
        // stall the loop. The ending has 15 characters, so a part is cut from 31,729 on and may
        // exceed the limit by its final element.
        if (json.size() + ending.size() >= maxMessageSize) break;
      }
    }
    if (isAnswer && written == count) part.list.add("last", true);
  } while (written < count);
  sender.send(messages, args, kind, listType, count);
}

}  // namespace kmx::kmxds
