/*
 * Brings the ads of a response to one of two ends, published to the UI or removed, and sees that
 * their request is answered. applyPolicy starts each ad, prv_resume takes it up again after a
 * download, and both go through prv_run, which turns exceptions into failures. The tickets of one
 * response share a tally, and its counts decide who is answered and when the batch of tags goes
 * out. An ad must therefore be counted once, in prv_publish or in prv_handleAdFailure, and not at
 * all while it waits.
 */
#include "ads/completion/completion_policy.h"

#include "ads/fetching/backoff.h"
#include "ads/messenger/ads_messenger.h"
#include "ports/ui/list_message.h"
#include "runtime/guarded.h"

namespace kmxads::ads {

void AdCompletionPolicy::applyPolicy(std::span<Ad> ads, const AdRequest& request) {
  if (ads.empty()) YUL_LOG(5) << name << ": Empty ads vector is passed into applyPolicy(); ignore";
  // The tickets keep this tally alive until the last pending download is done with it. The count
  // is fixed before the loop, since ads can be published or fail within it. Of three ads, one
  // published and two failed give 1 + 2 = 3, which is settled.
  const auto response = std::make_shared<AdsResponse>(AdsResponse{request, ads.size()});
  for (Ad& ad : ads) {
    const Ticket ticket{ad.listId, ad.tagDetails(), response};
    // prv_run has finished with the lambda when it returns, so references to the ad and the ticket
    // are enough here. A download that outlasts the loop holds a copy of the ticket, not the ad.
    prv_run(ticket, prv_mishapsOf(ticket), [&] { return prv_advance(ad, ticket); });
  }
}

AdCompletionPolicy::Mishaps AdCompletionPolicy::prv_mishapsOf(const Ticket& ticket) {
  return {": Can not find ad with listId=" + ticket.listId + ": ",
          ": Failed to look up or apply updates to ad listId=" + ticket.listId + ": "};
}

// The ad may have changed meanwhile, or be gone.
void AdCompletionPolicy::prv_resume(const Ticket& ticket, const Mishaps& mishaps,
                                    const std::function<Step(Ad&)>& step) {
  // The ad is loaded inside the steps, so that prv_run also handles the exception for one that is
  // gone. A step passed to this method has to end as Advanced or Failed: any other result, even
  // Waiting, is taken as a failure and removes the ad.
  prv_run(ticket, mishaps, [&] {
    Ad ad(owner_.db, ticket.listId);
    return step(ad) == Step::Advanced ? prv_advance(ad, ticket) : Step::Failed;
  });
}

void AdCompletionPolicy::prv_run(const Ticket& ticket, const Mishaps& mishaps,
                                 const std::function<Step()>& steps) {
  // Stays Failed if the steps throw something that neither handler below catches and the guard
  // stops, so that such an ad is still counted and removed.
  Step step = Step::Failed;
  yul::guarded(name, [&] {
    // not_found has to be caught first, because it is a kind of db_error, as the cast in
    // prv_handleAdFailure shows. In the other order an ad that is gone would be reported as a
    // database error, not as expired.
    try {
      step = steps();
    } catch (const data::not_found& error) {
      YUL_LOG(4) << name << mishaps.gone << error.what();
      owner_.tags->trackProcessError(ticket.details, ProcessStatus::Expired, error.what());
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << name << mishaps.failed << error.what();
      owner_.tags->trackProcessError(ticket.details, ProcessStatus::DbError, error.what());
    }
  });
  // Outside the guard, so that it is reached after a stopped exception too. A waiting ad is left
  // alone, and a published one has been counted by prv_publish.
  if (step == Step::Failed) prv_handleAdFailure(ticket);
}

std::optional<std::vector<std::string>> AdCompletionPolicy::replaceableInvites(
    const Ad::AdTagDetails& invite, const std::string& listId) {
  std::vector<Ad> ads;
  if (!Ad::loadAll(owner_.db, {Kind::Invite, false, invite.placementId}, ads)) {
    owner_.tags->trackProcessError(invite, ProcessStatus::DbError);
    // No value means that the invitation may not take the place. An empty list is different: it
    // may, and there is nothing to replace.
    return {};
  }
  std::vector<std::string> others;
  for (const Ad& ad : ads) {
    // The invitation itself may be stored under this placement already, and must not count as its
    // own duplicate.
    if (ad.listId == listId) continue;
    if (ad.isRendered) {
      YUL_LOG(5) << name
                 << ": Receive a duplicate invite ad with the placementId=" << ad.placementId
                 << "; The existing invite ad is already rendered. Ignore the new one";
      owner_.tags->trackProcessError(invite, ProcessStatus::DuplicateAd);
      return {};
    }
    others.push_back(ad.listId);
  }
  return others;
}

AdCompletionPolicy::Step AdCompletionPolicy::prv_publish(Ad& ad, const Ticket& ticket) {
  if (ad.isOwnInvite()) {
    auto replaced = replaceableInvites(ad.tagDetails(), ad.listId);
    if (!replaced) return Step::Failed;
    // The predicate returns true for an ad that could not be removed, which strikes it from the
    // list. If A is removed and B is not, the UI is told of A alone.
    std::erase_if(*replaced, [&](const std::string& listId) {
      if (!Ad::remove(owner_.db, listId)) return true;
      YUL_LOG(5) << name << ": Remove the existing duplicate invite ad with the placementId="
                 << ad.placementId << "; The new one will be kept";
      return false;
    });
    Ad::sendRemoval(owner_.ui, *replaced);
  }
  if (ad.isInvite()) {
    const std::uint32_t count = owner_.settings->invitesRetrievedCount + 1;
    owner_.settings.update({.invitesRetrievedCount = count});
    YUL_LOG(6) << name << ": invitation ads retrieved count incremented to " << count;
  }

  // Set aside before the update clears it: the UI gets it with the ad, and the database no longer
  // keeps it. If clearing fails, the ad isn't announced at all.
  const OptionalText cookie = ad.cookie;
  const Step cleared = prv_store(ad, ": Can not clear Cookie  of the ad listId=", [&] {
    ad.update(owner_.db, {.listId = ad.listId, .clearCookie = cookie.has_value()});
  });
  if (cleared == Step::Failed) return cleared;
  sendList(owner_.ui, kmx::kmxds::ListMessage::listAdd, Ad::listType, std::span(&ad, 1),
           {.cookie = cookie});

  AdsResponse& response = *ticket.response;
  // Counted before the answer and the batch, which both depend on the new number. With three ads,
  // one published and one failed before, this makes 2 + 1 = 3 and the batch goes out.
  ++response.succeeded;
  prv_respondSuccess(response);
  owner_.tags->trackRequestSuccess(ad);
  if (ad.opportunityId && response.isSettled())
    owner_.tags->sendOpportunityBatch(*ad.opportunityId);
  return Step::Published;
}

void AdCompletionPolicy::prv_respondSuccess(const AdsResponse& response) {
  // Called for each published ad, but just the first brings the number to exactly 1, so that later
  // ones don't answer the request again.
  if (response.succeeded == 1) owner_.messenger->respond(response.request, std::nullopt, name);
}

void AdCompletionPolicy::prv_handleAdFailure(const Ticket& ticket) {
  AdsResponse& response = *ticket.response;
  const AdRequest& request = response.request;
  bool exists = true;
  try {
    // Loading the ad also tells whether its row still exists. Only a post that wasn't shared
    // delays further requests of its kind.
    if (const Ad ad(owner_.db, ticket.listId); ad.kind() == Kind::Post && !ad.wasShared) {
      Backoff& backoff = *owner_.backoff;
      backoff.postponeRequests(
          Kind::Post, request.prefetch,
          backoff.nextBackoff(Kind::Post, request.prefetch, data::Setback::LastFailure));
    }
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << name << ": Failed to handle ad download failure: " << error.what();
    // After not_found there is nothing left to remove. After another database error the row may
    // still be there, so its removal is tried.
    exists = !dynamic_cast<const data::not_found*>(&error);
  }
  if (exists) Ad::remove(owner_.db, ticket.listId);  // or it would keep all others away

  // The increment stands first, so that it happens with or without a sender. With two ads, a
  // second failure gives 2 == 2 and an error as the answer. One success and one failure give 1 of
  // 2, which is settled but not all failed, so the batch is sent instead.
  if (++response.failed == response.count && request.sender) {
    // The opportunity isn't over, nor its batch of tags: the client may ask another provider.
    owner_.messenger->respond(request, true, name, 4);
  } else if (response.isSettled() && request.opportunityId) {
    owner_.tags->sendOpportunityBatch(*request.opportunityId);
  }
}

}  // namespace kmxads::ads
