#pragma once

namespace yul::io {

bool setNonBlock(int descriptor);  // logs a failure

// Owns a socket, -1 when empty, and closes it at its end without touching errno.
class SocketDescriptor {
 public:
  explicit SocketDescriptor(int descriptor = -1) : descriptor_(descriptor) {}
  ~SocketDescriptor();
  SocketDescriptor(SocketDescriptor&& other) noexcept : descriptor_(other.release()) {}
  SocketDescriptor& operator=(SocketDescriptor&& other) noexcept;

  int descriptor() const { return descriptor_; }
  int release();  // hands the socket to its next owner
  bool close();   // logs a failure

 private:
  int descriptor_;
};

}  // namespace yul::io
