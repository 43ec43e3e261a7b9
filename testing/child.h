#pragma once

#include <sys/types.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

namespace testing_support {

// A program or library of this build; of the machine when there is none.
std::string findBuilt(const std::string& name);

// Another process, killed at the latest when this object ends.
class Child {
 public:
  // Runs the function in a copy of this process, which has none of its other threads. The process
  // ends with what the function returns.
  explicit Child(const std::function<int()>& function);
  struct Surroundings {
    std::map<std::string, std::string> environment;  // besides that of this process
    std::map<int, int> descriptors;                  // its own, and which of ours each is
  };
  // Runs a program of this build, or else of the machine.
  explicit Child(std::vector<std::string> command, const Surroundings& surroundings = {});
  ~Child();
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;

  pid_t pid() const { return pid_; }
  void kill();  // without any warning
  int wait();   // for its exit status; -1 when it was killed

 private:
  pid_t pid_;
};

}  // namespace testing_support
