/*
 * Keeps stored system messages, the UI's list of them and its flag for new ones in step. A push is
 * parsed and stored first and only then shown, flagged and notified, so a push that fails to parse
 * or store reaches neither the UI nor the notifier. Changes and removals asked for by the UI run
 * through applyEach, and the UI is sent back just the elements that were taken. The flag in the
 * database decides when the UI hears of hasNewSystemMessage.
 */
#include "messaging/system_messages/system_message_receiver.h"

#include <array>

#include "ports/device/notifier.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/json/errors.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "store/messages/news/system_message.h"
#include "store/profile/event_flags.h"

namespace kmx::core {
namespace {

using data::JsonReader;
using data::SystemMessage;
using kmxds::ListMessage;
using Flags = data::ProfileEventFlags;
using JsonError = yul::json::parser::exception;

constexpr auto name = "kmx::core::SystemMessageReceiver";
constexpr auto hasNew = "hasNewSystemMessage";

// Those that the function has taken; the texts are for the two ways in which one can fail.
std::vector<JsonReader> applyEach(db::MasterDb& db, const yul::json::parser::Array& elements,
                                  bool (*apply)(const data::ListRequest&, const JsonReader&),
                                  const char* unreadable, const char* unstorable) {
  std::vector<JsonReader> taken;
  for (const auto& element : elements) {
    // Inside the loop, so that one bad element doesn't cost the others. In [3, {"id":"2"}] the 3
    // throws in asObject and is logged, and the object is still applied.
    try {
      // An element for which apply returns false is left out without a log line.
      if (apply({db}, element.asObject())) taken.push_back(element.asObject());
    } catch (const JsonError& error) {
      YUL_LOG(3) << name << unreadable << error.what();
    } catch (const yul::db::db_error& error) {
      YUL_LOG(3) << name << unstorable << error.what();
    }
  }
  return taken;
}

}  // namespace

SystemMessageReceiver::SystemMessageReceiver(db::MasterDb& db, system::Notifier& notifier,
                                             kmxds::MessageSender& ui)
    : db_(db), notifier_(notifier), ui_(ui) {}

void SystemMessageReceiver::receivePush(const JsonReader& document) try {
  const auto content = document.get("content").asObject().get("systemMessage").asObject();
  const auto text = content.get("message").asObject();
  std::optional<std::string> replaced;
  // The required fields are read as arguments, before the constructor runs, so a push without a
  // body throws with nothing stored. The constructor reports through replaced the id of a message
  // that this one displaces.
  const std::array message{
      SystemMessage(db_, document.get("id").asString(), content.get("source").asString(),
                    text.getOptionalString("title"), text.get("body").asString(), replaced)};

  constexpr auto list = kmxds::list::systemMessage;
  // The old entry goes before the new one comes, so the UI doesn't show two messages of one
  // source.
  if (replaced) kmxds::sendKeys(ui_, ListMessage::listRemove, list, "id", std::array{*replaced});
  kmxds::sendList(ui_, ListMessage::listAdd, list, message);
  // The UI is told only when set returns true, whereas the notifier hears of each message stored.
  if (Flags::set(db_, Flags::SystemMessage, true)) ui_.sendGlobalFlag(hasNew, true);
  notifier_.systemMessageReceived();
} catch (const JsonError& error) {
  YUL_LOG(4) << name << ": Can't parse system message: " << error.what();
} catch (const yul::db::db_error& error) {
  YUL_LOG(4) << name << ": Failed to insert new SystemMessage: " << error.what();
}

void SystemMessageReceiver::listChange(const yul::json::parser::Array& elements) {
  kmxds::sendList(
      ui_, ListMessage::listChange, kmxds::list::systemMessage,
      applyEach(db_, elements, SystemMessage::applyChange, ": Ignoring change for list element: ",
                ": Ignoring error applying change to list element: "));
  prv_clearHasNew();
}

void SystemMessageReceiver::listRemove(const yul::json::parser::Array& elements) {
  kmxds::sendList(
      ui_, ListMessage::listRemove, kmxds::list::systemMessage,
      applyEach(db_, elements, SystemMessage::remove, ": Ignoring remove for list element: ",
                ": Ignoring error removing list element: "));
  prv_clearHasNew();
}

// Runs after changes and removals alike, since either can deal with the last new message. The UI
// is told only if the flag was really cleared.
void SystemMessageReceiver::prv_clearHasNew() {
  if (Flags::clearIfNone(db_, Flags::SystemMessage)) ui_.sendGlobalFlag(hasNew, false);
}

}  // namespace kmx::core
