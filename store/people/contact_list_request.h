#pragma once

#include "store/people/user.h"

namespace kmx::data {

// The queue of changes to the contact list that the server has yet to hear, oldest first.
struct ContactListRequest {
  struct Type {
    YUL_IM_VALUES(std::int32_t, Add = 0, Update = 1, Move = 2, Remove = 3, RemoveOnce = 4,
                  Restore = 5, Version = 6, TransactionLog = 7);
  };

  // These belong to the change itself and throw outside a transaction.
  static void addAdd(MasterDb& db, std::int64_t contactId,
                     std::optional<std::int32_t> inviteMethod = std::nullopt);
  static void addUpdate(MasterDb& db, std::int64_t contactId,
                        std::optional<std::int64_t> oldRegistrationId = std::nullopt);
  static void addMove(MasterDb& db, std::int64_t contactId);
  // Not while its Add waits to be sent.
  static void addRemove(MasterDb& db, std::int64_t contactId);

  static void addCategoryRequest(MasterDb& db, std::int64_t categoryId, Type::type type);
  static void addRemoveOnce(MasterDb& db, const std::string& serverPin,
                            std::optional<std::int64_t> registrationId, std::uint32_t categoryId);

  // These go to the head of the queue and start it anew.
  static bool addPriority(MasterDb& db, Type::type type, std::optional<std::uint32_t> version);
  static bool addRestore(MasterDb& db) { return addPriority(db, Type::Restore, std::nullopt); }
  static bool addTransactionLog(MasterDb& db, std::uint32_t version) {
    return addPriority(db, Type::TransactionLog, version);
  }

  // The head of the queue, if it still has to be sent, or if its answer is awaited.
  static std::optional<ContactListRequest> loadNextUnsent(MasterDb& db);
  static std::optional<ContactListRequest> loadNextSent(MasterDb& db);

  // Sent or not: a change of a category itself; all changes of a contact; the removals of contacts.
  static bool hasCategoryRequest(MasterDb& db, std::int64_t categoryId, Type::type type);
  static std::vector<ContactListRequest> loadOfContact(MasterDb& db, std::int64_t contactId);
  static std::vector<ContactListRequest> loadRemovals(MasterDb& db);

  static bool setRequestId(MasterDb& db, std::int64_t id, std::uint32_t requestId);
  static void clearRequestId(MasterDb& db, std::uint32_t requestId);
  static void removeById(MasterDb& db, std::int64_t id);
  static bool removeByRequestId(MasterDb& db, std::uint32_t requestId);
  // With what was queued after it about the same contact or category.
  void moveBehindOthers(MasterDb& db) const;

  bool isOf(const User::Fields& contact) const;  // a removal

  std::int64_t id = 0;
  std::optional<std::int64_t> contactId;
  Type::type type = Type::Add;
  std::optional<std::string> pin;
  std::optional<std::string> serverPin;
  std::optional<std::int64_t> registrationId;
  std::optional<std::int64_t> oldRegistrationId;
  std::optional<std::int64_t> categoryId;
  std::optional<std::uint32_t> requestId;
  std::optional<std::uint32_t> version;
  std::optional<std::int32_t> inviteMethod;
};

std::ostream& operator<<(std::ostream& out, const ContactListRequest& request);

}  // namespace kmx::data
