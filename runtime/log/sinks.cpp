#include "runtime/log/sinks.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>
#include <iomanip>
#include <iostream>
#include <memory>
#include <mutex>
#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

// The system's log, imported.
extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...);

namespace yul::log {
namespace {

constexpr std::size_t maxEntry = 1000;

void writeEntry(int priority, int level, const char* text) {
  __android_log_print(priority, "com.yul.kmx.core", "[%d] %s", level, text);
}

void toAndroidLog(int level, char* begin, char* end) {
  static constexpr int priorities[] = {7, 7, 6, 5, 4, 4, 3};
  const int priority = level >= 0 && level <= 6 ? priorities[level] : 2;
  for (; end - begin > static_cast<std::ptrdiff_t>(maxEntry); begin += maxEntry) {
    const char next = std::exchange(begin[maxEntry], '\0');
    writeEntry(priority, level, begin);
    begin[maxEntry] = next;
  }
  writeEntry(priority, level, begin);
}

void toConsole(int level, char* begin, char* end) {
  printTimestamp(std::clog, "%H:%M:%S.");
  std::clog << " [" << level << "]: " << std::string_view(begin, end - begin) << std::endl;
}

void panic(const std::string& text) {
  writeEntry(6, 2, ("log panic: " + text + os::errorText(errno)).c_str());
}

class RotatingFiles {
 public:
  RotatingFiles(const std::string& basePath, std::uint32_t maxOldFiles, std::uint32_t maxFileSize,
                bool autoFlush)
      : maxOldFiles_(maxOldFiles),
        maxFileSize_(std::max(maxFileSize, 1u)),
        autoFlush_(autoFlush),
        basePath_(basePath),
        name_(basePath + ".txt") {
    refreshPrefix();
  }

  void refreshPrefix() {
    prefix_ = " " + std::to_string(::getpid()) + " " + std::to_string(::syscall(SYS_gettid)) + " [";
  }

  void write(int level, char* begin, char* end) {
    if (!file_.is_open()) open();
    if (file_.is_open() && size_ >= maxFileSize_) rotate();
    if (!file_.is_open()) return toAndroidLog(level, begin, end);

    printTimestamp(file_, "%Y-%m-%d %H:%M:%S.");
    file_ << prefix_ << level << "]: " << std::string_view(begin, end - begin) << '\n';
    if (autoFlush_) file_.flush();
    if (file_) {
      size_ += end - begin + prefix_.size() + 34;  // time stamp 29, level 1, "]: " 3, line feed 1
    } else {  // the disk may be full, which somebody will want to know
      close();
      toAndroidLog(level, begin, end);
    }
  }

 private:
  void open() {
    file_.open(name_, std::ios::app | std::ios::binary);
    if (file_) {
      file_.seekp(0, std::ios::end);
      size_ = file_.tellp();
    } else {
      panic("can't open " + name_ + ": maybe ");
      close();
    }
  }

  void close() {
    file_.close();
    file_.clear();
  }

  void rotate() {
    close();
    const auto oldest = maxOldFiles_ ? oldName(maxOldFiles_ - 1) : name_;
    if (::unlink(oldest.c_str()) != 0 && errno != ENOENT) panic("can't remove " + oldest + ": ");
    std::uint32_t count = 0;  // the maximum may be "as many as you like"
    while (count < maxOldFiles_ && ::access(oldName(count).c_str(), F_OK) == 0) ++count;
    for (auto i = count; i > 0; --i) rename(oldName(i - 1), oldName(i));
    rename(name_, oldName(0));
    open();
  }

  static void rename(const std::string& from, const std::string& to) {
    if (::rename(from.c_str(), to.c_str()) != 0 && errno != ENOENT) {
      panic("can't rename " + from + " to " + to + ": ");
    }
  }

  std::string oldName(std::uint32_t index) const {
    return basePath_ + "." + std::to_string(index) + ".txt";
  }

  const std::uint32_t maxOldFiles_;
  const std::uint32_t maxFileSize_;
  const bool autoFlush_;
  const std::string basePath_;
  const std::string name_;
  std::ofstream file_;
  std::string prefix_;
  std::uint64_t size_ = 0;
};

std::mutex mutex;  // over all below, and over the sink while it writes
Sink sink = toAndroidLog;
std::unique_ptr<RotatingFiles> files;

void toFiles(int level, char* begin, char* end) { files->write(level, begin, end); }

Sink install(Sink next, std::unique_ptr<RotatingFiles> nextFiles = nullptr) {
  const std::lock_guard lock(mutex);
  files = std::move(nextFiles);
  return std::exchange(sink, next);
}

struct Process {
  Process() { std::ios_base::sync_with_stdio(false); }
  ~Process() { useAndroidLog(); }  // for what other destructors log after the files are gone
} process;

}  // namespace

void detail::deliver(int level, char* begin, char* end) {
  const std::lock_guard lock(mutex);
  try {
    sink(level, begin, end);
  } catch (...) {
    // who logs can't do anything about a line that is lost
  }
}

Sink useSink(Sink next) { return install(next); }
void useNoSink() {
  install([](int, char*, char*) {});
}
void useConsole() { install(toConsole); }
void useAndroidLog() { install(toAndroidLog); }

void useRotatingFiles(const std::string& basePath, std::optional<std::uint32_t> maxOldFiles,
                      std::optional<std::uint32_t> maxFileSize, bool autoFlush) {
  install(toFiles, std::make_unique<RotatingFiles>(basePath, maxOldFiles.value_or(2),
                                                   maxFileSize.value_or(1048576), autoFlush));
}

bool isUsingRotatingFiles() {
  const std::lock_guard lock(mutex);
  return sink == toFiles;
}

void refreshFilePrefix() {
  const std::lock_guard lock(mutex);
  if (files) files->refreshPrefix();
}

void writeAndroidError(const char* text) { writeEntry(6, 2, text); }

void printTimestamp(std::ostream& out, const char* format) {
  static thread_local std::time_t cachedSeconds;
  static thread_local const char* cachedFormat = nullptr;
  static thread_local char text[21];

  std::timespec now;
  ::clock_gettime(CLOCK_REALTIME, &now);
  if (format != cachedFormat || now.tv_sec != cachedSeconds) {
    std::tm local;
    const bool done =
        ::localtime_r(&now.tv_sec, &local) && std::strftime(text, sizeof text, format, &local);
    if (!done) text[0] = '\0';
    cachedFormat = done ? format : nullptr;
    cachedSeconds = now.tv_sec;
  }
  out << text << std::setfill('0') << std::setw(9) << now.tv_nsec << std::setfill(' ');
}

}  // namespace yul::log
