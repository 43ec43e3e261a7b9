#include "ads/fetching/invitation_requester.h"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

#include "ads/engine/schedule.h"
#include "ads/fetching/ad_client.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/os/random.h"

namespace kmxads::ads {

namespace {
constexpr auto name = "kmxads::ads::InvitationRequester";
}

void InvitationRequester::start() {
  if (std::exchange(started_, true)) return;
  const auto& settings = owner_.settings;
  const Duration delay =
      remainingDelay(name, settings->inviteRequestTime, settings->invitesRequestSuccessDelay,
                     ", configured successDelay = ");
  core_.loop.schedule([this] { prv_trigger(); }, "trigger invitation ad request try", delay);
  YUL_LOG(5) << name << ": The first invitation ad request try trigger scheduled in "
             << delay.count() / 1000.0;
}

void InvitationRequester::prv_trigger() {
  auto& settings = owner_.settings;
  const std::int64_t time = now();
  YUL_LOG(6) << name << ": trigger called " << time;
  data::Settings::Fields fields;
  const std::chrono::seconds elapsed(time - settings->invitesRetrievalPeriodStartTime);
  if (elapsed.count() < 0 || elapsed > settings->invitesRetrievalPeriodDuration) {
    fields.invitesRetrievalPeriodStartTime = time;
    fields.invitesRetrievedCount = 0;
    YUL_LOG(6) << name << ": Reset of the invitation ads retrieval period timestamp " << time;
  }

  Duration delay = settings->invitesRequestSuccessDelay;
  const std::uint32_t most = settings->invitesMaxCountPerRetrievalPeriod;
  if (fields.invitesRetrievedCount.value_or(settings->invitesRetrievedCount) >= most) {
    YUL_LOG(6) << name << ": The maximum invitations " << most
               << " per retrieval period has been reached";
  } else if (prv_request()) {
    YUL_LOG(5) << name << ": Successfully sent an invitation ad request";
    fields.inviteRequestTime = time;
  } else {
    YUL_LOG(5) << name << ": Failed to send invitation ad request";
    delay = settings->invitesRequestFailureDelay;
  }
  succeeds(name, ": Can't update Settings database table: ", [&] { settings.update(fields); });

  delay = boundedDelay(delay);
  core_.loop.schedule([this] { prv_trigger(); }, "trigger invitation ad request", delay);
  YUL_LOG(5) << name << ": Next invitation ad request trigger scheduled in "
             << delay.count() / 1000.0;
}

bool InvitationRequester::prv_request() {
  boost::uuids::basic_random_generator<std::mt19937> makeUuid(yul::random::generator());
  return owner_.adClient->requestAd({.kind = Kind::Invite,
                                     .prefetch = true,
                                     .opportunityId = to_string(makeUuid()),
                                     .requestOrdinal = 1});
}

}  // namespace kmxads::ads
