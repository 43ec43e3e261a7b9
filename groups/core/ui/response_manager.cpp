#include "groups/core/ui/response_manager.h"

#include "groups/core/host/outside.h"
#include "runtime/log/log.h"
#include "runtime/log/names.h"

namespace kgx::core {

namespace {

constexpr std::size_t maxMessageSize = 31744;  // bytes
constexpr std::size_t roomForEnd = 15;

const char* nameOf(ListKind kind) {
  constexpr const char* names[] = {"listAll",    "listElements", "listAdd",
                                   "listChange", "listRemove",   "listChunk"};
  return names[static_cast<int>(kind)];
}

std::string writeMessage(std::string_view name, const auto& writeBody) {
  std::string text;
  {
    JsonWriter message(text);
    auto body = message.addObject(name);
    writeBody(body, text);
  }
  return text;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, ListKind kind) { return out << nameOf(kind); }

ResponseManager::ResponseManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void ResponseManager::sendListMessage(std::string_view type, ListKind kind,
                                      const std::vector<std::string>& elements, const ListId& id,
                                      const Request& request) const {
  const bool isAnswer = kind == ListKind::listAll || kind == ListKind::listElements;
  if (elements.empty() && !isAnswer) return;
  std::optional<std::string> cookie;
  if ((kind == ListKind::listElements || kind == ListKind::listAdd) && !request.cookie.empty())
    cookie = request.cookie;

  auto next = elements.begin();
  // An element that has no room in any message goes alone.
  const auto fill = [&](yul::json::Array list, const std::string& text) {
    for (const auto first = next; next != elements.end(); ++next) {
      if (next != first && text.size() + next->size() + roomForEnd > maxMessageSize) break;
      list.addRaw(*next);
    }
  };
  std::vector<std::string> messages;
  if (isAnswer) {
    messages.push_back(writeMessage(nameOf(kind), [&](JsonWriter& body, auto&) {
      body.add("type", type).addOptional("id", id).addOptional("cookie", cookie);
    }));
  }
  do {
    messages.push_back(writeMessage(
        nameOf(isAnswer ? ListKind::listChunk : kind), [&](JsonWriter& body, auto& text) {
          fill(body.add("type", type).addOptional("id", id).addArray("elements"), text);
          if (!isAnswer) body.addOptional("cookie", cookie);
          if (isAnswer && next == elements.end()) body.add("last", true);
        }));
  } while (next != elements.end());

  const std::string destination = isAnswer ? request.from : "";
  YUL_LOG(5) << logName << ": Send " << kind << " type=\"" << type << '"'
             << (cookie ? " cookie=\"" + *cookie + '"' : "") << " msgs=" << messages.size()
             << " elements=" << elements.size()
             << " to=" << (destination.empty() ? "all" : destination);
  prv_sendMessages(messages, destination);
}

void ResponseManager::prv_sendCustomMessage(std::string_view name,
                                            const std::function<void(JsonWriter&)>& write,
                                            const Request& request) const {
  const std::string message = writeMessage(name, [&](JsonWriter& body, auto&) {
    write(body);
    if (!request.cookie.empty()) body.add("cookie", request.cookie);
  });
  YUL_LOG(5) << logName
             << "::prv_sendCustomMessage to=" << (request.from.empty() ? "all" : request.from)
             << ": \"" << name << '"';
  prv_sendMessages({&message, 1}, request.from);
}

void ResponseManager::prv_sendMessages(std::span<const std::string> messages,
                                       const std::string& destination) const {
  for (const auto& text : messages) {
    if (options.logMessages)
      YUL_LOG(4) << logName << ": Sending message" << (destination.empty() ? "" : " to ")
                 << destination << ": " << text.size() << " bytes";
    core_.outside.sendUiMessage(text);
  }
}

}  // namespace kgx::core
