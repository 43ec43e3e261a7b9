#pragma once

namespace yul::json::parser {
class Array;
class Object;
}  // namespace yul::json::parser
namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}
namespace kmx::system {
class Notifier;
}

namespace kmx::core {

// Announcements that the service pushes to its users.
class SystemMessageReceiver {
 public:
  SystemMessageReceiver(db::MasterDb& db, system::Notifier& notifier, kmxds::MessageSender& ui);

  void receivePush(const yul::json::parser::Object& document);

  // Requests of the user interface.
  void listChange(const yul::json::parser::Array& elements);
  void listRemove(const yul::json::parser::Array& elements);

 private:
  void prv_clearHasNew();

  db::MasterDb& db_;
  system::Notifier& notifier_;
  kmxds::MessageSender& ui_;
};

}  // namespace kmx::core
