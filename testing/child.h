#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

namespace testing_support {

// Another process, killed at the latest when this object ends.
class Child {
 public:
  // Runs the function in a copy of this process, which has none of its other threads. The process
  // ends with what the function returns.
  explicit Child(const std::function<int()>& function);
  // Runs a program of this build.
  explicit Child(std::vector<std::string> command);
  ~Child();
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;

  void kill();  // without any warning
  int wait();   // for its exit status; -1 when it was killed

 private:
  pid_t pid_;
};

}  // namespace testing_support
