#include "runtime/main/main.h"

#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <boost/program_options/errors.hpp>

#include "runtime/io/signals.h"
#include "runtime/log/log.h"
#include "runtime/os/process.h"
#include "runtime/os/scoped_timer.h"
#include "runtime/os/system_error.h"
#include "runtime/os/text.h"

namespace yul::main {
namespace {

std::string groupList() {
  std::string list;
  try {
    for (const gid_t group : os::getGroups()) {
      list += (list.empty() ? "" : ", ") + std::to_string(group);
    }
  } catch (const os::system_error&) {
    // only the log wants to know
  }
  return list;
}

}  // namespace

Main::Main(int argc, const char* const* argv, const std::string& programName)
    : name(programName),
      defaultConfigFile("/etc/" + programName + ".cfg"),
      argc_(argc),
      argv_(argv) {}

void Main::prv_prep(std::unique_ptr<Config>& config, std::unique_ptr<io::AsyncLoop>& loop) const {
  YUL_LOG(4) << "[STARTUP] " << name << ' ' << version << ": Starting up as pid=" << ::getpid();
  YUL_LOG(5) << *this << ": Running with permissions for uid/gid=" << ::getuid() << '/'
             << ::getgid() << " and euid/egid=" << ::geteuid() << '/' << ::getegid()
             << " group membership=[" << groupList() << "]";
  if (!os::checkDefaultLocale()) throw init_error(failed);

  YUL_LOG(6) << *this << ": Setting umask to 077";
  ::umask(077);

  try {
    config = std::make_unique<Config>(argc_, argv_, commandLineOptions, configFileOptions,
                                      overrides, defaultConfigFile);
  } catch (const boost::program_options::error& error) {
    YUL_LOG(2) << *this << ": Configuration error: " << error.what();
    throw init_error(failed);
  }
  if (config->has("help")) throw init_error(1);
  if (const auto level = config->getOptional<std::int32_t>("logThreshold")) {
    YUL_LOG(5) << *this << ": Setting internal log threshold to " << *level;
    log::setThreshold(*level);
  }
  if (const auto threshold = config->getOptional<std::uint32_t>("scopedTimerLoggingThreshold")) {
    const std::chrono::milliseconds time(*threshold);
    YUL_LOG(5) << *this << ": Setting Scoped Timer logging threshold on OS operations to "
               << os::durationText(time);
    os::ScopedTimer::threshold = time;
  }

  loop = std::make_unique<io::AsyncLoop>();
  for (const int signal : {SIGPIPE, SIGUSR1}) {
    const auto ignore = [this](int signal) {
      YUL_LOG(5) << *this << ": Taking no action on received signal=" << io::signalText(signal);
    };
    if (!loop->setSignalHandler(signal, ignore)) {
      YUL_LOG(2) << *this << ": Can't ignore signal=" << io::signalText(signal);
    }
  }
  if (shutdownOnSignals) {
    for (const int signal : {SIGTERM, SIGINT, SIGQUIT}) {
      const auto shutDown = [this, &loop = *loop](int signal) {
        YUL_LOG(4) << "[SHUTDOWN] " << name << ' ' << version
                   << ": Shutting down on signal=" << io::signalText(signal);
        loop.stop();
      };
      if (!loop->setSignalHandler(signal, shutDown)) {
        YUL_LOG(2) << *this << ": Can't monitor for signal=" << io::signalText(signal);
      }
    }
  }
}

void Main::prv_logCreated() const {
  YUL_LOG(4) << "[STARTUP] " << name << ' ' << version << ": Startup complete; starting main loop";
}

int Main::prv_runLoop(io::AsyncLoop& loop) const {
  const int status = loop.run();
  YUL_LOG(4) << "[SHUTDOWN] " << name << ' ' << version
             << ": Main loop stopped cleanly with status=" << status;
  return status;
}

int Main::prv_guard(const std::function<int()>& run) const {
  int status = failed;
  const auto logException = [this](const char* text) {
    YUL_LOG(2) << "[SHUTDOWN] " << name << ' ' << version << ": Uncaught exception: " << text;
  };
  try {
    status = run();
  } catch (const init_error& error) {
    logException(error.what());
    status = error.status();
  } catch (const std::exception& error) {
    logException(error.what());
  } catch (...) {
    YUL_LOG(2) << "[SHUTDOWN] " << name << ' ' << version << ": Uncaught unknown exception";
  }
  YUL_LOG(4) << "[SHUTDOWN] " << name << ' ' << version
             << ": Shutdown complete; exiting pid=" << ::getpid() << " with status=" << status;
  return status;
}

std::ostream& operator<<(std::ostream& out, const Main&) { return out << "yul::main::Main"; }

}  // namespace yul::main
