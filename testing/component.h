#pragma once

#include <filesystem>
#include <string>

#include "programs/server/json.h"
#include "runtime/io/descriptor.h"

namespace testing_support {

// Another component of a phone's handset, such as that for calls, which exchanges JSON with the
// core.
class Component {
 public:
  Component(const std::filesystem::path& home, std::string name);

  void say(const std::string& json);
  server::Json hears();  // the next message; throws when none comes in time

 private:
  const std::filesystem::path folder_;
  const std::string name_;
  const yul::io::SocketDescriptor socket_;
};

}  // namespace testing_support
