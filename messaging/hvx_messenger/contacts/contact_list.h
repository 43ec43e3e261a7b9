#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <tuple>

#include "messaging/hvx_messenger/contacts/server_list.h"
#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct ContactListUpdateResponse;
class ServerMessageTle;
}  // namespace yul::yul_im
namespace kmx::data {
struct ContactListRequest;
}

namespace kmx::core {

// Keeps the contacts and the server's list in step. The list has a version, which each change
// raises by one; who finds a gap fetches what he has missed, or all of it.
//
// The records queue what changed here, and each change goes out once the one before it is answered
// (contact_list_sending.cpp). What the server sends is put together (contact_list_receiving.cpp)
// and stored (server_list.h).
class ContactList : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Sends the next queued request. False when that failed.
  bool processContactListRequests();

  // How a list begins: a new account's, and that of one that the server knows. Both throw db_error.
  void addDefaultCategory();
  void queueRestore();

  void receiveContactListUpdate(const EnvelopeIn& envelope,
                                const yul::yul_im::ContactListUpdate& message,
                                const yul::hvx::Endpoint& from);
  void receiveContactListUpdateResponse(const EnvelopeIn& envelope,
                                        const yul::yul_im::ContactListUpdateResponse& message,
                                        const yul::hvx::Endpoint& from);

 private:
  using Row = data::ContactListRequest;
  using Update = yul::yul_im::ContactListUpdate;

  // An answer of the server that is still coming.
  struct Pieces {
    ServerList list;
    std::set<std::int32_t> serialIds;
    std::size_t contacts = 0;  // with those that were dropped
  };

  std::unique_ptr<yul::yul_im::ServerMessageTle> prv_messageFor(const Row& row);
  void prv_queueFetch(std::optional<std::uint32_t> upToVersion);  // none: all of the list
  void prv_fetch(std::optional<std::uint32_t> upToVersion);
  void prv_settle(const Row& row, const yul::yul_im::ContactListUpdateResponse& answer);
  void prv_onRefused(const Row& row, const yul::yul_im::ContactListUpdateResponse& answer);
  unsigned prv_countRefusals(const Row& row, const yul::yul_im::ContactListUpdateResponse& answer);

  void prv_receiveContactListDelta(const Update& message);
  void prv_receiveVersion(const Update& message);
  void prv_receivePiece(const Update& message, const Row& request);
  bool prv_canApply(const Update& message) const;
  bool prv_apply(const Update& message, const ServerList& list, bool isFull);
  void prv_finish(std::uint32_t requestId);

  // The last answer that wasn't Ok, and how often it has come: the row, the code and the version.
  std::tuple<std::int64_t, std::int32_t, std::int32_t> refusal_;
  unsigned refusals_ = 0;
  std::optional<std::uint32_t> unrecorded_;  // the last request whose id the database didn't take

  Pieces pieces_;
};

}  // namespace kmx::core
