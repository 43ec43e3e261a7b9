/*
 * Runs streams over real files, a pipe and a full device, and compares what comes through with a
 * known pattern. Beside the bytes, the file tests watch the descriptor's own offset, which shows
 * when the stream goes to the file and when its buffer suffices. The steps within a test build on
 * each other, as each starts where the one before left the stream.
 */
#include "transfer/images/img_stream.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <numeric>

#include "runtime/os/file.h"
#include "runtime/text/files.h"
#include "testing/temp_dir.h"

namespace kmx::img {
namespace {

struct ImgStreamTest : testing::Test {
  ImgStreamTest() {
    // 31 times i repeats after 256 bytes; i / 256 shifts each such block by one, so that bytes
    // read 256 too far differ.
    for (std::size_t i = 0; i < 9000; ++i) bytes += static_cast<char>(i * 31 + i / 256);
    EXPECT_TRUE(yul::string::writeFile(path, bytes, 0600));
  }

  static Stream open(int fd, int mode) {
    return Stream(img_stream_open(img_stream_fd_init, mode, fd));
  }
  static std::string read(const Stream& stream, std::size_t count) {
    std::string got(count, '\0');
    got.resize(img_read(stream.get(), got.data(), count));
    return got;
  }
  static off_t offset(int fd) { return ::lseek(fd, 0, SEEK_CUR); }

  const testing_support::TempDir dir;
  const std::string path = dir / "file";
  std::string bytes;
};

TEST_F(ImgStreamTest, readsAFileBackAndForth) {
  const yul::os::File file(path, O_RDWR);
  const int fd = file.descriptor();
  ::lseek(fd, 100, SEEK_SET);
  const Stream stream = open(fd, img_stream_state::Read);
  ASSERT_EQ(::ftruncate(fd, 20000), 0);  // what is added later isn't read

  EXPECT_EQ(read(stream, 1), bytes.substr(100, 1));
  EXPECT_EQ(offset(fd), 100 + 2048);
  EXPECT_EQ(read(stream, 5000), bytes.substr(101, 5000));  // past the buffer
  // 2047 bytes came from the buffer and 2953 straight from the file, from 2148 on.
  EXPECT_EQ(offset(fd), 5101);
  EXPECT_EQ(img_unread(stream.get(), bytes.data() + 5091, 10), 0);
  // The direct read left nothing to step back over, so the file itself moved.
  EXPECT_EQ(offset(fd), 5091);
  EXPECT_EQ(read(stream, 20), bytes.substr(5091, 20));
  EXPECT_EQ(img_skip(stream.get(), 5), 0);
  // The buffer ends at 7139, 2023 bytes ahead, so the file is moved by the other 977, to 8116.
  EXPECT_EQ(img_skip(stream.get(), 3000), 0);
  EXPECT_EQ(read(stream, 4), bytes.substr(8116, 4));
  EXPECT_EQ(img_rewind(stream.get(), 8020), 0);
  EXPECT_EQ(img_rewind(stream.get(), 1), -1);  // before the stream began
  EXPECT_EQ(read(stream, 3), bytes.substr(100, 3));
  // 8897 bytes are left; the next read shows that the failed skip moved nothing.
  EXPECT_EQ(img_skip(stream.get(), 8898), -1);
  EXPECT_EQ(read(stream, 20000), bytes.substr(103));
  EXPECT_EQ(read(stream, 1), "");
}

TEST_F(ImgStreamTest, putsBytesBackOnAPipe) {
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  const yul::os::Descriptor in(ends[0]);
  {
    const yul::os::Descriptor out(ends[1]);
    ASSERT_EQ(::write(ends[1], bytes.data(), bytes.size()), std::ssize(bytes));
  }
  const Stream stream = open(ends[0], img_stream_state::Read);
  EXPECT_EQ(read(stream, 3000), bytes.substr(0, 3000));
  EXPECT_EQ(img_unread(stream.get(), bytes.data() + 2990, 10), 0);
  EXPECT_EQ(read(stream, 2), bytes.substr(2990, 2));
  // Eight of the ten are left, and these three go before them, so the next byte is 2989.
  EXPECT_EQ(img_unread(stream.get(), bytes.data() + 2989, 3), 0);
  EXPECT_EQ(img_unread(stream.get(), bytes.data(), 5000), -1);
  EXPECT_EQ(img_skip(stream.get(), 1), 0);
  EXPECT_EQ(read(stream, 100), bytes.substr(2990, 100));
  // The buffer has only 90 of these behind its position, so all 100 are kept as a copy.
  EXPECT_EQ(img_unread(stream.get(), bytes.data() + 2990, 100), 0);
  img_bytes held{};
  EXPECT_EQ(img_control(stream.get(), img_borrow, &held), 0);
  EXPECT_EQ(std::string(static_cast<const char*>(held.data), held.count), bytes.substr(2990, 100));
  std::uint64_t length = 50;
  EXPECT_EQ(img_control(stream.get(), img_source_length, &length), 0);
  EXPECT_EQ(img_control(stream.get(), img_source_length, &length), -1);
  EXPECT_EQ(errno, EPERM);
  EXPECT_EQ(img_control(stream.get(), img_borrow, &held), 0);
  EXPECT_EQ(std::string(static_cast<const char*>(held.data), held.count),
            bytes.substr(3090, held.count));
  // The buffer had 1958 bytes when the length was set; the 50 come after them.
  EXPECT_EQ(read(stream, 9000), bytes.substr(3090 + held.count, 50));
}

TEST_F(ImgStreamTest, writesWhatWaitsAtTheEnd) {
  const yul::os::File file(path, O_RDWR | O_TRUNC);
  const int fd = file.descriptor();
  img_stream stream = img_stream_open(img_stream_fd_init, img_stream_state::Write, fd);
  for (int i = 0; i < 30; ++i) EXPECT_EQ(img_write(stream, bytes.data() + 100 * i, 100), 100u);
  // The 21st write filled the buffer and flushed it; 952 bytes wait.
  EXPECT_EQ(offset(fd), 2048);
  EXPECT_EQ(img_write(stream, bytes.data() + 3000, 3000), 3000u);
  // The 1904 bytes that still wait go out before the move, up to 6000.
  EXPECT_EQ(img_seek(stream, 1, SEEK_SET), 1);
  EXPECT_EQ(img_write(stream, "x", 1), 1u);
  EXPECT_EQ(img_write_through(stream, "y", 1), 1u);
  std::size_t size = 3;
  EXPECT_EQ(img_control(stream, img_buffer_size, &size), 0);
  EXPECT_EQ(size, 2048u);
  EXPECT_EQ(img_write(stream, "z", 1), 1u);
  img_bytes none{};
  EXPECT_EQ(img_control(stream, img_borrow, &none), -1);
  EXPECT_EQ(errno, EBADF);
  EXPECT_EQ(img_stream_close(stream), 0);

  std::string written;
  ASSERT_TRUE(yul::string::readFile(path, written));
  EXPECT_TRUE(written == bytes.substr(0, 1) + "xyz" + bytes.substr(4, 5996));

  const yul::os::File full("/dev/full", O_WRONLY);
  stream = img_stream_open(img_stream_fd_init, img_stream_state::Write, full.descriptor());
  // Only reaches the buffer, so the full device shows at the close.
  EXPECT_EQ(img_write(stream, "x", 1), 1u);
  EXPECT_EQ(img_stream_close(stream), -1);
}

}  // namespace
}  // namespace kmx::img
