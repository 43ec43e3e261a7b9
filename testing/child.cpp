/*
 * Starts other processes and sees to their end. One constructor forks and runs a function, the
 * other spawns a program with its own environment and descriptors. Either way pid_ holds the
 * process until wait() has reaped it and sets it to 0, after which kill() and the destructor do
 * nothing.
 */
#include "testing/child.h"

#include <signal.h>
#include <spawn.h>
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

// The result points into the texts, which must outlive it unchanged. The null at the end is what
// exec functions stop at.
std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

}  // namespace

std::string findBuilt(const std::string& name) {
  const auto own = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  for (const auto& build : {own, own.parent_path()}) {  // benchmarks lie one folder deeper
    if (is_regular_file(build / name)) return build / name;
  }
  // A bare name is left for posix_spawnp to look up in PATH.
  return name;
}

// The parent returns at once. The copy must never return into the caller's code, so it leaves by
// _exit, which also skips the exit handlers it has inherited. Its status stays 1 if the function
// throws.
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

// Without a fork, whose copy could wait for ever for a lock of another thread.
Child::Child(std::vector<std::string> command, const Surroundings& surroundings) {
  command[0] = findBuilt(command[0]);
  std::vector<std::string> variables;
  for (const auto& [name, value] : surroundings.environment)
    variables.push_back(name + '=' + value);
  for (char** variable = environ; *variable; ++variable) {
    const std::string text = *variable;
    if (!surroundings.environment.contains(text.substr(0, text.find('='))))
      variables.push_back(text);
  }
  posix_spawn_file_actions_t actions;
  ::posix_spawn_file_actions_init(&actions);
  // Done in ascending order of the child's numbers, so a source must not be a number that an
  // earlier entry has replaced.
  for (const auto& [its, ours] : surroundings.descriptors) {
    ::posix_spawn_file_actions_adddup2(&actions, ours, its);
  }
  const int error = ::posix_spawnp(&pid_, command[0].c_str(), &actions, nullptr,
                                   pointers(command).data(), pointers(variables).data());
  ::posix_spawn_file_actions_destroy(&actions);
  if (error) throw std::runtime_error("can't run " + command[0]);
}

Child::~Child() { kill(); }

void Child::kill() {
  // A pid of 0 would send the signal to our whole process group.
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
