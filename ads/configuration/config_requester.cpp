/*
 * Keeps a chain of timers going on the core's loop: start schedules the first trigger, and each
 * trigger asks for the configuration, notes the time, sends pending tags and schedules its
 * successor.
 */
#include "ads/configuration/config_requester.h"

#include "ads/configuration/channels_client.h"
#include "ads/engine/schedule.h"
#include "ads/tracking/ad_tags.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/os/text.h"

namespace kmxads::ads {

namespace {
constexpr auto name = "kmxads::ads::ConfigRequester";
}

void ConfigRequester::start() {
  if (std::exchange(started_, true)) return;
  // Counts from the stored time of the last try, so a restart continues the period instead of
  // beginning a new one.
  const Duration delay =
      remainingDelay(name, owner_.settings->configRequestTime, owner_.settings->configRequestDelay);
  core_.loop.schedule([this] { prv_trigger(); }, "trigger config request try", delay);
  YUL_LOG(5) << name << ": The first config request try trigger scheduled in "
             << delay.count() / 1000.0;
}

void ConfigRequester::prv_trigger() {
  yul::guarded(name, [this] {
    const bool sent = owner_.channelsClient->requestConfiguration();
    YUL_LOG(5) << name << (sent ? ": Successfully sent" : ": Failed to send")
               << " KMX configuration request";
    // The time is stored for a failed send too, which therefore also waits for the next trigger.
    succeeds(name, ": Can't save the last request timestamp: ", [&] {
      owner_.settings.update({.configRequestTime = now()});
    });
    owner_.tags->sendPendingBatches();
  });
  // Scheduling stands outside the guard, so that an error caught there doesn't end the chain. An
  // answer that arrives later changes only the wait after the next trigger.
  const Duration delay = boundedDelay(owner_.settings->configRequestDelay);
  core_.loop.schedule([this] { prv_trigger(); }, "trigger KMX configuration request", delay);
  YUL_LOG(5) << name << ": Next KMX configuration request trigger scheduled in "
             << yul::os::durationText(delay);
}

}  // namespace kmxads::ads
