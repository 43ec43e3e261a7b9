/*
 * Carries out the steps that complete an ad. Each step looks at what the ad still lacks, then
 * moves it to the next state, starts a download or fails it. The state is written to the database
 * with each move, so an ad that is loaded again after a download goes on where it stood. Callbacks
 * come back through prv_resume, which applies the result and then calls prv_advance again. A step
 * that fails reports the reason itself and returns Failed; removing the ad is left to prv_run.
 */
#include "ads/completion/completion_policy.h"
#include "ads/completion/image_manager.h"
#include "runtime/http/logged_url.h"
#include "runtime/log/log.h"

namespace kmxads::ads {

namespace {

using ErrorKind = TagClient::ErrorKind;
using Policy = AdCompletionPolicy;
using yul::http::loggedUrl;

// The file's name in the ad's folder. Once the logo is stored, this also replaces the URL in
// sponsorLogo.
constexpr auto logoFile = "sponsor";

// For the log, before the ad's list id.
std::string cannotSet(const Ad& ad, Ad::CompletionState::type state) {
  // Both texts end in "listId=", because prv_store puts the id right after them.
  const std::string stateName(nameOf(state));
  return ad.isDisplay() && state == Ad::CompletionState::Image
             ? ": Can't set CompletionState " + stateName + " for the display ad with listId="
             : ": Can not set CompletionState " + stateName + " of the ad listId=";
}

}  // namespace

// The tests stand in the order of the states, so one call can take an ad through several of them.
// A display ad without a logo or images goes from SponsorImage through SponsorName, Image and
// InterstitialImage to Done, and is published, all in one call. This needs update() to change the
// state in the ad object as well as in its row.
Policy::Step Policy::prv_advance(Ad& ad, const Ticket& ticket) {
  YUL_LOG(5) << name << "::applyPolicy ad completion state=" << ad.completionState
             << ", listId=" << ad.listId;
  Step step = Step::Advanced;
  // Captures by reference, so each test sees what the step before it has left. As soon as a step
  // ends as Waiting or Failed, the remaining tests are false.
  const auto isAt = [&](State::type state) {
    return step == Step::Advanced && ad.completionState == state;
  };
  if (isAt(State::SponsorImage)) step = prv_sponsorImage(ad, ticket);
  if (isAt(State::SponsorName)) step = prv_sponsorName(ad, ticket);
  if (isAt(State::Image)) step = prv_image(ad, ticket);
  if (isAt(State::InterstitialImage)) step = prv_interstitialImage(ad, ticket);
  if (isAt(State::Done)) step = prv_publish(ad, ticket);
  // prv_publish ends as Published or Failed, so Advanced at this point means that the ad never got
  // as far as Done.
  return step == Step::Advanced ? Step::Failed : step;  // its row is gone, and it stood still
}

Policy::Step Policy::prv_sponsorImage(Ad& ad, const Ticket& ticket) {
  // In this state the field holds a URL to download; prv_onImageDownloaded puts the file's name
  // there and moves the state on in the same update.
  if (ad.sponsorLogo) {
    YUL_LOG(6) << name << "::applyPolicy downloading sponsor image=" << loggedUrl(*ad.sponsorLogo)
               << ", listId=" << ad.listId;
    if (prv_requestImage(ticket, *ad.sponsorLogo, logoFile)) return Step::Waiting;
    YUL_LOG(3) << name
               << ": Can not start request to download sponsor image for listId=" << ad.listId
               << "; dropping ad";
    return prv_fail(ad, {ErrorKind::SponsorImage, ProcessStatus::NoConnection, ad.sponsorLogo});
  }
  // The channel can supply a logo for these ads. If it does, the state stays at SponsorImage, and
  // the next prv_advance comes back to this step and finds a URL to download. Display ads and
  // shared ones go on without a logo.
  if (!ad.isDisplay() && !ad.wasShared) {
    YUL_LOG(6) << name << "::applyPolicy sponsor image not set; requesting channel details "
               << "channelId=" << ad.channelId << ", listId=" << ad.listId;
    return prv_requestChannelDetails(ad, ticket);
  }
  YUL_LOG(6) << name << "::applyPolicy sponsor image not set; "
             << "ad was shared or it is a displayed ad with listId=" << ad.listId;
  return prv_setState(ad, State::SponsorName);
}

// An invitation names its sponsor in its header.
Policy::Step Policy::prv_sponsorName(Ad& ad, const Ticket& ticket) {
  if (ad.isDisplay()) return prv_setState(ad, State::Image);
  // For an invitation that wasn't shared, the summary's header has the part that sponsorName has
  // for other ads. prv_onChannelDetails makes the same choice when it fills in the name, and the
  // two must agree, or this step would ask for the details again.
  const OptionalText& sponsor = ad.isOwnInvite() ? ad.summaryPanel().header : ad.sponsorName;
  const char* const what =
      ad.isOwnInvite() ? "not shared invite summary panel header" : "sponsor name";
  if (!sponsor) {
    YUL_LOG(6) << name << "::applyPolicy " << what << " not set; requesting channel details "
               << "channelId=" << ad.channelId << ", listId=" << ad.listId;
    return prv_requestChannelDetails(ad, ticket);
  }
  YUL_LOG(6) << name << "::applyPolicy " << what << " set to " << *sponsor
             << ", listId=" << ad.listId;
  return prv_setState(ad, State::Image);
}

Policy::Step Policy::prv_image(Ad& ad, const Ticket& ticket) {
  const data::Panel& panel = ad.summaryPanel();
  if (!panel.image) {
    YUL_LOG(6) << name << "::applyPolicy main panel image not set listId=" << ad.listId;
    return prv_setState(ad, State::InterstitialImage);
  }
  YUL_LOG(6) << name << "::applyPolicy downloading main panel image=" << loggedUrl(*panel.image)
             << ", listId=" << ad.listId;
  if (prv_requestImage(ticket, *panel.image, panel.name)) return Step::Waiting;
  YUL_LOG(3) << name << ": Can't start request to fetch main panel image for listId=" << ad.listId
             << "; dropping ad";
  // Without its summary image an ad is given up, unlike in the next step, where the image can be
  // left out.
  return prv_fail(ad, {ErrorKind::Image, ProcessStatus::NoConnection, panel.image});
}

// An ad can do without this one. A summary that opens itself has its image already.
Policy::Step Policy::prv_interstitialImage(Ad& ad, const Ticket& ticket) {
  data::Panel* const panel = ad.fullPanel();
  // When the full panel is the summary panel, the step before has already replaced the URL by a
  // file name. Requesting it again would use that name as a URL.
  if (!panel || !panel->image || panel == &ad.summaryPanel()) {
    YUL_LOG(6) << name << "::applyPolicy interstitial image not set listId=" << ad.listId;
    return prv_setState(ad, State::Done);
  }
  YUL_LOG(6) << name << "::applyPolicy downloading interstitial image=" << loggedUrl(*panel->image)
             << ", listId=" << ad.listId;
  if (prv_requestImage(ticket, *panel->image, panel->name)) return Step::Waiting;
  YUL_LOG(6) << name
             << ": Can not start request to fetch interstitial image for listId=" << ad.listId
             << "; omitting interstitial image.";
  // Clears the URL before the state moves to Done. If that write fails, the ad fails too, and
  // isn't published with an image that was never fetched.
  const Step omitted =
      prv_store(ad, cannotSet(ad, State::Done), [&] { panel->updateImage(owner_.db, {}); });
  return omitted == Step::Failed ? omitted : prv_setState(ad, State::Done);
}

Policy::Step Policy::prv_setState(Ad& ad, State::type state) {
  return prv_store(ad, cannotSet(ad, state),
                   [&] { ad.update(owner_.db, {.listId = ad.listId, .completionState = state}); });
}

// The try block spans the whole function, and its handler can still use the parameters. A database
// error becomes a log line, a tag and Failed, so callers only look at the step. Other exceptions
// pass through to the guard in prv_run.
Policy::Step Policy::prv_store(const Ad& ad, const std::string& failure,
                               const std::function<void()>& write) try {
  write();
  return Step::Advanced;
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << name << failure << ad.listId << "; dropping ad: " << error.what();
  owner_.tags->trackProcessError(ad.tagDetails(), ProcessStatus::DbError, error.what());
  return Step::Failed;
}

// Returns Failed so that a step can report and end in one statement. It doesn't touch the ad's
// row: prv_handleAdFailure removes it once the step has returned.
Policy::Step Policy::prv_fail(const Ad& ad, const TagClient::DownloadError& failure) {
  owner_.tags->trackDownloadError(ad, failure);
  return Step::Failed;
}

bool Policy::prv_requestImage(const Ticket& ticket, const std::string& url,
                              const std::string& imageName) {
  // The callback runs after the caller has returned, so it holds its own copies of the ticket and
  // the URL, and this policy has to live until then. The inner lambda may use references, because
  // prv_resume is done with it before it returns.
  return owner_.images->requestImage(
      url, ticket.listId, imageName, [this, ticket, url](auto result, auto httpStatus) {
        YUL_LOG(5) << name << ": Looking up ad for listId=" << ticket.listId;
        prv_resume(ticket, prv_mishapsOf(ticket),
                   [&](Ad& ad) { return prv_onImageDownloaded(ad, url, result, httpStatus); });
      });
}

// The state tells which image it is, not its name: the server chooses those of panels. An image is
// noted before the state moves on, so that no ad is ever complete with a URL in its place.
Policy::Step Policy::prv_onImageDownloaded(Ad& ad, const std::string& url,
                                           ProcessStatus::type result, std::uint32_t httpStatus) {
  const bool stored = result == ProcessStatus::Success;
  if (ad.completionState == State::SponsorImage) {
    if (!stored) return prv_fail(ad, {ErrorKind::SponsorImage, result, url, httpStatus});
    // State and file name are written in one update, so neither can be stored without the other. A
    // database error here isn't caught by prv_store but by prv_run, which logs it with the
    // ticket's own text.
    ad.update(
        owner_.db,
        {.listId = ad.listId, .completionState = State::SponsorName, .sponsorLogo = logoFile});
    return Step::Advanced;
  }
  if (ad.completionState == State::Image) {
    if (!stored) return prv_fail(ad, {ErrorKind::Image, result, url, httpStatus});
    ad.summaryPanel().updateImage(owner_.db, ad.summaryPanel().name);
    return prv_setState(ad, State::InterstitialImage);
  }
  // What isn't in one of the two states above is taken to be waiting for the full panel's image.
  data::Panel* const panel = ad.fullPanel();
  if (!panel) {
    YUL_LOG(4) << name << ": Unrecognized imageName=" << loggedUrl(url)
               << " for ad listId=" << ad.listId;
    owner_.tags->trackProcessError(ad.tagDetails(), ProcessStatus::InternalError,
                                   "The image name doesn't match full panel name");
    return Step::Failed;
  }
  if (!stored) {
    YUL_LOG(4) << name << ": Interstitial image for ad listId=" << ad.listId
               << " could not be retrieved.";
  }
  // A failed download clears the image, and the ad still goes on to Done. Only the two earlier
  // images are worth failing it for.
  panel->updateImage(owner_.db, stored ? OptionalText(panel->name) : std::nullopt);
  return prv_setState(ad, State::Done);
}

Policy::Step Policy::prv_requestChannelDetails(const Ad& ad, const Ticket& ticket) {
  // The ticket is copied, since the answer comes after this method has returned. The ad isn't
  // kept: prv_resume loads it anew and hands it to the step.
  const auto onDetails = [this, ticket](const ChannelsClient::Details& details) {
    prv_resume(ticket,
               {": Ignoring channel details: ", ": Failed to update ad with channel details: "},
               [&](Ad& ad) { return prv_onChannelDetails(ad, details); });
  };
  // True promises an answer through onDetails, so the ad waits. False, as when there is no token
  // yet, ends it here.
  if (owner_.channelsClient->requestChannelDetails(ad.channelId, onDetails)) return Step::Waiting;
  YUL_LOG(3) << name << ": Can not start request to fetch channel details for listId=" << ad.listId
             << "; dropping ad";
  return prv_fail(ad, {ErrorKind::Channel, ProcessStatus::NoConnection});
}

Policy::Step Policy::prv_onChannelDetails(Ad& ad, const ChannelsClient::Details& details) {
  const auto lacks = [&](const char* error) {
    return prv_fail(
        ad, {.kind = ErrorKind::Channel, .result = ProcessStatus::ParseError, .error = error});
  };
  if (details.result != ProcessStatus::Success) {
    YUL_LOG(4) << name << ": Failed to retrieve channel details for ad listId=" << ad.listId
               << "; deleting invalid ad.";
    return prv_fail(ad, {ErrorKind::Channel, details.result, {}, details.httpStatus});
  }
  // One of the two may be missing. Whether that matters depends on what the ad itself lacks, which
  // is tested below.
  if (!details.displayName && !details.avatarUrl) {
    YUL_LOG(3) << name << ": Channel details missing name and avatar; deleting invalid ad listId="
               << ad.listId;
    return lacks("Missing channel name and avatar");
  }

  Ad::Update changes{.listId = ad.listId};
  // Only a missing name is filled in; one that the ad brought is kept. A header belongs to the
  // panel and is written at once, while the other changes are gathered for the single update at
  // the end.
  if (ad.isOwnInvite() ? !ad.summaryPanel().header : !ad.sponsorName) {
    if (!details.displayName) {
      YUL_LOG(3) << name << ": Channel details is missing name. "
                 << (ad.isOwnInvite() ? "Not shared invite header" : "Sponsor name")
                 << " is not specified. Deleting invalid ad.";
      return lacks("Missing channel name");
    }
    if (ad.isOwnInvite()) {
      ad.summaryPanel().updateHeader(owner_.db, *details.displayName);
    } else {
      changes.sponsorName = details.displayName;
    }
  }
  // An ad at SponsorImage whose channel has a name but no avatar moves to SponsorName here. Left
  // where it was, it would find no logo and request the same details again.
  if (!ad.sponsorLogo) {
    changes.sponsorLogo = details.avatarUrl;
    if (!details.avatarUrl) changes.completionState = State::SponsorName;  // goes on without a logo
  }
  // Advanced makes prv_resume call prv_advance with this same ad, which then sees the new values.
  ad.update(owner_.db, changes);
  return Step::Advanced;
}

}  // namespace kmxads::ads
