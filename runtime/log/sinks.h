#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

// Where log lines go: one sink for the process, at first the Android log.
namespace yul::log {

// Receives the text from begin to end; *end is a NUL. Called for one line at a time.
using Sink = void (*)(int level, char* begin, char* end);

// Installs a sink and returns the one before it. Ends rotating files, like every choice of a sink.
Sink useSink(Sink sink);

void useNoSink();
void useConsole();
void useAndroidLog();

// Lines go to basePath + ".txt"; a file that has reached its size becomes basePath + ".0.txt", and
// so on. What can't be written to a file goes to the Android log.
void useRotatingFiles(const std::string& basePath, std::optional<std::uint32_t> maxOldFiles = {},
                      std::optional<std::uint32_t> maxFileSize = {}, bool autoFlush = false);
bool isUsingRotatingFiles();

// Lines in files name a process and a thread: from now on this one.
void refreshFilePrefix();

// An error straight to the Android log, whatever the threshold and the sink.
void writeAndroidError(const char* text);

// The local time in a strftime format of at most 20 characters, then nine digits of nanoseconds.
void printTimestamp(std::ostream& out, const char* format);

}  // namespace yul::log
