/*
 * Asks a server from time to time which versions of the application are still allowed, and keeps
 * the notice on the screen in step with the answer. check() sets the timer, the timer sends the
 * request, and the response is judged as a whole before anything of it is stored. The interval,
 * the entity tag, the time of the last request and the notice live in the database, and each step
 * loads what it needs from there. An empty URL prefix turns the whole check off.
 */
#include "services/upgrade/version_upgrade_monitor.h"

#include "ports/ui/global.h"
#include "ports/ui/transaction.h"
#include "protocol/platform_code.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "services/web.h"
#include "store/profile/profile.h"
#include "store/profile/settings.h"

namespace kmx::core {
namespace {

namespace parser = yul::json::parser;
using data::UpgradeNotification;
using data::UpgradeRequest;
using yul::version::Range;
using Seconds = PollTimer::Seconds;

constexpr char logName[] = "kmx::core::VersionUpgradeMonitor";

// Whether a list of the policy names this version of the application on this operating system.
bool matchesList(const parser::Object& policy, const char* name, const data::Profile& profile) {
  const auto list = policy.get(name).asArray();
  // An empty list just gets its own log line; the loop then has nothing to look at and the answer
  // is false.
  if (!list.size()) {
    YUL_LOG(5) << logName << ": No entry found in " << name
               << " for local user's version; list is empty";
  }
  const yul::version::Version os(profile.osVersion());
  for (const parser::Node entry : list) {
    // The entry's versions don't matter when it is meant for other systems, so they aren't even
    // read.
    if (const Range systems(entry.asObject().get("os").asString()); !systems.contains(os)) {
      YUL_LOG(7) << logName << ": Skipping entry in " << name << "; no match for " << systems;
      continue;
    }
    for (const parser::Node item : entry.asObject().get("kmx").asArray()) {
      const auto ends = item.asArray();
      // Two items are the lower and upper end. With a single one it serves as both: ["1.1","2"]
      // covers 1.1 to 2, ["2"] just 2.
      const Range versions(ends.at(0).asString(), ends.at(ends.size() == 2 ? 1 : 0).asString());
      if (versions.contains(profile.appVersion())) {
        YUL_LOG(5) << logName << ": Found entry in " << name
                   << " that includes local user's osVersion=" << os
                   << ", kmxVersion=" << profile.appVersion();
        return true;
      }
      YUL_LOG(7) << logName << ": Skipping KMX version entry in " << name
                 << "; local user's version not in range=" << versions;
    }
  }
  return false;
}

}  // namespace

// What a policy means for this phone. The interval has been through the timer's admit(), and force
// is set only together with show.
struct VersionUpgradeMonitor::Verdict {
  Seconds interval;
  std::uint32_t maxSkipsAllowed;
  bool show, force;
};

VersionUpgradeMonitor::VersionUpgradeMonitor(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options_(std::move(options)),
      timer_(core_.loop,
             {.owner = logName,
              .subject = "upgrade check",
              .timerName = "Version Upgrade Check",
              .minInterval = options_.minCheckInterval,
              .maxInterval = options_.maxCheckInterval,
              .spread = options_.spread},
             [this] { prv_sendRequest(); }) {
  // Without a URL the database is left alone. Otherwise an interval stored earlier may be shorter
  // than today's settings allow, and it has to be raised before check() counts with it.
  if (options_.urlPrefix.empty()) {
    YUL_LOG(5) << logName << ": No URL specified; upgrade check is disabled";
  } else if (timer_.isTooShort(Seconds(UpgradeRequest::load(core_.db).minCheckInterval))) {
    // Empty arguments leave their fields as they are, here the entity tag and the time of the last
    // request.
    UpgradeRequest::update(core_.db, options_.minCheckInterval.count(), {}, {});
  }
}

void VersionUpgradeMonitor::check() {
  if (options_.urlPrefix.empty()) {
    YUL_LOG(7) << logName << ": Upgrade check is disabled; no request required";
    return;
  }
  // The time comes from the database, so the wait that had begun before a restart counts.
  const auto last = UpgradeRequest::load(core_.db);
  timer_.pollWhenDue(last.lastRequestTime, Seconds(last.minCheckInterval));
}

void VersionUpgradeMonitor::prv_sendRequest() {
  const auto last = UpgradeRequest::load(core_.db);
  yul::http::RequestOptions options;
  // The first request has no tag to send and gets the full policy; later ones may be answered with
  // a bare 304.
  if (!last.entityTag.empty()) options.addHeader("If-None-Match", last.entityTag);
  options.maxResponseSize = options_.maxResponseSize;
  // The headers are needed for the ETag, which prv_onResponse stores for the next request.
  options.limitResponseSize = options.collectHeaders = true;
  const auto url = web::withSlash(options_.urlPrefix) + platformName(currentPlatform) + ".json";
  YUL_LOG(5) << logName << ": Issuing upgrade check";
  if (!core_.http.sendRequest([this](auto& response) { prv_onResponse(response); }, url, options)) {
    YUL_LOG(2) << logName << ": Unable to issue upgrade check; Can't send GET "
               << yul::http::loggedUrl(url) << "; will retry later";
    return;
  }
  // The time of sending is what counts, not that of an answer. A server that fails is therefore
  // asked again after a full interval and not at once.
  if (!UpgradeRequest::update(core_.db, {}, {}, data::now())) {
    YUL_LOG(3) << logName << ": Unable to record time upgrade check was sent; ignoring";
  }
  // Set before the answer is known, so the early returns in prv_onResponse need no timer of their
  // own. If the policy brings another interval, prv_applyPolicy sets the timer anew.
  timer_.schedule(Seconds(last.minCheckInterval));
}

void VersionUpgradeMonitor::prv_onResponse(const yul::http::Response& response) {
  // The server has recognised the tag, so the stored interval and notice still hold and nothing is
  // written.
  if (response.status == 304) {
    YUL_LOG(5) << logName << ": Received " << response << "; no change required";
    return;
  }
  if (response.status != 200) {
    YUL_LOG(4) << logName << ": Ignoring unexpected " << response;
    return;
  }
  // Shared by the two handlers below for a policy that is proper JSON but has the wrong members or
  // versions that can't be read.
  const auto logInvalid = [](const std::exception& error) {
    YUL_LOG(2) << logName << ": Unable to update the UpgradeNotification setting for local user; "
               << "received invalid response: " << error.what();
  };
  try {
    // The judging is finished before prv_applyPolicy begins. A policy that throws half-way changes
    // nothing, and its tag isn't stored either, so the next request still asks for a full answer.
    prv_applyPolicy(prv_judge(response.entity), response.headers.get("ETag"));
  } catch (const parser::invalid_json& error) {
    YUL_LOG(4) << logName << ": Ignoring error parsing " << response
               << " entity as JSON: " << error.what();
  } catch (const parser::exception& error) {
    logInvalid(error);
  } catch (const yul::version::exception& error) {
    logInvalid(error);
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << logName << ": Failed to update the UpgradeNotification setting for local user: "
               << error.what();
  }
}

auto VersionUpgradeMonitor::prv_judge(const std::string& text) const -> Verdict {
  const parser::Object policy(text);
  YUL_LOG(5) << logName << ": Received response; "
             << "attempting to update UpgradeNotification setting for local user";
  const Seconds interval(policy.get("minCheckInterval").asUint32());
  const std::uint32_t maxSkipsAllowed = policy.get("maxSkipsAllowed").asUint32();
  // A version on allowedList gets no notice, one that is on suggestUpgradeList alone gets a
  // suggestion, and one on neither is forced. The second list is read only if the first doesn't
  // match, so an allowed version doesn't depend on it.
  const bool show = !matchesList(policy, "allowedList", core_.profile);
  const bool force = show && !matchesList(policy, "suggestUpgradeList", core_.profile);
  // The timer has the last word on the interval; what is stored and compared later is its value,
  // not the server's.
  return {timer_.admit(interval), maxSkipsAllowed, show, force};
}

void VersionUpgradeMonitor::prv_applyPolicy(const Verdict& verdict, const std::string& entityTag) {
  // Compared before the update below, after which the two would be equal. With the same interval
  // the timer set at the time of sending simply runs on.
  if (verdict.interval.count() != UpgradeRequest::load(core_.db).minCheckInterval) {
    timer_.schedule(verdict.interval);
  }
  // The tag and the notice belong together: a tag stored without its notice would earn a 304 next
  // time, and the old notice would stay. Hence the commit comes last, after both and after the
  // record for the screen.
  UiTransaction transaction(core_.db, core_.ui);
  if (!UpgradeRequest::update(core_.db, verdict.interval.count(), entityTag, {})) {
    YUL_LOG(3) << logName << ": Unable to apply minCheckInterval or entityTag received; ignoring";
  }
  if (prv_storeNotification(verdict)) {
    // Loaded again, because the record holds more than the verdict does, such as the skips that
    // remain.
    sendGlobalRecord(core_.ui, "upgradeNotification", UpgradeNotification::load(core_.db));
  }
  transaction.commit();
}

// False when it is the stored one, whose count of skips goes on.
bool VersionUpgradeMonitor::prv_storeNotification(const Verdict& verdict) {
  const auto& [interval, maxSkipsAllowed, show, force] = verdict;
  const auto stored = UpgradeNotification::load(core_.db);
  // All three must agree. If maxSkipsAllowed alone goes from 3 to 5, that is a new notice; the
  // same 3 again leaves the user's count untouched.
  if (stored.show == show && stored.force == force && stored.maxSkipsAllowed == maxSkipsAllowed) {
    YUL_LOG(5) << logName << ": No change required to UpgradeNotification setting; "
               << (force  ? "continue forcing upgrade"
                   : show ? "continue suggesting upgrade"
                          : "no notification required");
    return false;
  }
  // Without force the version was found in one of the two lists, so the log speaks of an entry
  // even when an upgrade is suggested.
  YUL_LOG(5) << logName
             << (force ? ": No entry found for local user's os="
                       : ": Entry found for local user's os=")
             << core_.profile.osVersion() << ", kmx=" << core_.profile.appVersion()
             << (force  ? "; forcing upgrade"
                 : show ? "; suggesting upgrade"
                        : "; no upgrade notification required");
  UpgradeNotification::store(core_.db, show, force, maxSkipsAllowed);
  return true;
}

}  // namespace kmx::core
