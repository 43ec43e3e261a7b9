#pragma once

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>

namespace yul::http::detail {

// A request's body in memory, which libcurl reads and may rewind.
class SeekableEntity {
 public:
  explicit SeekableEntity(std::string data) : data_(std::move(data)) {}

  std::size_t size() const { return data_.size(); }
  std::size_t read(char* buffer, std::size_t size);
  bool seek(int64_t offset, int origin);  // false, without a move, when that is out of the body

 private:
  const std::string data_;
  std::size_t position_ = 0;
};

std::ostream& operator<<(std::ostream& out, const SeekableEntity& entity);

}  // namespace yul::http::detail
