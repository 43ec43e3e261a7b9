#pragma once

#include <iosfwd>
#include <set>
#include <string>

#include "runtime/pin/pin.h"

namespace kgx::utils {

// Members of a group, in the order of their PINs.
class PinSet {
 public:
  void add(const yul::pin::Pin& pin);  // but not the one that stands for none
  void add(const std::string& text);   // logs what is no PIN
  void remove(const yul::pin::Pin& pin) { pins_.erase(pin); }
  void removeAll(const PinSet& others);

  const std::set<yul::pin::Pin>& pins() const { return pins_; }

 private:
  std::set<yul::pin::Pin> pins_;
};

std::ostream& operator<<(std::ostream& out, const PinSet& set);  // "Pins(2a000001,2b000002)"

}  // namespace kgx::utils
