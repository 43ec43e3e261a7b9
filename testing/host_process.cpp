/*
 * Starts a host program with one end of a socket pair as its input and output, and its errors
 * appended to a file in its home. A thread reads the other end into a queue of lines, from which
 * nextLine() and hear() take; the mutex guards the queue and ended_. wait() closes the input and
 * gives the program time to finish, while kill() doesn't.
 */
#include "testing/host_process.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <iterator>
#include <sstream>

#include "programs/server/server.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"

namespace testing_support {
namespace {

std::vector<std::string> hostCommand() {
  // Split at white space, without quoting: "wrapper kmxhost" gives a command and one argument.
  const char* const other = std::getenv("KMX_HOST");
  std::istringstream words(other ? other : "kmxhost");
  return {std::istream_iterator<std::string>(words), {}};
}

std::string errorFile(const std::filesystem::path& home) { return home / "stderr"; }

}  // namespace

HostProcess::HostProcess(const std::filesystem::path& home, const Environment& environment,
                         const std::vector<std::string>& arguments)
    : home_(home) {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends))
    throw yul::os::system_error(errno);
  socket_ = yul::io::SocketDescriptor(ends[0]);
  // Closes when the constructor returns. With this copy left open, prv_listen() would never read
  // an end, even after the child's.
  const yul::io::SocketDescriptor its(ends[1]);
  const yul::io::SocketDescriptor errors(
      ::open(errorFile(home_).c_str(), O_CREAT | O_WRONLY | O_APPEND | O_CLOEXEC, 0600));

  std::vector<std::string> command = hostCommand();
  command.insert(command.end(), {"--home", home_});
  command.insert(command.end(), arguments.begin(), arguments.end());
  child_.emplace(command, Child::Surroundings{
                              environment, {{0, ends[1]}, {1, ends[1]}, {2, errors.descriptor()}}});
  listener_ = std::thread([this] { prv_listen(); });
}

HostProcess::~HostProcess() { kill(); }

void HostProcess::prv_listen() {
  std::string text;
  for (bool open = true; open;) {
    char bytes[65536];
    const auto count =
        yul::os::retry([&] { return ::read(socket_.descriptor(), bytes, sizeof bytes); });
    open = count > 0;
    if (open) text.append(bytes, count);
    const std::lock_guard lock(mutex_);
    std::size_t begin = 0;
    // The text "ab\ncd" queues "ab" and leaves "cd" until its newline comes.
    for (std::size_t end; (end = text.find('\n', begin)) != text.npos; begin = end + 1) {
      lines_.push_back(text.substr(begin, end - begin));
    }
    text.erase(0, begin);
    ended_ = !open;
    heard_.notify_all();
  }
}

void HostProcess::say(const std::string& line) {
  const std::string bytes = line + '\n';
  ::send(socket_.descriptor(), bytes.data(), bytes.size(), MSG_NOSIGNAL);  // it may have ended
}

std::optional<std::string> HostProcess::nextLine(Deadline deadline) {
  std::unique_lock lock(mutex_);
  // Lines that came before the end are still handed out after it.
  heard_.wait_until(lock, deadline, [this] { return ended_ || !lines_.empty(); });
  if (lines_.empty()) return {};
  std::string line = std::move(lines_.front());
  lines_.pop_front();
  return line;
}

std::string HostProcess::hear(const std::string& text) {
  // One deadline for all lines, so chatter can't prolong the wait.
  const auto deadline = std::chrono::steady_clock::now() + server::patience();
  while (const auto line = nextLine(deadline)) {
    if (line->find(text) != line->npos) return *line;
  }
  return {};
}

int HostProcess::wait() {
  ::shutdown(socket_.descriptor(), SHUT_WR);
  std::unique_lock lock(mutex_);
  // The end of the output is awaited first, with a limit, as child_->wait() could block on a
  // process that hangs.
  if (heard_.wait_for(lock, server::patience(), [this] { return ended_; })) return child_->wait();
  child_->kill();
  return -1;
}

void HostProcess::kill() {
  // The child's death ends the read in prv_listen(), so the join comes after it. A second call
  // finds nothing to join.
  child_->kill();
  if (listener_.joinable()) listener_.join();
}

std::string HostProcess::log(const std::filesystem::path& home) {
  std::string text;
  yul::string::readFile(errorFile(home), text);
  yul::string::readFile(home / "logs/kmxcore.txt", text);
  return text;
}

}  // namespace testing_support
