#pragma once

#include <optional>
#include <string>

namespace yul::json::parser {
class Object;
}

// The service describes pictures in three ways. The user interface knows one: a JSON array with
// "width", "height" and "url" of each resolution. What can't be read is logged and gives nothing.
namespace kmx::channels::json {

std::optional<std::string> readPostImages(const std::optional<std::string>& imageBlob);
std::optional<std::string> readCommentAvatars(const yul::json::parser::Object& comment);

struct ChannelAvatar {
  std::optional<std::string> imageUrl;  // the one to fetch: at most 720 pixels wide
  std::optional<std::string> imageJson;
  bool isFullResolution = false;
};
ChannelAvatar readChannelAvatar(const yul::json::parser::Object& channel);

}  // namespace kmx::channels::json
