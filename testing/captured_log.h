#pragma once

#include <string>
#include <vector>

namespace testing_support {

// Keeps the lines that are logged while it lives, each as "[5] text". One at a time.
class CapturedLog {
 public:
  explicit CapturedLog(int threshold = 7);
  ~CapturedLog();
  CapturedLog(const CapturedLog&) = delete;
  CapturedLog& operator=(const CapturedLog&) = delete;

  std::vector<std::string> lines() const;
  std::string text() const;  // all lines, each with a line feed
  void clear();

 private:
  const int threshold_;
};

}  // namespace testing_support
