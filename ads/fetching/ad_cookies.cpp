#include "ads/fetching/ad_cookies.h"

#include <map>

#include "ads/engine/reading.h"
#include "runtime/log/log.h"

namespace kmxads::ads {
namespace {

constexpr auto name = "kmxads::ads::AdClient";
using Fields = std::map<std::string_view, std::string_view>;

// None unless all are of the form key="value". A value holds no comma.
std::optional<Fields> readFields(std::string_view header) {
  Fields fields;
  for (std::size_t begin = 0; begin <= header.size();) {
    const auto field = header.substr(begin, header.find(',', begin) - begin);
    begin += field.size() + 1;
    const auto key = field.substr(0, field.find_first_of("=\""));
    const auto rest = field.substr(key.size());
    if (rest.size() < 3 || !rest.starts_with("=\"") || !rest.ends_with('"')) return {};
    fields[key] = rest.substr(2, rest.size() - 3);
  }
  return fields;
}

}  // namespace

AdCookies::AdCookies(AdsDb& db) {
  using Type = data::Ad::KmxdsType;
  for (const auto kind : {Type::Post, Type::Invite, Type::ChatList, Type::InChat}) {
    byKind_.emplace_back(db, kind);
  }
}

OptionalText AdCookies::cookieHeader(Kind kind) {
  const auto& cookie = byKind_[kind].cookie();
  if (!cookie) return {};
  if (kmx::data::nowInMilliseconds() < cookie->expiry) {
    return "type=\"" + std::string(nameOf(kind)) + "\",value=\"" + cookie->value + "\",version=\"" +
           cookie->version + '"';
  }
  succeeds(name, ": Can't clear the expired cookie: ", [&] { byKind_[kind].update({}); });
  return {};
}

void AdCookies::storeCookie(const std::string& header, Kind kind) {
  auto fields = readFields(header);
  if (!fields) {
    YUL_LOG(2) << name << ": Can't extract cookie data from header=*sensitive*";
    return;
  }
  if (!fields->contains("value") || !fields->contains("version") || !fields->contains("expires")) {
    YUL_LOG(3) << ": Fail to retrieve all the cookie data from cookie=*sensitive*"
               << "; ignore the cookie header";
    return;
  }
  const auto lifetime = decimal<std::uint64_t>(fields->at("expires"));
  if (!lifetime) {
    YUL_LOG(2) << name << ": Fail to parse cookie header=*sensitive*: its lifetime is no number";
    return;
  }
  if ((*fields)["type"] != nameOf(kind)) {
    YUL_LOG(3) << ": The cookie *sensitive* doesn't has the expectedtype=" << kind
               << ";ignore the cookie header";
    return;
  }
  const std::int64_t seconds = std::min(*lifetime, std::uint64_t{1} << 40);
  succeeds(name, ": Can't update the cookie data=*sensitive* in the database:", [&] {
    byKind_[kind].update({{.value = std::string(fields->at("value")),
                           .version = std::string(fields->at("version")),
                           .expiry = kmx::data::nowInMilliseconds() + seconds * 1000}});
  });
}

}  // namespace kmxads::ads
