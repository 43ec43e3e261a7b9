#pragma once

#include "store/record.h"

namespace kmx::data {

// A notice of the service to the user; each source has one. The newest 200 are kept.
struct SystemMessage {
  // A new one, unread. `replaced` gets the id of the message that the source had before.
  SystemMessage(MasterDb& db, const std::string& id, const std::string& sourceId,
                const std::optional<std::string>& title, const std::string& body,
                std::optional<std::string>& replaced);
  SystemMessage(MasterDb& db, const std::string& id);
  SystemMessage(const ListRequest& request, const JsonReader& element);
  static bool loadAll(MasterDb& db, std::vector<SystemMessage>& messages);  // appends
  static bool loadAll(const ListRequest& request, std::vector<SystemMessage>& messages) {
    return loadAll(request.db, messages);
  }

  static bool applyChange(const ListRequest& request, const JsonReader& element);  // "read"
  static bool remove(MasterDb& db, const std::string& id);
  static bool remove(const ListRequest& request, const JsonReader& element);
  static std::uint64_t newCount(MasterDb& db);

  void toJson(JsonWriter& element) const;

  std::string id;
  std::string sourceId;
  std::optional<std::string> title;
  std::string body;
  bool read = false;

 private:
  SystemMessage() = default;
  void prv_read(db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const SystemMessage& message);

}  // namespace kmx::data
