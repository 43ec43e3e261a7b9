#include "testing/child.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <exception>
#include <filesystem>
#include <stdexcept>

#include "runtime/os/system_error.h"

namespace testing_support {
namespace {

pid_t fork() {
  const pid_t child = ::fork();
  if (child == -1) throw std::runtime_error("no child process");
  return child;
}

}  // namespace

Child::Child(const std::function<int()>& function) : pid_(fork()) {
  if (pid_) return;
  int status = 1;
  try {
    status = function();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "child: %s\n", error.what());
  }
  ::_exit(status);
}

Child::Child(std::vector<std::string> command) {
  command[0] = std::filesystem::read_symlink("/proc/self/exe").parent_path() / command[0];
  std::vector<char*> arguments;
  for (std::string& word : command) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  pid_ = fork();
  if (pid_) return;
  ::execv(arguments[0], arguments.data());
  std::perror(arguments[0]);
  ::_exit(127);
}

Child::~Child() { kill(); }

void Child::kill() {
  if (pid_ <= 0) return;
  ::kill(pid_, SIGKILL);
  wait();
}

int Child::wait() {
  int status = 0;
  yul::os::retry([&] { return ::waitpid(pid_, &status, 0); });
  pid_ = 0;
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace testing_support
