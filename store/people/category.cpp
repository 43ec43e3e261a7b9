/*
 * Stores the sections of the contact list and queues for the server what the user changes in them.
 * There are two ways in: addOrUpdate and remove by id follow the server's list and queue nothing,
 * while create, remove and applyChange take a JSON element from the user interface and queue a
 * ContactListRequest in the same transaction as the change. The default category is guarded on the
 * second way, not on the first. Loading by id throws not_found, by which addOrUpdate tells a new
 * category from a stored one.
 */
#include "store/people/category.h"

#include <charconv>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "store/people/contact_list_request.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;

namespace {
constexpr std::string_view className = "kmx::data::Category";

// Names from the user interface are cut to 64 before they are stored or compared, so applyChange
// compares like with like.
std::string nameMember(const JsonReader& element) {
  auto name = element.get("name").asString();
  yul::string::utf8::truncate(name, 64);
  return name;
}
}  // namespace

Category::Category(MasterDb& db, std::int64_t id) : id(id) {
  Query row(db, "select Name, IsDefault from Categories where CategoryId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("Category id=" + std::to_string(id) + " not found");
  }
  row >> name >> isDefault;
}

Category Category::loadDefault(MasterDb& db) {
  // Throws when no category is marked as default; a caller that can do without one asks hasDefault
  // first, as the contact code does.
  Query row(db, "select CategoryId, Name from Categories where IsDefault = 1");
  if (!row.next()) throw not_found("Default category does not exist");
  Category category(0, "", true);
  row >> category.id >> category.name;
  return category;
}

bool Category::hasDefault(MasterDb& db) {
  return Query(db, "select 1 from Categories where IsDefault = 1").next();
}

bool Category::loadAll(MasterDb& db, std::vector<Category>& categories) {
  categories.clear();
  return succeeds(className, ": Error retrieving Categories: ", [&] {
    Query rows(db, "select CategoryId, Name, IsDefault from Categories");
    while (rows.next()) {
      // The entry is added before its row is read, so after a false answer the list may be
      // incomplete and shouldn't be used.
      auto& category = categories.emplace_back(0, "", false);
      rows >> category.id >> category.name >> category.isDefault;
    }
  });
}

bool Category::loadAll(const ListRequest& request, std::vector<Category>& categories) {
  return loadAll(request.db, categories);
}

std::pair<Category, Category::Outcome::type> Category::addOrUpdate(MasterDb& db, std::int64_t id,
                                                                   const std::string& name,
                                                                   bool isDefault) {
  db::Transaction transaction(db);
  const Category wanted(id, name, isDefault);
  auto outcome = Outcome::Added;
  // The constructor throws not_found for an unknown id, which leaves the outcome at Added. Other
  // errors pass through to the caller.
  try {
    const Category stored(db, id);
    // Leaves before the write, so a list that the server sends again unchanged costs a lookup for
    // each category and no more.
    if (stored.name == name && stored.isDefault == isDefault) return {wanted, Outcome::Unchanged};
    outcome = Outcome::Updated;
  } catch (const not_found&) {
  }
  // In SQLite a replace deletes the old row and inserts a new one, so a column added to the table
  // must be named here too, or it falls back to its default.
  Query(db,
        "insert or replace into Categories (CategoryId, Name, IsDefault)"
        " values (@id, @name, @isDefault)")
      .bind("@id", id)
      .bind("@name", name)
      .bind("@isDefault", isDefault)
      .run();
  transaction.commit();
  return {wanted, outcome};
}

// Doesn't look at isDefault: what the server has removed goes, even the default one.
void Category::remove(MasterDb& db, std::int64_t id) {
  succeeds(className, ": Error removing Category with Id[" + std::to_string(id) + "]: ", [&] {
    Query(db, "delete from Categories where CategoryId = @id").bind("@id", id).run();
  });
}

Category Category::create(const ListRequest& request, const JsonReader& element) {
  auto& db = request.db;
  Category category(element.get("id").asInt64(), nameMember(element), false);
  db::Transaction transaction(db);
  Query(db, "insert into Categories (CategoryId, Name, IsDefault) values (@id, @name, 0)")
      .bind("@id", category.id)
      .bind("@name", category.name)
      .run();
  // Must be read before anything else is inserted on this connection, since another insert would
  // change it.
  category.id = db.database().lastInsertRowid();
  ContactListRequest::addCategoryRequest(db, category.id, ContactListRequest::Type::Add);
  transaction.commit();
  return category;
}

bool Category::remove(const ListRequest& request, const JsonReader& element) {
  auto& db = request.db;
  const auto id = element.get("id").asInt64();
  try {
    db::Transaction transaction(db);
    // The default category stays, and the false answer tells that nothing was deleted or queued.
    if (Category(db, id).isDefault) {
      YUL_LOG(4) << className << ": Not deleting category Id=" << id
                 << " because it is the default";
      return false;
    }
    Query(db, "delete from Categories where CategoryId = @id").bind("@id", id).run();
    // Queued before the commit, so that the server isn't told of a deletion that didn't take
    // place, nor left without word of one that did.
    ContactListRequest::addCategoryRequest(db, id, ContactListRequest::Type::Remove);
    transaction.commit();
    return true;
  } catch (const yul::db::db_error& e) {
    YUL_LOG(6) << className << ": Can't remove category Id=" << id << ": " << e.what();
    return false;
  }
}

bool Category::applyChange(const ListRequest& request, const JsonReader& element) {
  auto& db = request.db;
  const auto id = element.get("id").asInt64();
  const auto name = nameMember(element);
  db::Transaction transaction(db);
  // An unknown id throws here, whereas a default category or an unchanged name answers false.
  const Category stored(db, id);
  if (stored.isDefault) {
    YUL_LOG(4) << className << ": Not changing category Id=" << id << " because it is the default";
    return false;
  }
  // The same name, once cut to its limit, is no change, and the server isn't told.
  if (stored.name == name) return false;
  Query(db, "update Categories set Name = @name where CategoryId = @id")
      .bind("@name", name)
      .bind("@id", id)
      .run();
  ContactListRequest::addCategoryRequest(db, id, ContactListRequest::Type::Update);
  transaction.commit();
  return true;
}

bool Category::loadContents(MasterDb& db, std::int64_t id, std::vector<UserUri>& users) {
  users.clear();
  return succeeds(className, ": Error retrieving contents of Category: ", [&] {
    Query rows(db, "select UserId from Contacts where CategoryId = @id");
    rows.bind("@id", id);
    for (const auto userId : rows.column<std::int64_t>()) users.emplace_back(userId);
  });
}

bool Category::loadContents(const ListRequest& request, std::vector<UserUri>& users) {
  users.clear();
  if (!request.id) {
    YUL_LOG(4) << className << ": No listId found in context; cannot load all CategoryContents";
    return false;
  }
  std::int64_t id;
  // from_chars takes no leading plus, so one is skipped: "+12" is read as 12.
  const char* begin = request.id->data() + request.id->starts_with('+');
  const char* end = request.id->data() + request.id->size();
  const auto [stop, error] = std::from_chars(begin, end, id);
  // The whole text must be a number that fits. "12a" stops before the end and an empty text is an
  // error; both answer false before id, which is unset then, is used.
  return error == std::errc() && stop == end && loadContents(request.db, id, users);
}

void Category::toJson(JsonWriter& element) const {
  // canDelete mirrors the check in remove, which refuses the default category.
  element.addNumber("id", id).add("name", name).add("canDelete", !isDefault);
}

}  // namespace kmx::data
