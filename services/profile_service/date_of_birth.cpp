#include <limits>

#include "runtime/http/logged_url.h"
#include "runtime/json/writer.h"
#include "services/profile_service/requests.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

using namespace bus;
using State = data::BusProfileState;

std::string entityIfAny(const Response& response) {
  return response.entity.empty() ? "" : "; entity=" + web::entityOf(response);
}

// What the service's answer means; the date itself stays out of the log.
void report(const BusClient::Neighbours& core, const Response& response, std::int64_t id) {
  const std::string subject = std::to_string(response.status) +
                              " when get date of birth for registrationId=" + std::to_string(id);
  if (response.isGood()) {
    const auto date = readReply(response, [](const parser::Object& reply) {
      const auto milliseconds = reply.get("dateOfBirth").asValue().asOptional<std::int64_t>();
      return milliseconds ? std::optional(*milliseconds / 1000) : std::nullopt;
    });
    if (date) {
      YUL_LOG(5) << logName << ": Received success response " << subject
                 << "; BusProfileState = Synced, date of birth = " << (*date ? "*sensitive*" : "");
    }
    core.onDateOfBirth(date.value_or(std::nullopt), State::Synced);
  } else if (response.status == 204) {
    const bool known = core.profile->dateOfBirth.has_value();
    YUL_LOG(5) << logName << ": Received response " << subject
               << (known ? ". No DOB found on server, but local DOB exists = *sensitive*"
                           ", so set BusProfileState to UploadNeeded"
                         : ". No DOB found on server and no local DOB exists, so set "
                           "BusProfileState to Synced");
    core.onDateOfBirth({}, known ? State::UploadNeeded : State::Synced);
  } else {
    YUL_LOG(2) << logName << ": Received failure response " << subject << entityIfAny(response);
    core.onDateOfBirth({}, core.profile->busProfileState);
  }
}

}  // namespace

void BusClient::doProfileRequests() {
  if (core_.profile.isWhitelabel()) return;
  if (!core_.onDateOfBirth) {
    YUL_LOG(6)
        << logName
        << ": Not doing profile (date of birth) requests since KMX Channels is not supported";
  } else if (core_.profile->busProfileState == State::DownloadNeeded) {
    prv_downloadProfile();
  } else if (core_.profile->busProfileState == State::UploadNeeded) {
    prv_uploadProfile();
  }
}

bool BusClient::isDateOfBirthRequestOutstanding() const {
  return requests_->isOutstanding(Kind::DateOfBirth);
}

void BusClient::prv_downloadProfile() {
  const auto url = requests_->makeUserProfileUrl("/uda/");
  if (!url) return;
  const std::int64_t id = *core_.profile->registrationId;
  YUL_LOG(5) << logName << ": Requesting date of birth for registrationId=" << id << ' '
             << yul::http::loggedUrl(*url);
  if (requests_->sendRequest(
          {.url = url, .kind = Kind::DateOfBirth},
          [this, id](const Response& response) { report(core_, response, id); })) {
    core_.onDateOfBirth({}, core_.profile->busProfileState);
  }
}

void BusClient::prv_uploadProfile() {
  const auto url = requests_->makeUserProfileUrl("/uda/");
  if (!url) return;
  const std::int64_t id = *core_.profile->registrationId;
  YUL_LOG(5) << logName << ": Sending BUS profile to server for registrationId=" << id;
  const auto date = core_.profile->dateOfBirth;
  constexpr std::int64_t latest = std::numeric_limits<std::int64_t>::max() / 1000;
  if (!date || *date > latest || *date < -latest) {
    YUL_LOG(2) << logName << ": Can't send PUT " << yul::http::loggedUrl(*url)
               << " BUS profile because no date of birth";
    return;
  }
  std::string body;
  yul::json::Object(body)
      .addNumber("gender", 3)
      .addNumber("relationshipStatus", 3)
      .addNumber("dateOfBirth", *date * 1000)
      .addNumber("dateOfBirthPublic", 1);
  const auto onResponse = [this, id, date](const Response& response) {
    constexpr char subject[] = " when set BUS profile for registrationId=";
    if (!response.isGood() && response.status != 201) {
      YUL_LOG(2) << logName << ": Received failure response " << response.status << subject << id
                 << entityIfAny(response);
      return;
    }
    if (core_.profile->dateOfBirth != date) return doProfileRequests();  // the service has the old
    data::Profile::Changes changes;
    changes.busProfileState = State::Synced;
    if (core_.profile.update(changes)) {
      YUL_LOG(5) << logName << ": Received success response " << response.status << subject << id
                 << "; BusProfileState = Synced";
    } else {
      YUL_LOG(2) << logName << ": Couldn't set profile BusProfileState";
    }
  };
  requests_->sendRequest(
      {.method = Method::PUT, .url = url, .body = body, .kind = Kind::DateOfBirth}, onResponse);
}

}  // namespace kmx::core
