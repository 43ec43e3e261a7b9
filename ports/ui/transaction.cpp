/*
 * Queues the messages of a sender while a transaction is open, then delivers them in order or
 * drops them. The sender's openTransaction_ and the transaction's sender_ point at each other
 * meanwhile; commit() clears both, so a sender_ still set in the destructor means a rollback.
 * UiTransaction commits a database transaction first.
 */
#include "ports/ui/transaction.h"

#include "ports/ui/message_sender.h"
#include "runtime/log/log.h"
#include "store/master_db.h"

namespace kmx::kmxds {

Transaction::Transaction(MessageSender& sender)
    : sender_(sender.openTransaction_ ? nullptr : &sender) {
  if (sender_) sender_->openTransaction_ = this;
  YUL_LOG(6) << *this << ": Constructed" << (sender_ ? "" : " as inert");
}

Transaction::~Transaction() {
  if (sender_) {
    YUL_LOG(5) << *this << ": Rolled back; messages discarded";
    sender_->openTransaction_ = nullptr;
  }
  YUL_LOG(6) << *this << ": Destroyed";
}

void Transaction::commit() {
  if (!sender_) {
    YUL_LOG(7) << *this << ": Transaction commit has no effect when inert or already committed";
    return;
  }
  if (queue_.empty()) {
    YUL_LOG(6) << *this << ": No messages to send";
  } else {
    YUL_LOG(5) << *this << ": Sending committed messages";
  }
  // A message leaves the queue only after deliver_ has returned. If that throws, sender_ is still
  // set and the destructor discards the rest.
  for (; !queue_.empty(); queue_.pop_front()) {
    sender_->deliver_(queue_.front().json, queue_.front().destination);
  }
  sender_->openTransaction_ = nullptr;
  sender_ = nullptr;
}

void Transaction::prv_append(const std::string& json, const std::string& destination) {
  queue_.push_back({json, destination});
}

std::ostream& operator<<(std::ostream& out, const Transaction& transaction) {
  return out << "kmx::kmxds::Transaction[" << &transaction << " size=" << transaction.queue_.size()
             << ']';
}

}  // namespace kmx::kmxds

namespace kmx::core {

UiTransaction::UiTransaction(db::MasterDb& db, kmxds::MessageSender& sender)
    : database_(db.database(), true), messages_(sender) {}

// If the database commit throws, messages_ stays uncommitted and its destructor drops the queue.
void UiTransaction::commit() {
  database_.commit();
  messages_.commit();
}

}  // namespace kmx::core
