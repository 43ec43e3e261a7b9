#pragma once

#include "store/record.h"

namespace kmx::data {

// A place that was shared in a chat. Numbers are decimal texts.
struct Location {
  struct Fields {
    std::string latitude;
    std::string longitude;
    std::optional<std::string> altitude = {};
    std::optional<std::string> accuracy = {};
    std::optional<std::string> name = {};
    std::optional<std::string> street = {};
    std::optional<std::string> city = {};
    std::optional<std::string> state = {};
    std::optional<std::string> country = {};
    std::optional<std::string> postalCode = {};
  };

  static Location insert(MasterDb& db, Fields fields);
  // A new one from the user interface, which gives it a "uiId".
  static Location insert(MasterDb& db, const JsonReader& element);

  Location(MasterDb& db, std::int64_t id);
  Location(const ListRequest& request, const JsonReader& element);
  static Location loadByUiId(MasterDb& db, const std::string& uiId);
  static bool loadAll(MasterDb& db, std::vector<Location>& locations);
  static bool loadAll(const ListRequest& request, std::vector<Location>& locations) {
    return loadAll(request.db, locations);
  }
  // Whether a participant has sent this one at that time.
  static bool wasSent(MasterDb& db, const Fields& fields, std::int64_t participantId,
                      std::int64_t timestamp);
  static bool loadIdsByConversation(MasterDb& db, std::int64_t conversationId,
                                    std::vector<std::int64_t>& ids);

  static bool isReferenced(MasterDb& db, std::int64_t id);  // one goes to several chats at once
  static bool remove(MasterDb& db, std::int64_t id);
  // These append what they removed. What another conversation refers to stays.
  static bool removeByConversation(MasterDb& db, std::int64_t conversationId,
                                   std::vector<std::int64_t>& removed);
  static bool removeAll(MasterDb& db, std::vector<std::int64_t>& removed);

  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::optional<std::string> uiId;
  Fields fields;

 private:
  Location() = default;
  void prv_read(db::Query& row);
  void prv_insert(MasterDb& db);
};

std::ostream& operator<<(std::ostream& out, const Location& location);

}  // namespace kmx::data
