#include "testing/host_process.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <boost/algorithm/string/split.hpp>
#include <cstdio>
#include <cstdlib>

#include "runtime/text/files.h"

namespace testing_support {
namespace {

std::vector<std::string> command() {
  if (const char* const other = std::getenv("KMX_HOST")) {
    std::vector<std::string> words;
    return boost::split(words, other, [](char c) { return c == ' '; });
  }
  return {std::filesystem::read_symlink("/proc/self/exe").parent_path() / "kmxhost"};
}

std::string errorFile(const std::filesystem::path& home) { return home / "stderr"; }

}  // namespace

HostProcess::Pipe::Pipe() {
  int ends[2] = {-1, -1};
  if (::pipe2(ends, O_CLOEXEC) != 0) std::perror("pipe2");
  readEnd = yul::io::SocketDescriptor(ends[0]);
  writeEnd = yul::io::SocketDescriptor(ends[1]);
}

HostProcess::HostProcess(const std::filesystem::path& home, const Environment& environment)
    : home_(home), child_([&] {
        std::vector<std::string> words = command();
        words.insert(words.end(), {"--home", home_});
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        for (const auto& [name, value] : environment) ::setenv(name.c_str(), value.c_str(), true);
        const int errors =
            ::open(errorFile(home_).c_str(), O_CREAT | O_WRONLY | O_APPEND | O_CLOEXEC, 0600);
        ::dup2(input_.readEnd.descriptor(), 0);
        ::dup2(output_.writeEnd.descriptor(), 1);
        ::dup2(errors, 2);
        ::execvp(arguments[0], arguments.data());
        std::perror(arguments[0]);
        return 127;
      }) {
  input_.readEnd.close();
  output_.writeEnd.close();
}

void HostProcess::say(const std::string& line) {
  const std::string bytes = line + '\n';
  if (::write(input_.writeEnd.descriptor(), bytes.data(), bytes.size()) == -1) std::perror("say");
}

std::string HostProcess::hear(const std::string& text) {
  for (;;) {
    for (std::size_t end; (end = heard_.find('\n')) != heard_.npos;) {
      const std::string line = heard_.substr(0, end);
      heard_.erase(0, end + 1);
      if (line.find(text) != line.npos) return line;
    }
    pollfd output{output_.readEnd.descriptor(), POLLIN, 0};
    char bytes[65536];
    if (::poll(&output, 1, 60000) != 1) return {};
    const auto count = ::read(output_.readEnd.descriptor(), bytes, sizeof bytes);
    if (count <= 0) return {};
    heard_.append(bytes, count);
  }
}

int HostProcess::wait() {
  input_.writeEnd.close();
  return child_.wait();
}

std::string HostProcess::log() const {
  std::string text;
  yul::string::readFile(errorFile(home_), text);
  yul::string::readFile(home_ / "logs/kmxcore.txt", text);
  return text;
}

}  // namespace testing_support
