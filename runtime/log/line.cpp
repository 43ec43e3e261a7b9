/*
 * Builds log lines in a text buffer that each thread keeps for itself and hands them to
 * detail::deliver. A Line notes where the buffer ends, its operators print behind that, and its
 * destructor delivers the text from there and cuts the buffer back. Lines of one thread must
 * therefore end in the reverse order of their start, as nested ones do.
 */
#include <algorithm>
#include <ostream>
#include <streambuf>
#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/os/text.h"

namespace yul::log {

// Level 8 is off until setThreshold raises this.
std::atomic<int> threshold{7};

void setThreshold(int level) { threshold = level; }

namespace {

// A growing buffer whose text can be read and cut in place.
class Buffer : public std::streambuf {
 public:
  std::size_t size() const { return pptr() - pbase(); }
  char* at(std::size_t position) { return pbase() + position; }
  void cut(std::size_t size) {
    setp(text_.data(), text_.data() + text_.size());
    pbump(static_cast<int>(size));
  }

 protected:
  int_type overflow(int_type c) override {
    const auto size = this->size();
    // Grows from 512 to 1024 to 2048 bytes and so on. The storage may move, so cut has to set the
    // pointers anew, and a Line keeps its start as an offset.
    text_.resize(std::max<std::size_t>(512, 2 * size));
    cut(size);
    return traits_type::eq_int_type(c, traits_type::eof()) ? 0 : sputc(static_cast<char>(c));
  }

 private:
  std::string text_;
};

struct Stream {
  Buffer buffer;
  std::ostream out{&buffer};
};

// Each thread builds its lines in a buffer of its own. A thread's last destructors may still log,
// so a new buffer is made for them when this one is gone.
thread_local Stream* current;
struct StreamEnd {
  ~StreamEnd() { delete std::exchange(current, nullptr); }
};

Stream& threadStream() {
  if (!current) {
    // Made at the thread's first line, so that its destructor frees the buffer when the thread
    // ends.
    static thread_local StreamEnd end;
    current = new Stream;
  }
  return *current;
}

}  // namespace

Line::Line(int level)
    : level_(level), stream_(threadStream().out), start_(threadStream().buffer.size()) {
  stream_.clear();  // an operand may have failed in the line before
}

Line::~Line() {
  const os::SavedErrno saved;
  auto& buffer = static_cast<Buffer&>(*stream_.rdbuf());
  // An empty line inside another must leave alone a line feed that belongs to the outer text,
  // hence the test against start_.
  if (buffer.size() > start_ && *buffer.at(buffer.size() - 1) == '\n') {
    *buffer.at(buffer.size() - 1) = '\0';
  } else {
    buffer.sputc('\0');
  }
  detail::deliver(level_, buffer.at(start_), buffer.at(buffer.size() - 1));
  buffer.cut(start_);
}

Line& Line::operator<<(const char* text) { return *this << std::string_view(text ? text : ""); }

Line& Line::operator<<(std::string_view text) {
  stream_ << text;
  return *this;
}

template <typename T>
requires std::is_arithmetic_v<T> Line& Line::operator<<(T number) {
  stream_ << number;
  return *this;
}

// The template's body is only here, so a type not listed, such as long double, compiles but
// doesn't link.
template Line& Line::operator<<(bool);
template Line& Line::operator<<(char);
template Line& Line::operator<<(signed char);
template Line& Line::operator<<(unsigned char);
template Line& Line::operator<<(short);
template Line& Line::operator<<(unsigned short);
template Line& Line::operator<<(int);
template Line& Line::operator<<(unsigned);
template Line& Line::operator<<(long);
template Line& Line::operator<<(unsigned long);
template Line& Line::operator<<(long long);
template Line& Line::operator<<(unsigned long long);
template Line& Line::operator<<(float);
template Line& Line::operator<<(double);

Line& Line::printPath(const std::string& path) { return *this << os::quotedPath(path); }

std::ostream& detail::printUnknown(std::ostream& out, unsigned long long value) {
  // Without this a stream left in hex would show code 10 as a.
  const auto flags = out.setf(std::ios_base::dec, std::ios_base::basefield);
  out << "*unknown* [code=" << value << ']';
  out.flags(flags);
  return out;
}

std::ostream& detail::printHex(std::ostream& out, unsigned long long value) {
  const auto flags = out.setf(std::ios_base::hex, std::ios_base::basefield);
  out << "0x" << value;
  out.flags(flags);
  return out;
}

}  // namespace yul::log
