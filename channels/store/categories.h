#pragma once

#include "channels/store/record.h"

// What channels can be about, with labels for each locale. The lists are in the profile's locale,
// or in en_US when there are none in it.
namespace kmx::channels::data {

struct ChannelCategory {
  static constexpr char listType[] = "channelCategory";

  ChannelCategory(MasterDb& db, std::int64_t id, const std::string& locale, std::string label);
  static void removeByLocale(MasterDb& db, const std::string& locale);  // with what is below them
  static bool exist(MasterDb& db, const std::string& locale);
  static bool loadAll(MasterDb& db, std::vector<ChannelCategory>& categories);
  static bool loadAll(const ListRequest& request, std::vector<ChannelCategory>& categories) {
    return loadAll(request.db, categories);
  }
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::string label;

 private:
  ChannelCategory() = default;
};

struct ChannelSubCategory {
  static constexpr char listType[] = "channelSubCategory";

  ChannelSubCategory(MasterDb& db, std::int64_t categoryId, std::int64_t id,
                     const std::string& locale, std::string label);
  // Those of the category whose id the list has.
  static bool loadByCategory(const ListRequest& request,
                             std::vector<ChannelSubCategory>& categories);
  void toJson(JsonWriter& element) const;

  std::int64_t categoryId = 0;
  std::int64_t id = 0;
  std::string label;

 private:
  ChannelSubCategory() = default;
};

}  // namespace kmx::channels::data
