/*
 * Serves a string held in memory through a cursor: read() copies from the cursor and moves it on,
 * and seek() puts it elsewhere, so that a body can be sent twice.
 */
#include "runtime/http/seekable_entity.h"

#include <cstdio>
#include <ostream>

#include "runtime/log/log.h"

namespace yul::http::detail {

std::size_t SeekableEntity::read(char* buffer, std::size_t size) {
  size = data_.copy(buffer, size, position_);
  position_ += size;
  YUL_LOG(7) << *this << ": Read: size=" << size << "; pos=" << position_ << " of " << data_.size();
  return size;
}

bool SeekableEntity::seek(int64_t offset, int origin) {
  YUL_LOG(7) << *this << ": Seek: offset=" << offset << " origin=" << origin;
  const auto size = static_cast<int64_t>(data_.size());
  const int64_t base = origin == SEEK_CUR ? position_ : origin == SEEK_END ? size : 0;
  // Compared without adding first, so that a huge offset can't overflow. With 10 bytes and the
  // cursor at 4, SEEK_CUR takes offsets from -4 to 6.
  if (offset < -base || offset > size - base) return false;
  position_ = static_cast<std::size_t>(base + offset);
  return true;
}

std::ostream& operator<<(std::ostream& out, const SeekableEntity& entity) {
  return out << "yul::http::detail::SeekableEntity[" << &entity << ']';
}

}  // namespace yul::http::detail
