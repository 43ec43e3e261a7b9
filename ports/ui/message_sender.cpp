/*
 * Logs outgoing JSON at level 5 and passes it to prv_deliver, which calls deliver_ at once or,
 * while a transaction is open, appends to that. Globals take a longer way, through sendList and
 * back into send(), and so are cut and logged like other lists.
 */
#include "ports/ui/message_sender.h"

#include <array>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "ports/ui/stream.h"
#include "ports/ui/transaction.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kmx::kmxds {

MessageSender::MessageSender(std::string name, Deliver deliver)
    : name_(std::move(name)), deliver_(std::move(deliver)) {}

void MessageSender::send(const std::vector<std::string>& messages, const SendArgs& args,
                         ListMessage::type kind, std::string_view listType,
                         std::optional<std::size_t> count) {
  if (yul::log::passes(5)) {
    yul::log::Line line(5);
    prv_printSend(line.stream(), nameOf(kind), args.destination);
    // The log type replaces the list's type in the log alone; the messages are finished by now and
    // keep theirs.
    line << " type=\"" << (args.logType ? std::string_view(*args.logType) : listType) << '"';
    if (args.cookie) line << " cookie=\"" << *args.cookie << '"';
    if (count && (kind == ListMessage::listAll || kind == ListMessage::listElements)) {
      line << " count=" << *count;
    }
  }
  // One log line stands for the whole list, however many messages it was cut into.
  for (const auto& json : messages) prv_deliver(json, args.destination);
}

void MessageSender::sendMessage(const std::string& json, std::string_view name,
                                const std::string& destination) {
  // The temporary line lives until the end of the statement, so its stream stays valid during the
  // call.
  if (yul::log::passes(5)) prv_printSend(yul::log::Line(5).stream(), name, destination);
  prv_deliver(json, destination);
}

void MessageSender::sendGlobal(std::string_view name, const std::string& element) {
  // The element is JSON text already and goes into the list as it stands. For a global named x the
  // log shows type="global[x]".
  sendList(*this, ListMessage::listChange, list::global, std::array{element},
           {.logType = "global[" + std::string(name) + "]"});
}

void MessageSender::sendGlobalFlag(std::string_view name, bool value) {
  std::string element;
  // The temporary object is closed at the end of this statement, so the text is complete before
  // sendGlobal reads it.
  yul::json::Object(element).add("name", name).add("value", value);
  sendGlobal(name, element);
}

// Answers under the key sparseElements whatever kind was asked for, with the error in place of
// elements. The id and cookie are repeated so that the client can match it to its request.
void MessageSender::sendTemporaryError(std::string_view listType, std::string_view error,
                                       const SendArgs& args) {
  std::string json;
  yul::json::Object(json)
      .addObject("sparseElements")
      .add("type", listType)
      .addOptional("id", args.id)
      .addOptional("cookie", args.cookie)
      .add("temporaryError", error);
  sendMessage(json, "sparseElements", args.destination);
}

void MessageSender::sendStream(const std::string& streamId, const std::string& destination,
                               std::string_view bytes) {
  if (yul::log::passes(5)) prv_printSend(yul::log::Line(5).stream(), "stream", destination);
  Stream::send(
      streamId, bytes, [&](const std::string& json) { prv_deliver(json, destination); }, true);
}

void MessageSender::sendStreamError(const std::string& streamId, const std::string& destination) {
  std::string json;
  yul::json::Object(json).addObject("streamError").add("id", streamId);
  sendMessage(json, "streamError", destination);
}

// Writes the start of a log line, to which send() adds more. For a sender named ui with an open
// transaction and destination a, it reads: kmx::kmxds::MessageSender[ui]: Send in txn to=a:
// "listAdd".
void MessageSender::prv_printSend(std::ostream& out, std::string_view name,
                                  const std::string& destination) const {
  out << *this << ": Send";
  if (openTransaction_) out << " in txn";
  if (!destination.empty()) out << " to=" << destination;
  out << ": \"" << name << '"';
}

// A transaction gets the destination with each message, since those it gathers may go to different
// clients.
void MessageSender::prv_deliver(const std::string& json, const std::string& destination) {
  if (openTransaction_) {
    openTransaction_->prv_append(json, destination);
  } else {
    deliver_(json, destination);
  }
}

std::ostream& operator<<(std::ostream& out, const MessageSender& sender) {
  return out << "kmx::kmxds::MessageSender[" << sender.name_ << ']';
}

}  // namespace kmx::kmxds
