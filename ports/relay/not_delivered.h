#pragma once

#include <stdexcept>
#include <string>

namespace kmx::hvx {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmx::hvx::exception") {}
};

// Refuses the packet that is being received: its sender learns that it wasn't delivered. Returning
// normally accepts it, whatever became of it.
struct not_delivered : virtual exception {
  explicit not_delivered(const std::string& text)
      : std::runtime_error("kmx::hvx::not_delivered: " + text) {}
};

}  // namespace kmx::hvx
