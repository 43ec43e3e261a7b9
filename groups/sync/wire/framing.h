#pragma once

#include <cstdint>
#include <string_view>

#include "groups/forward.h"

// What the two protocols of groups share. An element is a tag, the length of its content as a
// varint, and the content.
namespace kgx::msg {

struct AppType {
  enum type : std::uint32_t {
    Kgxk = 1001,
    SelfPing = 1002,
    UnprotectedKgxd = 2001,
    ProtectedKgxd = 2002,
  };
};

void writeElement(utils::DataBuffer& out, std::uint8_t tag, std::string_view content);

// These throw utils::io_error.
void skipElement(utils::DataBuffer& in);
void expectTag(utils::DataBuffer& in, std::uint8_t tag, const char* otherwise);
bool takeTag(utils::DataBuffer& in, std::uint8_t tag);  // only if it comes next; never throws

namespace tags {
bool isProtected(std::uint8_t groupFlags);  // of an invitation or a join
}

}  // namespace kgx::msg
