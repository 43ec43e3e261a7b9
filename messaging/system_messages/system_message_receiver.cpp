#include "messaging/system_messages/system_message_receiver.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

SystemMessageReceiver::SystemMessageReceiver(db::MasterDb& db, system::Notifier& notifier,
                                             kmxds::MessageSender& ui)
    : db_(db), notifier_(notifier), ui_(ui) {}

void SystemMessageReceiver::receivePush(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::core::SystemMessageReceiver::receivePush", db_, notifier_, ui_);
}

void SystemMessageReceiver::listChange(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::SystemMessageReceiver::listChange");
}

void SystemMessageReceiver::listRemove(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::SystemMessageReceiver::listRemove");
}

}  // namespace kmx::core
