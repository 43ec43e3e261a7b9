/*
 * Fetches the pictures of contacts whose avatar has changed, and also serves single requests.
 * requestDirtyAvatars fills batch_ through download where a URL is stored and through lookUp
 * otherwise, which may itself go on to download. Results reach prv_onBatchResult, which stores the
 * picture and starts the next batch of the pass once this one is empty. inARow_ and failed_
 * outlive a batch: they decide how many contacts are asked for next and which are left out.
 */
#include "services/profile_service/contact_avatars.h"

#include <algorithm>
#include <utility>

#include "runtime/http/logged_url.h"
#include "store/files.h"
#include "store/people/contact.h"

namespace kmx::core::bus {
namespace {

constexpr char counter[] = "crv.downloadAvatar";
// In bytes. The small limit is also the lower bound for large pictures, so no picture counts as
// both.
constexpr std::int64_t maxSmallSize = 32768, maxLargeSize = 131072;

// The URL of the first of the largest pictures that have more bytes than `above`, up to a limit.
std::optional<std::string> largest(const parser::Array& images, std::int64_t above,
                                   std::int64_t limit) {
  std::optional<parser::Object> best;
  for (const parser::Node image : images) {
    const std::int64_t size = image.asObject().get("imageSize").asInt64();
    // Raising the lower bound with each find keeps the best so far: of 9000, 20000, 20000 and
    // 40000 bytes within 0 and 32768, the first with 20000 wins.
    if (size <= above || size > limit) continue;
    above = size;
    best = image.asObject();
  }
  return best ? std::optional(best->get("url").asString()) : std::nullopt;
}

// One that is too large would be so the next time, too.
bool isNone(const Response& response) { return response.status == 204 || response.isTooLarge; }

BusClient::Avatar avatarIn(const Response& response, const char* what, std::int64_t registrationId,
                           const std::optional<std::string>& largeUrl) {
  BusClient::Avatar avatar{response.headers.get("Content-Type"), response.entity, largeUrl};
  YUL_LOG(5) << logName << ": Received " << what << " for registrationId=" << registrationId
             << " of type=" << avatar.contentType << ", size=" << avatar.image.size() << " bytes";
  return avatar;
}

}  // namespace

void ContactAvatars::requestDirtyAvatars(bool isNewPass) {
  if (!batch_.empty()) {
    YUL_LOG(5) << logName << ": Not requesting contact avatars because a request is outstanding";
    return;
  }
  // A new pass forgets a run of failures, but not one of successes, so full batches go on if they
  // were going well.
  if (isNewPass) inARow_ = std::max(inARow_, 0);
  // With a batch size of 5, the count starts at 5 and allows full batches. After a failure it is
  // -1, and contacts are asked for singly until five in a row have come.
  const std::size_t most = inARow_ < batchSize_ ? 1 : batchSize_;
  std::vector<data::Contact> contacts;
  const auto load = [&] {
    return data::Contact::loadDirtyAvatars(core_.db, contacts, most, failed_);
  };
  if (!load()) return;
  // What couldn't be had comes behind the others, in another pass.
  if (isNewPass && contacts.empty() && !failed_.empty()) {
    // Within a pass they stay excluded, otherwise the calls from prv_onBatchResult would pick the
    // same contacts again.
    failed_.clear();
    load();
  }
  for (const data::Contact& contact : contacts) {
    const std::int64_t id = contact.user.regId.value();
    const auto& url = contact.smallAvatarUrl;
    const Callback callback = std::bind_front(&ContactAvatars::prv_onBatchResult, this, id);
    // A request that can't be sent ends the loop without counting as a failure. The entry is made
    // after sending, which relies on the result not arriving before the call returns.
    if (!(url ? download(*url, id, callback) : lookUp(id, callback))) return;
    batch_[id] = {url};
  }
}

void ContactAvatars::dropDownload(std::int64_t registrationId) {
  const auto entry = batch_.find(registrationId);
  // The entry stays, so the batch still counts as outstanding until the old picture has come and
  // been ignored.
  if (entry != batch_.end()) entry->second.isDropped = true;
}

void ContactAvatars::prv_onBatchResult(std::int64_t registrationId, Outcome::type outcome,
                                       const BusClient::Avatar& received) {
  // A stored URL may lead to a picture over the limit. It is then treated as if there were none,
  // without type or large URL.
  const auto avatar = received.image.size() > maxSmallSize ? BusClient::Avatar() : received;
  // Taken out first, so that the check for an empty batch at the end is right and a new batch can
  // start from there.
  const auto entry = batch_.extract(registrationId);
  const bool isDropped = entry && entry.mapped().isDropped;
  const bool later = outcome == Outcome::TemporaryFailure;
  if (isDropped) {
    YUL_LOG(5) << logName << ": Ignoring avatar for registrationId=" << registrationId
               << " because it has changed since it was requested";
  } else if (later || outcome != Outcome::Success) {
    YUL_LOG(4) << logName
               << ": Failed to retrieve avatar for contact registrationId=" << registrationId
               << (later ? "; will retry later" : "; no avatar will be retrieved");
  }
  // A dropped result counts as a success but isn't stored. A permanent failure is passed on to be
  // stored with the empty picture it came with, while a temporary one, or a picture that couldn't
  // be stored, goes to failed_.
  if (isDropped || (!later && core_.onContactAvatar(
                                  registrationId, avatar.contentType, avatar.image,
                                  data::avatar::hashAvatar(core_.crypto, avatar.image),
                                  entry ? entry.mapped().url : std::nullopt, avatar.largeUrl))) {
    // A change of direction starts anew: a success after -2 gives 1, and a failure after 3 gives
    // -1.
    inARow_ = std::max(inARow_, 0) + 1;
  } else {
    failed_.insert(registrationId);
    inARow_ = std::min(inARow_, 0) - 1;
  }
  // With a batch size of 5, the fifth failure in a row ends the pass. Passing false keeps the
  // count and the failed contacts.
  if (batch_.empty() && inARow_ > -batchSize_) requestDirtyAvatars(false);
}

bool ContactAvatars::lookUp(std::int64_t registrationId, Callback callback) {
  return requests_.sendRequest(
      {.url = requests_.url("user/profiles/" + std::to_string(registrationId) + "/avatar"),
       .counter = counter},
      [this, registrationId, callback = std::move(callback)](const Response& response) {
        prv_onLookUp(response, registrationId, callback);
      });
}

void ContactAvatars::prv_onLookUp(const Response& response, std::int64_t registrationId,
                                  const Callback& callback) {
  if (isNone(response)) return callback(Outcome::Success, {});
  if (const auto outcome = requests_.checkResponse(response); outcome != Outcome::Success) {
    return callback(outcome, {});
  }
  // Anything but JSON is taken as the picture itself.
  if (response.headers.get("Content-Type") != "application/json") {
    return callback(Outcome::Success, avatarIn(response, "small avatar", registrationId, {}));
  }
  YUL_LOG(7) << response << ": Received response:\n" << web::entityOf(response);
  const auto urls = readReply<parser::Array>(response, [](const parser::Array& images) {
    // Of 10000, 30000, 60000 and 200000 bytes, the one with 30000 is the small picture and the one
    // with 60000 the large one. Without a small one, no large one is looked for.
    const auto small = largest(images, 0, maxSmallSize);
    return std::pair(small, small ? largest(images, maxSmallSize, maxLargeSize) : std::nullopt);
  });
  // A list without a fitting picture is a final answer, while a reply that gave no list at all may
  // be better next time.
  if (urls && !urls->first) {
    YUL_LOG(4) << logName << ": No small avatar found in " << response
               << " for registrationId=" << registrationId
               << " that is within the maximum size limit of " << maxSmallSize
               << "bytes; no avatar will be retrieved";
    callback(Outcome::Success, {});
  } else if (!urls || !download(*urls->first, registrationId, callback, urls->second)) {
    callback(Outcome::TemporaryFailure, {});
  }
}

bool ContactAvatars::download(const std::string& url, std::int64_t registrationId,
                              Callback callback, const std::optional<std::string>& largeUrl) {
  const auto onResponse = [this, registrationId, callback = std::move(callback),
                           largeUrl](const Response& response) {
    if (isNone(response)) return callback(Outcome::Success, {});
    // Runs for a 401 too, but its outcome is then overruled: the request carries no token that
    // could be renewed.
    const auto outcome = requests_.checkResponse(response, false);
    if (response.status == 401) return callback(Outcome::PermanentFailure, {});  // no token helps
    if (outcome != Outcome::Success) return callback(outcome, {});
    callback(outcome, avatarIn(response, "avatar", registrationId, largeUrl));
  };
  const Request request{.url = url,
                        .counter = counter,
                        .token = Token::None,
                        .subject = " avatar for registrationId=" + std::to_string(registrationId)};
  // On false the callback isn't called, so the caller has to report the failure, as prv_onLookUp
  // does with its own copy.
  if (!requests_.sendRequest(request, onResponse)) return false;
  YUL_LOG(5) << logName << ": Sent GET " << yul::http::loggedUrl(url)
             << " to download avatar for registrationId=" << registrationId;
  return true;
}

}  // namespace kmx::core::bus
