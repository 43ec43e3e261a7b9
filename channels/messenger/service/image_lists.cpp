#include "channels/messenger/service/image_lists.h"

#include <charconv>

#include "channels/steps.h"

namespace kmx::channels::json {
namespace {

constexpr char name[] = "kmx::channels::json";
constexpr int screenWidth = 720;
constexpr char screenResolution[] = "720x";  // as high as the proportions make it

struct Size {
  std::uint64_t width, height;
};

// As in "640x480".
bool looksLikeSize(std::string_view text) {
  const auto isNumber = [](std::string_view digits) {
    return !digits.empty() && digits.find_first_not_of("0123456789") == digits.npos;
  };
  const auto x = text.find('x');
  return x != text.npos && isNumber(text.substr(0, x)) && isNumber(text.substr(x + 1));
}

std::optional<Size> parseSize(std::string_view text) {
  if (!looksLikeSize(text)) return std::nullopt;
  std::uint32_t width, height;
  const auto* const end = text.data() + text.size();
  const auto first = std::from_chars(text.data(), end, width);
  if (first.ec != std::errc() || std::from_chars(first.ptr + 1, end, height).ec != std::errc()) {
    return std::nullopt;
  }
  return Size{width, height};
}

void addAvatar(yul::json::Array& list, Size size, std::optional<std::uint32_t> bytes,
               const std::string& url) {
  list.addObject()
      .addNumber("width", size.width)
      .addNumber("height", size.height)
      .addOptionalNumber("size", bytes)
      .add("url", url);
}

void addAlternative(yul::json::Array& list, const JsonReader& alternative, Size full,
                    const std::string& channelId, ChannelAvatar& avatar) {
  const auto url = alternative.get("url").asString();
  const auto resolution = alternative.get("res").asString();
  auto size = parseSize(resolution);
  if (resolution == screenResolution) {
    if (!full.width) return;
    if (full.width > screenWidth) avatar.imageUrl = url;
    size = {screenWidth, full.height * screenWidth / full.width};
  } else if (!size) {
    YUL_LOG(4) << name << ": Avatar data has invalid format for resolution=" << resolution
               << (looksLikeSize(resolution) ? " and channelId=" : " and channelId") << channelId
               << "; ignore the URL=" << loggedUrl(url);
    return;
  }
  addAvatar(list, *size, alternative.getOptionalUint32("size"), url);
}

}  // namespace

std::optional<std::string> readPostImages(const std::optional<std::string>& imageBlob) try {
  if (!imageBlob) return std::nullopt;
  const JsonReader blob(*imageBlob);
  const auto full = blob.get("fullRes").asObject();
  const std::int64_t width = full.get("x").as<std::int32_t>();
  const std::int64_t height = full.get("y").as<std::int32_t>();
  std::string text;
  {
    yul::json::Array list(text);
    const auto add = [&](auto x, auto y, const JsonReader& withUrl, const JsonReader& withType) {
      list.addObject()
          .addNumber("width", x)
          .addNumber("height", y)
          .add("url", withUrl.get("url").asString())
          .addOptional("type", withType.getOptionalString("type"));
    };
    add(width, height, blob, full);
    if (width > screenWidth) {
      for (const auto& element : blob.get("altRes").asArray()) {
        const auto alternative = element.asObject();
        if (alternative.get("res").asString() != screenResolution) continue;
        add(screenWidth, height * screenWidth / width, alternative, alternative);
        break;
      }
    }
  }
  return text;
} catch (const json_error& e) {
  YUL_LOG(3) << name
             << ": Can't parse image urls for a channel post's imageBlob=" << sizeOf(*imageBlob)
             << ": " << e.what();
  return std::nullopt;
}

ChannelAvatar readChannelAvatar(const JsonReader& channel) {
  ChannelAvatar avatar;
  try {
    const auto channelId = channel.get("id").asString();
    const auto member = channel.find("avatarUrl");
    const auto blob = member ? member->asValue().asOptional<std::string>() : std::nullopt;
    if (!blob) {
      YUL_LOG(5) << name << ": Can't find imageUrl for channelId=" << inQuotes(channelId);
      return avatar;
    }
    const JsonReader document(*blob);
    const auto full = document.get("fullRes").asObject();
    const Size size{full.get("x").asUint32(), full.get("y").asUint32()};
    const auto url = document.get("url").asString();
    if (size.width <= screenWidth) avatar = {url, std::nullopt, true};
    std::string text;
    {
      yul::json::Array list(text);
      addAvatar(list, size, full.getOptionalUint32("size"), url);
      for (const auto& element : document.get("altRes").asArray()) {
        try {
          addAlternative(list, element.asObject(), size, channelId, avatar);
        } catch (const json_error& e) {
          YUL_LOG(4) << name
                     << ": Can't retrieve avatar data from the channelId=" << inQuotes(channelId)
                     << ": " << e.what();
        }
      }
    }
    avatar.imageJson = std::move(text);
  } catch (const json_error& e) {
    YUL_LOG(3) << name << ": Can't parse avatar data for channel: " << e.what();
  }
  return avatar;
}

std::optional<std::string> readCommentAvatars(const JsonReader& comment) {
  const auto logging = [](auto&& read) {
    try {
      read();
    } catch (const json_error& e) {
      YUL_LOG(4) << name << ": Can't retrieve avatar data from the comment:" << e.what();
    }
  };
  std::string text;
  logging([&] {
    yul::json::Array list(text);
    for (const auto& element : comment.get("avatars").asArray()) {
      logging([&] {
        const auto url = element.asObject().get("cloudUrl").asString();
        const auto resolution = element.asObject().get("resolution").asString();
        if (const auto size = parseSize(resolution)) return addAvatar(list, *size, {}, url);
        YUL_LOG(4) << name << ": Avatar data has invalid format for resolution=" << resolution
                   << "; ignore the URL=" << loggedUrl(url);
      });
    }
  });
  return text == "[]" ? std::nullopt : std::optional(text);
}

}  // namespace kmx::channels::json
