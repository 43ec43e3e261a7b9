#pragma once

#include <poll.h>

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "runtime/io/event.h"

namespace yul::io {

// The descriptors that a loop watches, in the array that poll() takes.
class Watches {
 public:
  using Handler = std::function<void(Event::type events)>;

  // Whatever is written to the wake descriptor ends a poll() and is taken up there.
  explicit Watches(int wakeDescriptor) : entries_{{wakeDescriptor, POLLIN, 0}} {}

  void monitor(int descriptor, Event::type events, Handler handler);
  void unmonitor(int descriptor);
  std::optional<Event::type> events(int descriptor) const;
  std::size_t size() const { return entries_.size() - 1; }
  void clear();

  int poll(int timeoutMs);  // as poll() answers, without the wake descriptor

  // Calls the handlers of what poll() reported until stop is set. What a handler removes isn't
  // called any more, and whatever it adds or removes, each other descriptor has its one turn.
  void dispatch(const bool& stop);

 private:
  struct Watch {
    Event::type events;
    Handler handler;
  };

  std::size_t find(int descriptor) const;

  std::vector<pollfd> entries_;  // the first one is the wake descriptor
  std::size_t next_ = 0;         // the entry whose turn is next, 0 while none is dispatched
  std::map<int, std::shared_ptr<Watch>> watches_;
};

}  // namespace yul::io
