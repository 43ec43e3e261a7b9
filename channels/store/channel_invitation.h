#pragma once

#include "store/record.h"

namespace yul::yul_im {
struct RecipientAddress;
}

namespace kmx::data {

// An invitation to read a channel, which came or went in a chat.
struct ChannelInvitation {
  struct Status {
    YUL_IM_VALUES(std::int32_t, Pending = 0, Accepted = 1, FailedToSubscribe = 2);
  };
  struct StatusChange {
    void toJson(JsonWriter& element) const;

    std::int64_t id;
    Status::type status;
  };

  static ChannelInvitation create(MasterDb& db, std::string channelExternalId,
                                  std::int32_t externalId, std::optional<std::string> caption,
                                  bool incoming);
  ChannelInvitation(MasterDb& db, std::int64_t id);
  ChannelInvitation(const ListRequest& request, const JsonReader& element);  // "id"
  static ChannelInvitation loadByExternalId(MasterDb& db, std::int32_t externalId);
  // One that went to a user, in the chat with him.
  static ChannelInvitation loadSentTo(MasterDb& db, std::int32_t externalId, std::int64_t userId);

  static bool update(MasterDb& db, const StatusChange& change);
  static bool remove(MasterDb& db, std::int64_t id);  // true also when there is none

  static bool loadAll(const ListRequest& request, std::vector<ChannelInvitation>& invitations);
  static bool loadAllIncoming(MasterDb& db, const std::string& channelExternalId,
                              std::vector<ChannelInvitation>& invitations);
  // Those whose message is still there, each with its sender's address.
  using WithSender = std::pair<ChannelInvitation, yul::yul_im::RecipientAddress>;
  static bool loadIncomingWithSenders(MasterDb& db, const std::string& channelExternalId,
                                      std::vector<WithSender>& invitations);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::string channelExternalId;
  std::int32_t externalId = 0;  // on the wire
  std::optional<std::string> caption;
  bool incoming = false;
  std::uint64_t timestamp = 0;  // in seconds
  bool isRead = false;
  Status::type status = Status::Pending;
  std::optional<std::int32_t> messageExternalId;  // of the message that carries it

 private:
  ChannelInvitation() = default;
  void prv_read(db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const ChannelInvitation& invitation);

}  // namespace kmx::data
