#include "channels/store/categories.h"

#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;

ChannelCategory::ChannelCategory(MasterDb& db, std::int64_t id, const std::string& locale,
                                 std::string label)
    : id(id), label(std::move(label)) {
  Insert(db, "ChannelCategories")
      .orReplace()
      .put("Id", id)
      .put("Locale", locale)
      .put("Label", this->label)
      .run();
}

void ChannelCategory::removeByLocale(MasterDb& db, const std::string& locale) {
  Query(db, "delete from ChannelCategories where Locale = @locale").bind("@locale", locale).run();
}

bool ChannelCategory::exist(MasterDb& db, const std::string& locale) {
  return Query(db, "select 1 from ChannelCategories where Locale = @locale")
      .bind("@locale", locale)
      .next();
}

bool ChannelCategory::loadAll(MasterDb& db, std::vector<ChannelCategory>& categories) {
  categories.clear();
  return succeeds(
      "kmx::channels::data::ChannelCategory", ": Error retrieving ChannelCategories: ", [&] {
        Query rows(db,
                   "select Id, Label from ChannelCategories where Locale = coalesce("
                   "(select P.Locale from Profile P join ChannelCategories C on C.Locale = P.Locale"
                   " limit 1), 'en_US')");
        while (rows.next()) {
          auto& category = categories.emplace_back(ChannelCategory());
          rows >> category.id >> category.label;
        }
      });
}

void ChannelCategory::toJson(JsonWriter& element) const {
  element.addQuoted("id", id).add("label", label);
}

ChannelSubCategory::ChannelSubCategory(MasterDb& db, std::int64_t categoryId, std::int64_t id,
                                       const std::string& locale, std::string label)
    : categoryId(categoryId), id(id), label(std::move(label)) {
  Insert(db, "ChannelSubCategories")
      .orReplace()
      .put("CategoryId", categoryId)
      .put("Id", id)
      .put("Locale", locale)
      .put("Label", this->label)
      .run();
}

bool ChannelSubCategory::loadByCategory(const ListRequest& request,
                                        std::vector<ChannelSubCategory>& categories) {
  constexpr std::string_view className = "kmx::channels::data::ChannelSubCategory";
  categories.clear();
  if (!request.id) {
    YUL_LOG(3) << className << ": Unable to lookup ChannelSubCategories without a list id";
    return false;
  }
  return succeeds(className, ": Error retrieving ChannelSubCategories: ", [&] {
    Query rows(request.db,
               "select CategoryId, Id, Label from ChannelSubCategories where Locale = coalesce("
               "(select P.Locale from Profile P join ChannelSubCategories C on C.Locale = P.Locale"
               " limit 1), 'en_US') and CategoryId = @id");
    rows.bind("@id", *request.id);
    while (rows.next()) {
      auto& category = categories.emplace_back(ChannelSubCategory());
      rows >> category.categoryId >> category.id >> category.label;
    }
  });
}

void ChannelSubCategory::toJson(JsonWriter& element) const {
  element.addQuoted("id", id).add("label", label);
}

}  // namespace kmx::channels::data
