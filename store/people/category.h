#pragma once

#include <utility>

#include "store/record.h"

namespace kmx::data {

// A section of the contact list.
struct Category {
  struct Outcome {
    enum type { Unchanged, Added, Updated };
  };

  Category(std::int64_t id, std::string name, bool isDefault)
      : id(id), name(std::move(name)), isDefault(isDefault) {}
  Category(MasterDb& db, std::int64_t id);
  static Category loadDefault(MasterDb& db);
  static bool hasDefault(MasterDb& db);
  static bool loadAll(MasterDb& db, std::vector<Category>& categories);
  static bool loadAll(const ListRequest& request, std::vector<Category>& categories);

  // As the server's list says.
  static std::pair<Category, Outcome::type> addOrUpdate(MasterDb& db, std::int64_t id,
                                                        const std::string& name, bool isDefault);
  static void remove(MasterDb& db, std::int64_t id);  // logs an error

  // As the user interface asks; the server is told.
  static Category create(const ListRequest& request, const JsonReader& element);
  static bool remove(const ListRequest& request, const JsonReader& element);
  static bool applyChange(const ListRequest& request, const JsonReader& element);

  // The users of a category's contacts.
  static bool loadContents(MasterDb& db, std::int64_t id, std::vector<UserUri>& users);
  static bool loadContents(const ListRequest& request, std::vector<UserUri>& users);

  void toJson(JsonWriter& element) const;

  std::int64_t id;
  std::string name;
  bool isDefault;
};

}  // namespace kmx::data
