#include "services/digest/client_header.h"

#include <span>

#include "runtime/log/log.h"
#include "runtime/os/text.h"

namespace yul::pavane {
namespace {

constexpr char logName[] = "yul::pavane::ClientHeader";

using Fields = ClientHeader::Fields;

struct Fact {
  const char* name;
  Fields::Text Fields::*value;
};

constexpr Fact sharedFacts[] = {{"device", &Fields::device},  {"platform", &Fields::platform},
                                {"os", &Fields::os},          {"app_version", &Fields::app_version},
                                {"pin", &Fields::pin},        {"country", &Fields::country},
                                {"carrier", &Fields::carrier}};

constexpr Fact adFacts[] = {{"mf", &Fields::mf},
                            {"sw", &Fields::sw},
                            {"sh", &Fields::sh},
                            {"sd", &Fields::sd},
                            {"mcc", &Fields::mcc},
                            {"mnc", &Fields::mnc},
                            {"hcountry", &Fields::hcountry},
                            {"hcarrier", &Fields::hcarrier},
                            {"hmcc", &Fields::hmcc},
                            {"hmnc", &Fields::hmnc},
                            {"waid", &Fields::waid},
                            {"android_id", &Fields::android_id},
                            {"idfg", &Fields::idfg},
                            {"idfa", &Fields::idfa}};

constexpr Fact browserFacts[] = {{"bua", &Fields::bua}};

std::string item(const char* name, const std::string& value) {
  return std::string(",") + name + "=\"" + value + '"';
}

std::string items(std::span<const Fact> facts, const Fields& values) {
  std::string text;
  for (const auto& [name, value] : facts) text += item(name, (values.*value).value_or(""));
  return text;
}

std::string localDate(std::time_t time) {
  std::tm local;
  char date[64];
  if (!localtime_r(&time, &local) ||
      !std::strftime(date, sizeof date, "%a, %d %b %Y %H:%M:%S ", &local)) {
    return {};
  }
  std::string text = date;
  return os::appendUtcOffset(text, local) ? text : std::string();
}

}  // namespace

ClientHeader::ClientHeader() : facts_{.override = ""} { prv_compose(); }

void ClientHeader::update(const Fields& fields) {
  if (fields.clearOverride) {
    facts_.override = "";
  } else if (fields.override) {
    facts_.override = fields.override;
  }
  using Facts = std::span<const Fact>;
  for (const Facts facts : {Facts(sharedFacts), Facts(adFacts), Facts(browserFacts)}) {
    for (const Fact& fact : facts) {
      if (fields.*fact.value) facts_.*fact.value = fields.*fact.value;
    }
  }
  if (fields.adt) facts_.adt = fields.adt;
  prv_compose();
  YUL_LOG(5) << logName << ": Updated cached value";
  YUL_LOG(6) << logName << ": Updated to: override=[" << *facts_.override << "]; shared=["
             << shared_ << "]; ads=[" << ads_ << ']';
}

std::string ClientHeader::getValue(Kind::type kind, std::time_t time,
                                   const std::optional<std::string>& ct) const {
  if (!facts_.override->empty()) return *facts_.override;
  switch (kind) {
    case Kind::Ad:
      return ads_ + item("time", localDate(time)) + (ct ? item("ct", *ct) : "");
    case Kind::Channels:
    case Kind::Shared:
      return shared_;
    case Kind::Timed:
      return ads_ + item("time", localDate(time));
    case Kind::Tag:
      return tag_;
  }
  return {};
}

void ClientHeader::prv_compose() {
  std::string tail = items(browserFacts, facts_);
  if (const auto adt = facts_.adt.value_or(std::nullopt)) tail += item("adt", *adt ? "1" : "0");
  shared_ = items(sharedFacts, facts_).substr(1);
  ads_ = shared_ + items(adFacts, facts_) + tail;
  tag_ = shared_ + tail;
}

}  // namespace yul::pavane
