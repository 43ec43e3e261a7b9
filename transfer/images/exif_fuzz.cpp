// Any bytes behind the marker of a photo's private fields.
#include <cstdint>
#include <vector>

#include "transfer/images/exif.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::vector<std::uint8_t> exact(data, data + size);  // whose end is guarded
  kmx::img::ExifInfo info;
  info.parse(exact.data(), size);

  // Nearly no input finds the way to the entries by chance.
  std::vector<std::uint8_t> entries{0xFF, 0xE1, 0,   16, 'E', 'x', 'i', 'f', 0,
                                    0,    'I',  'I', 42, 0,   8,   0,   0,   0};
  if (size && data[0] & 1)
    entries = {0xFF, 0xE1, 0, 16, 'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0, 42, 0, 0, 0, 8};
  entries.insert(entries.end(), data, data + size);
  entries.shrink_to_fit();
  info.parse(entries.data(), entries.size());
  return 0;
}
