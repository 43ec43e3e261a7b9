#pragma once

namespace kmx::marlow {

class Service;

// Runs the core for a platform, on this thread, until the user interface ends it. Returns the exit
// status; the log tells why when it isn't 0.
int run(Service& service);

}  // namespace kmx::marlow
