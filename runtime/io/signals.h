#pragma once

#include <signal.h>

#include <functional>
#include <map>
#include <string>

namespace yul::io {

std::string signalText(int signal);  // "15 (Terminated)"

// The signals that a loop handles: caught on whatever thread they land, handled by dispatch().
class Signals {
 public:
  using Handler = std::function<void(int signal)>;

  Signals();

  // Becomes readable with every signal caught, so that none is lost right before a poll().
  int wakeDescriptor() const;

  bool setHandler(int signal, Handler handler);
  bool removeHandler(int signal);  // the signal's former disposition comes back
  bool clear();                    // whether all dispositions came back

  void dispatch(const bool& stop);  // in ascending order, until stop is set

 private:
  struct Record {
    Handler handler;
    struct sigaction previous;
  };

  std::map<int, Record> handlers_;
};

}  // namespace yul::io
