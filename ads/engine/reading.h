#pragma once

#include <charconv>

#include "ads/data/ad.h"
#include "runtime/http/response.h"

namespace kmxads::ads {

// Why a response isn't the one that was hoped for.
inline data::Ad::ProcessStatus::type failureOf(const yul::http::Response& response) {
  using Status = data::Ad::ProcessStatus;
  if (response.status) return Status::ServerError;
  return response.timedOut() ? Status::Timeout : Status::NoConnection;
}

// None unless the whole text is a number that the type can hold.
template <class Number>
std::optional<Number> decimal(std::string_view text) {
  Number number;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

}  // namespace kmxads::ads
