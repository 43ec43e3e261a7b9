#pragma once

#include <functional>

#include "platform/relay/frames.h"

namespace platform::relay {

// A non-blocking local socket that carries frames. What is written waits for flush().
class Connection {
 public:
  explicit Connection(int descriptor) : descriptor_(descriptor) {}
  ~Connection();
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  int descriptor() const { return descriptor_; }

  template <class Record>
  void write(const Record& record) {
    writeFrame(output_, record);
  }
  void writeRaw(std::string_view frame) { output_ += frame; }

  // Both answer false when the connection is lost, or when the other side talks nonsense.
  bool flush();
  bool receive(const std::function<void(const Frame&)>& handle);

  bool hasOutput() const { return written_ < output_.size(); }

 private:
  const int descriptor_;
  std::string input_, output_;
  std::size_t written_ = 0;
};

}  // namespace platform::relay
