#pragma once

#include "store/record.h"

namespace kmx::data {

// A status that the user can choose, such as "Busy".
struct Status {
  Status(MasterDb& db, std::int64_t id);
  Status(const ListRequest& request, const JsonReader& element);
  static Status loadDefault(MasterDb& db);
  static bool loadAll(const ListRequest& request, std::vector<Status>& statuses);
  static Status create(const ListRequest& request, const JsonReader& element);
  // False when it is read-only; true also when there is none.
  static bool remove(const ListRequest& request, const JsonReader& element);
  static bool applyChange(const ListRequest& request, const JsonReader& element);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::string text;
  bool isBusy = false;
  bool isReadOnly = false;
  bool isSetByApp = false;
  bool isDefault = false;

 private:
  Status() = default;
};

}  // namespace kmx::data
