#include "transfer/content_types.h"

#include <algorithm>
#include <array>
#include <cctype>

namespace kmx::core::detail {
namespace {

struct ContentType {
  std::string_view name;
  std::array<std::string_view, 3> extensions;
};

constexpr ContentType contentTypes[] = {
    {"application/msword", {"doc", "dot"}},
    {"application/pdf", {"pdf"}},
    {"application/rtf", {"rtf"}},
    {"application/smil", {"smil"}},
    {"application/vnd.ms-excel", {"xls", "xlb", "xlt"}},
    {"application/vnd.ms-powerpoint", {"ppt", "pps"}},
    {"application/vnd.oma.drm.content", {"dcf"}},
    {"application/vnd.oma.drm.message", {"dm"}},
    {"application/vnd.oma.drm.rights+xml", {"dr"}},
    {"application/vnd.openxmlformats-officedocument.presentationml.presentation", {"pptx"}},
    {"application/vnd.openxmlformats-officedocument.presentationml.slideshow", {"ppsx"}},
    {"application/vnd.wordperfect", {"wpd"}},
    {"application/xhtml+xml", {"xhtml"}},
    {"audio/amr", {"amr"}},
    {"audio/midi", {"mid", "midi"}},
    {"audio/mpeg", {"mp3"}},
    {"audio/ogg", {"ogg"}},
    {"audio/x-mpegurl", {"m3u"}},
    {"audio/x-ms-wma", {"wma"}},
    {"audio/x-wav", {"wav"}},
    {"image/bmp", {"bmp"}},
    {"image/gif", {"gif"}},
    {"image/jpeg", {"jpg", "jpeg"}},
    {"image/png", {"png"}},
    {"image/svg+xml", {"svg", "svgz"}},
    {"image/tiff", {"tif", "tiff"}},
    {"text/html", {"html"}},
    {"text/plain", {"txt"}},
    {vCalendar, {"vcs"}},
    {vCard, {"vcf"}},
    {"text/xml", {"xml"}},
    {"video/3gpp", {"3gp", "3gpp"}},
    {"video/3gpp2", {"3g2", "3gpp2"}},
    {"video/mp4", {"mp4"}},
    {"video/mpeg", {"mpg", "mpeg"}},
    {"video/quicktime", {"qt", "mov"}},
    {"video/x-ms-wmv", {"wmv"}},
    {"video/x-msvideo", {"avi"}},
};

}  // namespace

std::string extensionOf(std::string_view path) {
  const auto dot = path.find_last_of("./");
  if (dot == path.npos || path[dot] != '.') return "";
  std::string extension(path.substr(dot + 1));
  for (char& c : extension) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
  return extension;
}

std::string_view contentTypeOf(std::string_view path) {
  if (const auto extension = extensionOf(path); !extension.empty()) {
    for (const auto& type : contentTypes) {
      if (std::ranges::count(type.extensions, extension)) return type.name;
    }
  }
  return "application/octet-stream";
}

}  // namespace kmx::core::detail
