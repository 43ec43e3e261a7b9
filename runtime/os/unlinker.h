#pragma once

#include <string>
#include <utility>

namespace yul::os {

// Removes a file when it ends, unless released. A failure is logged.
class Unlinker {
 public:
  explicit Unlinker(std::string path, bool reportMissing = false)
      : path_(std::move(path)), reportMissing_(reportMissing) {}
  ~Unlinker();
  Unlinker(const Unlinker&) = delete;
  Unlinker& operator=(const Unlinker&) = delete;

  const std::string& path() const { return path_; }
  void release() { path_.clear(); }

 private:
  std::string path_;
  bool reportMissing_;
};

// Removes a folder with all it holds when it ends, unless released. A failure is logged.
class RecursiveUnlinker {
 public:
  explicit RecursiveUnlinker(std::string path) : path_(std::move(path)) {}
  ~RecursiveUnlinker();
  RecursiveUnlinker(const RecursiveUnlinker&) = delete;
  RecursiveUnlinker& operator=(const RecursiveUnlinker&) = delete;

  const std::string& path() const { return path_; }
  void release() { path_.clear(); }

 private:
  std::string path_;
};

}  // namespace yul::os
