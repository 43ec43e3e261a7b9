#pragma once

#include <deque>
#include <iosfwd>
#include <string>

#include "runtime/db/transaction.h"

namespace kmx::db {
class MasterDb;
}

namespace kmx::kmxds {

class MessageSender;

// Holds back what a sender sends until commit(), or drops it. Inside another one it does nothing:
// the outermost decides.
class Transaction {
 public:
  explicit Transaction(MessageSender& sender);
  ~Transaction();
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  void commit();

 private:
  friend class MessageSender;
  friend std::ostream& operator<<(std::ostream& out, const Transaction& transaction);

  struct Message {
    std::string json, destination;
  };

  void prv_append(const std::string& json, const std::string& destination);

  MessageSender* sender_;  // null when inert or committed
  std::deque<Message> queue_;
};

std::ostream& operator<<(std::ostream& out, const Transaction& transaction);

}  // namespace kmx::kmxds

namespace kmx::core {

// A change of the database of which the user interface is told, once it is stored. Joins what is
// open already.
class UiTransaction {
 public:
  UiTransaction(db::MasterDb& db, kmxds::MessageSender& sender);

  void commit();

 private:
  yul::db::Transaction database_;
  kmxds::Transaction messages_;
};

}  // namespace kmx::core
