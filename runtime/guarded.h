#pragma once

#include <exception>
#include <stdexcept>
#include <utility>

#include "runtime/log/log.h"

namespace yul {

// After this nothing can go on cleanly, as when a database refuses to roll back: it ends the run.
struct fatal_error : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Makes a call for an event that came from outside: a message, a packet, an answer. When it throws,
// that one event is dropped with a line in the log, and the loop goes on. Only a fatal_error
// passes.
template <typename Caller, typename Call>
void guarded(const Caller& caller, Call&& call) {
  try {
    std::forward<Call>(call)();
  } catch (const fatal_error&) {
    throw;
  } catch (const std::exception& error) {
    YUL_LOG(2) << caller << ": " << error.what();
  }
}

}  // namespace yul
