/*
 * Asks the ad server for ads, on request or because a contact has shared one. requestAd and
 * recordSharedAd both check whether requests are allowed, build a query and hand it to prv_send,
 * which adds the location, headers and cookie. The response comes back later to prv_onAdResponse,
 * along with a copy of the request. Nothing is sent until updateUid has set a uid, since an empty
 * one counts as having no account.
 */
#include "ads/fetching/ad_client.h"

#include <charconv>
#include <limits>

#include "ads/messenger/ads_messenger.h"
#include "runtime/guarded.h"
#include "runtime/text/base64.h"
#include "runtime/text/uri.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "security/secret.h"

namespace kmxads::ads {
namespace {

using yul::string::uri::encode;

// The uid is the SHA-256 digest of the ecoId followed by the key, in base64. The same account
// therefore has the same uid for as long as the key stays the same.
std::string computeUid(const yul::crypto::KpCrypto& crypto, const std::string& ecoId,
                       const std::string& key) {
  if (ecoId.empty()) return {};
  yul::crypto::Secret input;
  // With room for both parts from the start, the appends don't have to move the text to a larger
  // buffer.
  input.reserve(ecoId.size() + key.size());
  input.append(ecoId).append(key);
  std::string digest, uid;
  crypto.sha256(input, digest);
  constexpr yul::string::base64::Variant paddedWithDots = 0x82;
  if (!yul::string::base64::encode(paddedWithDots, uid, digest)) {
    throw yul::crypto::crypto_error("Can't base64-encode uid");
  }
  return uid;
}

// Cut to six decimals, and never with an exponent, which the cut would take away.
std::string coordinate(double degrees) {
  // In fixed form the longest doubles take about 330 characters, so the buffer is large enough for
  // any of them.
  char buffer[400];
  const std::string text(
      buffer, std::to_chars(buffer, std::end(buffer), degrees, std::chars_format::fixed).ptr);
  const auto point = text.find('.');
  // The digits are cut off, not rounded: 52.12345678 becomes "52.123456", as the 7 covers the
  // point and six decimals. Shorter texts such as "52.5" stay whole.
  return point == text.npos ? text : text.substr(0, point + 7);
}

// Carries the question mark, so it must come first; what is added later starts with an ampersand.
std::string queryStart(bool prefetch, std::string_view types) {
  return std::string("?version=8&prefetch=") + (prefetch ? "true" : "false") +
         "&type=" + std::string(types) + "&caps=7";
}

OptionalText connectionText(std::optional<Ad::ConnectionType::type> type) {
  if (type == Ad::ConnectionType::Wifi) return "wifi";
  if (type == Ad::ConnectionType::Cellular) return "cellular";
  return {};
}

}  // namespace

AdClient::AdClient(Ads& owner, const Ads::Neighbours& core)
    : Concern(owner, core),
      digest_(core.http, core.crypto, owner.options.ads, core.adToken),
      cookies_(owner.db) {}

// uid_ is assigned only after the computation has succeeded, so a failure leaves the previous one
// in use. An empty ecoId isn't a failure: it clears the uid and thereby stops requests.
void AdClient::updateUid(const std::string& ecoId) try {
  uid_ = computeUid(core_.crypto, ecoId, owner_.options.uidKey);
} catch (const yul::crypto::crypto_error&) {
  YUL_LOG(3) << name << ": Uid can't be computed; ignoring (possible) ProfileUpdate ecoId change";
}

std::string_view AdClient::supportedServerTypes(Kind::type kind) {
  // The entries are in the order of the values of Kind, which serve as the index. An empty entry
  // marks a kind that requestAd turns down.
  constexpr std::string_view byKind[] = {"SPAU,DPAU,DNAU", "SIAU,DIAU", "CLAU", ""};
  return byKind[kind];
}

// A shared ad gets past the global switch, but like the others it needs a uid and the service's
// own setting.
bool AdClient::prv_isRequestAllowed(bool forSharedAd) const {
  if (!owner_.settings.isEnabledGlobal() && !forSharedAd) {
    YUL_LOG(5) << name << ": Ad request/response not allowed; isEnabledGlobal()=0 forSharedAd=0";
  } else if (uid_.empty()) {
    YUL_LOG(4) << name << ": No UID set. Failing request/response";
  } else if (!owner_.settings->isEnabled) {
    YUL_LOG(4) << name << ": Ads is configured off. Failing request/response";
  } else {
    return true;
  }
  return false;
}

bool AdClient::requestAd(const AdRequest& request) {
  bool sent = false;
  yul::guarded(name, [&] {
    if (!prv_isRequestAllowed(false)) return;
    if (supportedServerTypes(request.kind).empty()) {
      YUL_LOG(5) << name << ": Request ad with type=" << request.kind
                 << "; but this platform doesn't support it; Ignore";
      return;
    }
    sent = prv_send(request, "/ads", prv_adQuery(request));
  });
  // sent is true only if prv_send has taken the request, and then the answer comes with the
  // response. A refusal, an unsupported kind or an exception ends up here, so the messenger hears
  // of those too.
  if (!sent) owner_.messenger->onAdRequestFinished(request, {}, false);
  return sent;
}

// Values that aren't set are left out. A batch of 3 and no other option gives "&batch=3&sender="
// and the uid after the common start.
std::string AdClient::prv_adQuery(const AdRequest& request) const {
  std::string query = queryStart(request.prefetch, supportedServerTypes(request.kind));
  if (request.batchSize) query += "&batch=" + std::to_string(*request.batchSize);
  if (request.opportunityId) query += "&oppId=" + encode(*request.opportunityId);
  if (request.requestOrdinal) query += "&rqOrdinal=" + std::to_string(*request.requestOrdinal);
  if (request.adSp) query += "&adSp=" + *request.adSp;
  return query + "&sender=" + uid_;
}

// Returns false if requests aren't allowed or the recording fails. True with an empty key means
// that no ad will follow, because its type is unsupported or the request couldn't be sent. If
// requests aren't allowed, key keeps its old value.
bool AdClient::recordSharedAd(data::SharedAd ad, OptionalText& key) {
  YUL_LOG(5) << name << ": Recording shared ad[placementId=" << ad.placementId
             << ", orderId=" << ad.orderId << ']';
  if (!prv_isRequestAllowed(true)) return false;
  key.reset();
  // The comparison relies on the supported types lying next to each other in the enumeration, from
  // SPAU to DIAU.
  if (ad.type < Ad::ServerType::SPAU || ad.type > Ad::ServerType::DIAU) {
    YUL_LOG(5) << name << ": Receiving shared ad with unsupported type " << ad.type;
    return true;
  }
  // Counts this sharing, so that 2 becomes 3. At the highest value it stays put, since a signed
  // overflow is undefined.
  if (ad.level < std::numeric_limits<std::int32_t>::max()) ++ad.level;
  return succeeds(name, ": Failed to record shared ad: ", [&] {
    // The record comes first, because the request carries its id for the response to refer to. If
    // nothing is sent, the record is removed again.
    const std::int64_t id = ad.insert(owner_.db);
    const std::string query =
        queryStart(false, nameOf(ad.type)) + "&sender=" + uid_ + "&share=" + encode(ad.sharerUId) +
        "&level=" + std::to_string(ad.level) + "&orderId=" + encode(ad.orderId);
    if (prv_send({.kind = Ad::toKmxdsType(ad.type), .sharedAdId = id},
                 "/ads/" + encode(ad.placementId), query)) {
      key = data::SharedAd::key(id);
    } else {
      data::SharedAd::remove(owner_.db, id);  // the contact's words are shown all the same
    }
  });
}

void AdClient::prv_appendLocation(std::string& query) const {
  double latitude, longitude;
  // The two coordinates have no values unless the function returns true. Without a location the
  // cell id is left out as well.
  if (!core_.location(latitude, longitude)) return;
  query += "&lat=" + coordinate(latitude) + "&lon=" + coordinate(longitude) +
           "&cellid=" + owner_.messenger->getCellId();
}

bool AdClient::prv_send(const AdRequest& request, std::string path, std::string query) {
  // Must happen before the query is moved into the request below.
  prv_appendLocation(query);
  yul::pavane::QaidDigestClient::Request http{
      .completion = [this, request](auto& response) { prv_onAdResponse(request, response); },
      .clientHeader = owner_.clientHeader.getValue(yul::pavane::ClientHeader::Kind::Ad, now(),
                                                   connectionText(request.connectionType)),
      .path = std::move(path),
      .query = std::move(query),
      .headers = {{"User-Agent", "kmxcore"},
                  {"accept", "application/json"},
                  {"Accept-Language", core_.language()}}};
  if (const auto cookie =
          request.forSharedAd() ? std::nullopt : cookies_.cookieHeader(request.kind)) {
    // Only ads that aren't shared send a cookie, and it is the one stored for their kind.
    http.headers.emplace_back("X-Pavane-Cookie", *cookie);
  }
  // After a false the callers clean up or answer for themselves, so they rely on the completion
  // not running in that case.
  return digest_.send(std::move(http));
}

}  // namespace kmxads::ads
