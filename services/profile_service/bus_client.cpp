/*
 * Passes the work of the profile service client on to helpers that share one bus::Requests, and
 * holds batches back until a token is there. A batch that finds none returns at once and is run
 * again from its start when the token comes.
 */
#include "services/profile_service/bus_client.h"

#include "runtime/guarded.h"
#include "services/profile_service/contact_avatars.h"
#include "services/profile_service/organisation.h"
#include "services/profile_service/own_avatar.h"
#include "store/profile/profile.h"

namespace kmx::core {

// The helpers get references to the members, not to the moved-from parameters, so core_, options_
// and requests_ must stay declared before them.
BusClient::BusClient(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options_(std::move(options)),
      requests_(std::make_unique<bus::Requests>(core_, options_)),
      ownAvatar_(std::make_unique<bus::OwnAvatar>(*this, core_, *requests_)),
      contactAvatars_(
          std::make_unique<bus::ContactAvatars>(core_, *requests_, options_.contactAvatarBatch)),
      organisation_(std::make_unique<bus::Organisation>(core_, *requests_)) {}

// Defined here because the unique_ptrs need the complete bus types to delete them.
BusClient::~BusClient() = default;

void BusClient::doRequests() {
  if (!prv_whenTokenIsThere(requestsWait_, &BusClient::doRequests)) return;
  for (const auto step : {&BusClient::doAvatarRequests, &BusClient::doProfileRequests,
                          &BusClient::doOrgInfoRequests}) {
    yul::guarded(bus::logName, [&] { (this->*step)(); });
  }
}

void BusClient::doAvatarRequests() {
  if (core_.profile.isWhitelabel()) return;
  // Has a flag of its own, so a waiting doRequests doesn't keep this batch from being registered.
  if (!prv_whenTokenIsThere(avatarRequestsWait_, &BusClient::doAvatarRequests)) return;
  contactAvatars_->requestDirtyAvatars();
  ownAvatar_->step();
}

void BusClient::dropAvatarDownload(std::int64_t registrationId) {
  contactAvatars_->dropDownload(registrationId);
}

// True if it is there now. Otherwise the batch runs when it comes, once however often it is asked.
bool BusClient::prv_whenTokenIsThere(bool& waiting, void (BusClient::*batch)()) {
  // Stays empty while the batch is already waiting, so the token is asked for again without a
  // second callback being registered.
  std::function<void()> again;
  if (!waiting) again = [this, batch] { (this->*batch)(); };
  waiting = !requests_->checkQaidToken(std::move(again));
  return !waiting;
}

bool BusClient::requestAvatar(std::int64_t registrationId, AvatarCallback callback) {
  return contactAvatars_->lookUp(registrationId, std::move(callback));
}

bool BusClient::requestAvatar(const Text& url, std::int64_t registrationId,
                              AvatarCallback callback) {
  return contactAvatars_->download(url, registrationId, std::move(callback));
}

void BusClient::getOrgInfo() { organisation_->fetch(); }

void BusClient::doOrgInfoRequests() { organisation_->pushChange(); }

}  // namespace kmx::core
