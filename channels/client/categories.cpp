/*
 * Keeps the stored list of channel categories in step with the service and hands it to the user
 * interface. A request carries the locale and the version already held. The answer is dropped if
 * the locale has changed since or the version is not newer; else it replaces the stored list in
 * one transaction, and the list is sent on. A change of locale resets the version, so that the new
 * language is fetched from the start.
 */
#include "channels/store/categories.h"

#include "channels/client/channels_client.h"
#include "channels/steps.h"
#include "runtime/text/uri.h"
#include "store/profile/profile.h"

// What channels can be about, in the user's language.
namespace kmx::channels {
namespace {

// Clearing first lets categories disappear that the service has dropped. The caller holds the
// transaction, so a JSON error half way leaves before the commit.
void storeCategories(db::MasterDb& db, const std::string& locale, const JsonArray& categories) {
  data::ChannelCategory::removeByLocale(db, locale);
  for (const auto& element : categories) {
    const auto category = element.asObject();
    const auto id = category.get("id").asInt64();
    data::ChannelCategory(db, id, locale, category.get("name").asString());
    for (const auto& below : category.get("secondaryCategories").asArray()) {
      const auto sub = below.asObject();
      data::ChannelSubCategory(db, id, sub.get("id").asInt64(), locale, sub.get("name").asString());
    }
  }
}

}  // namespace

void ChannelsClient::setLocale(const std::string& locale) {
  if (locale == core_.profile->locale) return;
  YUL_LOG(6) << className << ": New locale=" << locale;
  kmx::data::Profile::Changes changes;
  changes.locale = locale;
  if (!core_.profile.update(changes)) {
    YUL_LOG(2) << className << ": Failed to record new locale=" << locale
               << " Category labels will be wrong.";
    return;
  }
  // The version belonged to the old locale's list. Left in place, it would make prv_onCategories()
  // reject a list of the new locale with an equal or lower version.
  categoryVersion_ = 0;
  requestCategories();
  prv_sendCategories();
}

void ChannelsClient::requestCategories() {
  const auto locale = core_.profile->locale;
  const auto url = urlPrefix_ + "channelCategories?locale=" + yul::string::uri::encode(locale) +
                   "&modifiedAfter=" + std::to_string(categoryVersion_);
  if (!get(url, [this, locale](const Response& response) { prv_onCategories(locale, response); })) {
    YUL_LOG(2) << className << ": Can't request category list";
  }
}

void ChannelsClient::prv_onCategories(const std::string& locale, const Response& response) {
  if (response.status != 200) {
    YUL_LOG(2) << className << ": Failed to fetch category list. "
               << " Response status=" << response.status;
    return;
  }
  if (locale != core_.profile->locale) {
    YUL_LOG(5) << className << ": Ignoring category response with locale=" << locale
               << " which is different than current locale=" << core_.profile->locale;
    return;
  }
  try {
    const JsonReader answer(response.entity);
    const auto version = answer.get("lastModifiedTime").asUint32();
    // Versions must rise: with 500 held, an answer of 500 is dropped and one of 501 is stored.
    if (version <= categoryVersion_) {
      YUL_LOG(3) << className << ": Ignoring category response with version=" << version
                 << " which is less than current version=" << categoryVersion_;
      return;
    }
    Transaction transaction(core_.db.database());
    storeCategories(core_.db, locale, answer.get("mainCategories").asArray());
    transaction.commit();
    // Raised after the commit, so that after a failed store the next request asks for the same
    // changes again.
    categoryVersion_ = version;
  } catch (const db_error& e) {
    YUL_LOG(2) << className << ": Can't record new category list: " << e.what();
  } catch (const json_error& e) {
    YUL_LOG(2) << className << ": Can't process JSON category response: " << e.what();
  }
  // Reached after a failed store or parse too; the early returns above skip it.
  prv_sendCategories();
}

void ChannelsClient::prv_sendCategories() {
  std::vector<data::ChannelCategory> categories;
  if (data::ChannelCategory::loadAll(core_.db, categories)) {
    sendList(core_.ui, listAll, list::channelCategory, categories);
  }
}

}  // namespace kmx::channels
