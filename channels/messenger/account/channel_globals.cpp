/*
 * Answers and changes the channels' entries in the user interface's global list: the owner
 * profile, location reporting and the two flags for what is new. Requests are answered at once
 * from local data. A change of the owner profile takes longer: asOwner first has the service
 * create the owner if need be, then the profile is put there, and what the service answers is
 * stored and sent to the user interface. Once the new value has been read, each failure on that
 * path ends in prv_respondOwnerProfileUpdateError.
 */
#include "channels/messenger/account/channel_globals.h"

#include "channels/client/channels_client.h"
#include "channels/location/location_reporter.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "store/profile/event_flags.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

using data::ChannelOwnerProfile;
using Flags = kmx::data::ProfileEventFlags;

// These names are the keys that the user interface sends and gets back, so both sides must change
// together.
constexpr char ownerProfile[] = "channelOwnerProfile";
constexpr char locationReporting[] = "locationReporting";
constexpr char hasNewNotification[] = "hasNewChannelNotification";
constexpr char hasNewUpdate[] = "hasNewChannelUpdate";

// An empty result means that the name isn't a flag; both handlers use that to turn down names they
// don't know.
std::optional<Flags::Flag> flagOf(const std::string& name) {
  if (name == hasNewNotification) return Flags::ChannelNotification;
  if (name == hasNewUpdate) return Flags::ChannelUpdate;
  return std::nullopt;
}

std::string elementOf(const auto& global) {
  return jsonText([&](JsonWriter& element) { global.toJson(element); });
}

}  // namespace

bool ChannelGlobals::handleGlobalRequest(const std::string& name, std::string& element) {
  if (name == ownerProfile) {
    try {
      element = elementOf(ChannelOwnerProfile(core_.db));
    } catch (const not_found& e) {
      // The name is still ours, so the result is true and the empty element shows that there is
      // nothing to send.
      YUL_LOG(4) << messengerName
                 << ": Unable to lookup channel owner profile from DB: " << e.what()
                 << "; ignoring request";
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName << ": Unable to lookup channel owner profile DB: " << e.what()
                 << "; ignoring request";
    }
  } else if (name == locationReporting) {
    element = elementOf(core_.location);
  } else if (const auto flag = flagOf(name)) {
    element = changeOf("name", name, "value", Flags::get(core_.db, *flag));
  } else {
    return false;
  }
  return true;
}

bool ChannelGlobals::handleGlobalChange(const UiRequest& request, const std::string& name,
                                        const JsonReader& element) try {
  if (name == ownerProfile) {
    std::string profile;
    element.get("value").asObject().write(profile);
    // The reply goes out long after this call has returned, so the lambdas carry their own copies
    // of the reply data and the profile text.
    const auto to = replyTo(request);
    asOwner(
        "updating channel owner profile", [=, this] { prv_updateOwnerProfile(to, profile); },
        [=, this] { prv_respondOwnerProfileUpdateError(to, "NetworkFailure"); });
  } else if (name == locationReporting) {
    const bool enabled = element.get("value").asObject().get("enabled").asBool();
    // Nothing is sent if the value is the same as before or couldn't be set, so the user interface
    // isn't told of a change that didn't happen.
    if (enabled != core_.profile->isLocationReportingEnabled &&
        core_.location.setEnabled(enabled, kmx::data::now())) {
      core_.ui.sendGlobal(name, elementOf(core_.location));
    }
  } else if (!flagOf(name)) {
    // Names without a flag leave here, which is why flagOf can be dereferenced in the last branch.
    return false;
  } else if (element.get("value").asBool()) {
    // The user interface may only clear a flag. Raising one is left to the setHasNew methods.
    YUL_LOG(4) << messengerName
               << ": Receive unexpected requestListChange request for type=" << name
               << " value=true; ignoring";
  } else {
    Flags::set(core_.db, *flagOf(name), false);
    core_.ui.sendGlobalFlag(name, false);
  }
  return true;
} catch (const json_error& e) {
  YUL_LOG(3) << messengerName << ": Failed to process requestListChange for global " << name << ": "
             << e.what();
  // True although nothing was changed: the name was recognised, and only its value was malformed.
  return true;
}

// What is new.

void ChannelGlobals::setHasNewChannelNotification() {
  // The result of set decides whether the user interface is told, so raising a flag that is
  // already up stays silent.
  if (Flags::set(core_.db, Flags::ChannelNotification, true)) {
    core_.ui.sendGlobalFlag(hasNewNotification, true);
  }
}

void ChannelGlobals::clearHasNewChannelNotification() {
  if (Flags::clearIfNone(core_.db, Flags::ChannelNotification)) {
    core_.ui.sendGlobalFlag(hasNewNotification, false);
  }
}

