#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "runtime/io/descriptor.h"
#include "testing/child.h"

namespace testing_support {

// The core in a process of its own, behind a host program that talks line by line. The environment
// variable KMX_HOST names the command of another one than this build's own.
class HostProcess {
 public:
  using Environment = std::map<std::string, std::string>;

  explicit HostProcess(const std::filesystem::path& home, const Environment& environment = {});

  void say(const std::string& line);
  // Reads on until a line has this text, and returns that line; empty when none comes.
  std::string hear(const std::string& text);
  int wait();  // closes its input; returns its exit status
  void kill() { child_.kill(); }
  std::string log() const;  // what it logged so far, before and after the log moved to files

 private:
  struct Pipe {
    Pipe();
    yul::io::SocketDescriptor readEnd, writeEnd;
  };

  const std::filesystem::path home_;
  Pipe input_, output_;
  std::string heard_;
  Child child_;
};

}  // namespace testing_support
