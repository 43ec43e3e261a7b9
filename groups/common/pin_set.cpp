/*
 * Fills, subtracts and prints a sorted set of PINs. Bad input is logged and dropped, so callers
 * get no error, and adding a PIN twice has no effect.
 */
#include "groups/common/pin_set.h"

#include <ostream>
#include <utility>

#include "runtime/log/log.h"

namespace kgx::utils {
namespace {

constexpr char logName[] = "KGX::utils::PinSet";

}  // namespace

void PinSet::add(const yul::pin::Pin& pin) {
  if (pin == yul::pin::nullPin) {
    YUL_LOG(6) << logName << "::add: Zero pin not added";
  } else {
    pins_.insert(pin);
  }
}

void PinSet::add(const std::string& text) {
  if (yul::pin::isValid(text)) {
    pins_.emplace(text);
  } else {
    YUL_LOG(2) << logName << "::add: Invalid pin " << text;
  }
}

void PinSet::removeAll(const PinSet& others) {
  for (const auto& pin : others.pins_) pins_.erase(pin);
}

std::ostream& operator<<(std::ostream& out, const PinSet& set) {
  out << "Pins(";
  const char* separator = "";
  // The exchange hands out the empty separator once and a comma from then on.
  for (const auto& pin : set.pins()) out << std::exchange(separator, ",") << pin;
  return out << ')';
}

}  // namespace kgx::utils
