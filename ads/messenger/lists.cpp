/*
 * Serves the list messages of the user interface for offers, ads and globals. Elements are worked
 * through one by one, and what is gathered goes out as a single list message at the end. Reads
 * name the requester as destination, while changes and removals carry only the cookie;
 * prv_changeGlobals stores without sending a list. Database errors are dealt with here, because
 * onUiMessage catches only parser exceptions.
 */
#include "ads/data/globals.h"
#include "ads/messenger/ads_messenger.h"
#include "ads/messenger/ui_globals.h"
#include "ads/tracking/ad_tags.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/log/log.h"

namespace kmxads::ads {

using data::Globals;
using data::Offer;
using kmx::kmxds::ListMessage;

// One that is malformed doesn't stop the others.
void AdsMessenger::prv_forEachElement(const Request& request,
                                      const std::function<void(const JsonReader&)>& handle) {
  // A missing elements array throws outside the try and so ends the whole request. The handler has
  // to deal with database errors itself, since only parser exceptions are caught for an element.
  for (const auto& element : request.body.get("elements").asArray()) {
    try {
      handle(element.asObject());
    } catch (const yul::json::parser::exception& error) {
      YUL_LOG(3) << name << ": Failed to interpret JSON array element as Object: " << error.what()
                 << "; ignoring JSON array element=" << element.path();
    }
  }
}

// Offers

void AdsMessenger::prv_sendAllOffers(const Request& request) {
  const auto id = request.body.getOptionalString("id");
  std::vector<Offer> offers;
  // No answer goes out if the load fails, unlike in prv_sendMatchingAds.
  if (!Offer::loadAll(owner_.db, offers)) return;
  sendList(owner_.ui, ListMessage::listAll, Offer::listType, offers, {request.from, id});
}

// The user has followed them.
void AdsMessenger::prv_removeOffers(const Request& request) {
  std::vector<kmx::kmxds::Emittable> keys;
  prv_forEachElement(request, [&](const JsonReader& element) {
    const std::int64_t id = kmx::data::idMember(element);
    // Noted before the lookup, so that the user interface is told to drop the offer even if it is
    // no longer stored.
    keys.emplace_back(id);
    try {
      // The tag is made from the stored offer, so it must be loaded before it is removed. If the
      // loading fails, the removal is skipped too.
      owner_.tags->trackOffer(Offer(owner_.db, id));
      Offer::remove(owner_.db, id);
    } catch (const data::not_found& error) {
      YUL_LOG(4) << name << ": Unable to track offer: " << error.what();
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << name << ": Failed to look up offer: " << error.what();
    }
  });
  sendList(owner_.ui, ListMessage::listRemove, Offer::listType, keys, {.cookie = request.cookie});
}

// Ads

void AdsMessenger::prv_sendMatchingAds(const Request& request) {
  const JsonReader criteria = request.body.get("criteria").asObject();
  const auto id = request.body.getOptionalString("id");
  std::vector<Ad> ads;
  // The answer follows even on failure, so that a requester who waits for this cookie gets one.
  if (!Ad::loadMatching(owner_.db, criteria, ads)) {
    YUL_LOG(3) << name << ": Failed to load matching data objects for list=\"ad"
               << "; sending empty response";
  }
  sendList(owner_.ui, ListMessage::listElements, Ad::listType, ads,
           {request.from, id, request.cookie});
}

void AdsMessenger::prv_sendAds(const Request& request) {
  std::vector<Ad> ads;
  prv_forEachElement(request, [&](const JsonReader& element) {
    // Stands outside the inner try: a missing id is a malformed element for prv_forEachElement to
    // log, not a database error.
    const auto listId = element.get("id").asString();
    try {
      ads.emplace_back(owner_.db, listId);
    } catch (const yul::db::db_error& error) {
      YUL_LOG(data::logLevelOf(error)) << name << ": Failed to retrieve object for id=" << listId
                                       << "; skipping: " << error.what();
    }
  });
  sendList(owner_.ui, ListMessage::listElements, Ad::listType, ads,
           {.destination = request.from, .cookie = request.cookie});
}

void AdsMessenger::prv_changeAds(const Request& request) {
  std::vector<Ad::Update> changed;
  prv_forEachElement(request, [&](const JsonReader& element) {
    const auto changes = Ad::readUpdate(element);
    succeeds(name, ": Failed to apply update; skipping: ", [&] {
      // Only what was stored is passed on, so the user interface isn't told of a change that the
      // database lacks.
      if (Ad::store(owner_.db, changes)) changed.push_back(changes);
    });
  });
  sendList(owner_.ui, ListMessage::listChange, Ad::listType, changed, {.cookie = request.cookie});
}

void AdsMessenger::prv_removeAds(const Request& request) {
  std::vector<std::string> removed;
  prv_forEachElement(request, [&](const JsonReader& element) {
    const auto listId = element.get("id").asString();
    // Of the ids P_1 and P_2, if only the first can be removed, the answer names just P_1.
    if (Ad::remove(owner_.db, listId)) return removed.push_back(listId);
    YUL_LOG(2) << name << ": Failed to remove ad with list id=" << listId
               << "; Continue with the next item";
  });
  Ad::sendRemoval(owner_.ui, removed, request.cookie);
}

// Globals

void AdsMessenger::prv_sendGlobals(const Request& request) {
  // Taken once, so that all elements of one answer come from the same state of the settings.
  const auto ofSettings = globalsOf(owner_.settings);
  const auto find = [&](const std::string& key) -> std::optional<Global> {
    // Global keeps only a view of key. That works because the key in the loop below outlives the
    // result, of which only the element is copied.
    if (key == "hasNewInvite") return Global(key, Globals::hasNewInvite(owner_.db));
    if (key == "lastRequestedAd") {
      // This time goes out as a JSON string, not as a number.
      return Global(key, std::to_string(Globals::lastPostRequestTime(owner_.db)));
    }
    for (const Global& global : ofSettings) {
      if (global.name == key) return global;
    }
    YUL_LOG(4) << name << ": Ignoring request for unknown global \"" << key << '"';
    return {};
  };

  std::vector<std::string> elements;
  for (const auto& element : request.body.get("elements").asArray()) {
    // Unlike in prv_forEachElement, a malformed element ends the request, before an answer is
    // sent.
    const auto key = element.asObject().get("name").asString();
    try {
      if (const auto global = find(key)) elements.push_back(global->element);
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << name << ": Failed to retrieve value for global \"" << key
                 << "\": " << error.what() << "; ignoring global";
    }
  }
  sendList(owner_.ui, ListMessage::listElements, kmx::kmxds::list::global, elements,
           {.destination = request.from, .cookie = request.cookie});
}

void AdsMessenger::prv_changeGlobals(const Request& request) {
  for (const auto& node : request.body.get("elements").asArray()) {
    const JsonReader element = node.asObject();
    // A malformed element throws here and ends the request, but what earlier elements have set
    // stays set.
    const auto key = element.get("name").asString();
    if (key != "hasNewInvite") {
      YUL_LOG(4) << name << ": Ignoring change for unsupported global \"" << key << '"';
      continue;
    }
    try {
      Globals::setHasNewInvite(owner_.db, element.get("value").asBool());
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << name << ": Failed to update value for global \"" << key
                 << "\": " << error.what() << "; ignoring";
    }
  }
}

void AdsMessenger::sendHasNewInvite(bool value) { owner_.ui.sendGlobalFlag("hasNewInvite", value); }

}  // namespace kmxads::ads
