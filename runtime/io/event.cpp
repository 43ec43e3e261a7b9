/*
 * Prints an event mask as the names of its bits, with "None" for an empty one and a number for
 * bits without a name.
 */
#include "runtime/io/event.h"

#include "runtime/log/names.h"

namespace yul::io {

std::ostream& operator<<(std::ostream& out, Event::type events) {
  return log::printFlags(out, events,
                         {{Event::Read, "Read"},
                          {Event::Write, "Write"},
                          {Event::Disconnected, "Disconnected"},
                          {Event::Error, "Error"}},
                         "None");
}

}  // namespace yul::io