void ChannelGlobals::setHasNewChannelUpdate() try {
  // The count comes first: without new posts the flag isn't touched at all.
  if (Flags::count(core_.db, Flags::ChannelUpdate) &&
      Flags::set(core_.db, Flags::ChannelUpdate, true)) {
    core_.ui.sendGlobalFlag(hasNewUpdate, true);
  }
} catch (const db_error& e) {
  YUL_LOG(3) << messengerName << ": Failed to update the hasNewChannelUpdate flag: " << e.what();
}

void ChannelGlobals::clearHasNewChannelUpdate() {
  if (Flags::clearIfNone(core_.db, Flags::ChannelUpdate)) {
    core_.ui.sendGlobalFlag(hasNewUpdate, false);
  }
}

// The user as an owner.

void ChannelGlobals::asOwner(const char* purpose, std::function<void()> onSuccess,
                             std::function<void()> onFailure) {
  // For a known owner onSuccess runs before asOwner returns; otherwise it runs later, from the
  // service's answer. Callers must cope with both.
  if (ChannelOwnerProfile::isCreatedOnServer(core_.db)) return onSuccess();
  YUL_LOG(5) << messengerName << ": Must create owner record on server before " << purpose;
  // onFailure is copied, not moved, because it is needed here again if the request can't be sent.
  // In that case the answer's handler never runs, so only one of the two functions is called, and
  // once.
  if (!prv_createOwner(std::move(onSuccess), onFailure)) onFailure();
}

bool ChannelGlobals::prv_createOwner(std::function<void()> onSuccess,
                                     std::function<void()> onFailure) {
  YUL_LOG(5) << messengerName << ": Creating owner record";
  const auto onResponse = [=, this](const Response& response) {
    // For example, 201 and 409 both lead on to onSuccess, while 500 ends in onFailure.
    if (response.status != 201 && response.status != 409) {  // 409: it is there already
      YUL_LOG(2) << messengerName << ": Can't create owner: " << response;
      return onFailure();
    }
    ChannelOwnerProfile changes;
    changes.createdOnServer = true;
    if (!ChannelOwnerProfile::update(core_.db, changes)) {
      // Going on does no harm: the next asOwner finds the flag still unset, asks again, gets 409
      // and counts that as success.
      YUL_LOG(2) << messengerName
                 << ": Unable to record creation of owner in the db; continuing anyway";
    }
    onSuccess();
  };
  if (core_.client.post(core_.client.channelOwnersPath(false), "{}", onResponse)) return true;
  YUL_LOG(2) << messengerName << ": Can't send request to create owner on server";
  return false;
}

void ChannelGlobals::prv_updateOwnerProfile(const SendArgs& to, const std::string& profile) {
  if (!core_.client.put(core_.client.channelOwnersPath(), profile, [=, this](const auto& response) {
        prv_onUpdateOwnerProfileResponse(to, response);
      })) {
    YUL_LOG(2) << messengerName << ": Can't update Channel Owner profile ";
    // The request never left, so no answer will come to report the failure.
    prv_respondOwnerProfileUpdateError(to, "NetworkFailure");
  }
}

void ChannelGlobals::prv_onUpdateOwnerProfileResponse(const SendArgs& to,
                                                      const Response& response) {
  if (response.status != 200) {
    YUL_LOG(2) << messengerName
               << ": Can't Update Channel Owner Profile.Response status=" << response;
    return prv_respondOwnerProfileUpdateError(to, failureOf(response, "NetworkFailure"));
  }
  try {
    // What gets stored is the service's answer, not the text that was sent, so the database
    // follows whatever the service made of it.
    const auto changes = ServiceReader::readOwnerProfileJson(JsonReader(response.entity));
    if (ChannelOwnerProfile::update(core_.db, changes)) {
      // The profile is read back from the database, so the user interface sees the whole record
      // and not just the changed fields. The cookie ties it to the request.
      return sendOne(core_.ui, listElements, kmxds::list::global, ChannelOwnerProfile(core_.db),
                     {.cookie = to.cookie});
    }
  } catch (const json_error& e) {
    YUL_LOG(2) << messengerName
               << ": Can't Update Channel Owner Profile.Error on parsing the response entity= "
               << sizeOf(response.entity) << ": " << e.what();
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Can't load Channel Owner Profile from database. " << e.what();
  }
  // Reached when the service accepted the change but it couldn't be parsed, stored or read back
  // here.
  prv_respondOwnerProfileUpdateError(to, "GeneralFailure");
}

void ChannelGlobals::prv_respondOwnerProfileUpdateError(const SendArgs& to, const char* error) {
  owner_.publisher->respondError("channelOwnerProfileUpdateError", to, std::nullopt, error);
}

}  // namespace kmx::channels
