#include "transfer/content_types.h"

#include <cctype>

#include "protocol/name_table.h"

namespace kmx::core::detail {
namespace {

// By extension.
constexpr NamePair contentTypes[] = {
    {"doc", "application/msword"},
    {"dot", "application/msword"},
    {"pdf", "application/pdf"},
    {"rtf", "application/rtf"},
    {"smil", "application/smil"},
    {"xls", "application/vnd.ms-excel"},
    {"xlb", "application/vnd.ms-excel"},
    {"xlt", "application/vnd.ms-excel"},
    {"ppt", "application/vnd.ms-powerpoint"},
    {"pps", "application/vnd.ms-powerpoint"},
    {"dcf", "application/vnd.oma.drm.content"},
    {"dm", "application/vnd.oma.drm.message"},
    {"dr", "application/vnd.oma.drm.rights+xml"},
    {"pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    {"ppsx", "application/vnd.openxmlformats-officedocument.presentationml.slideshow"},
    {"wpd", "application/vnd.wordperfect"},
    {"xhtml", "application/xhtml+xml"},
    {"amr", "audio/amr"},
    {"mid", "audio/midi"},
    {"midi", "audio/midi"},
    {"mp3", "audio/mpeg"},
    {"ogg", "audio/ogg"},
    {"m3u", "audio/x-mpegurl"},
    {"wma", "audio/x-ms-wma"},
    {"wav", "audio/x-wav"},
    {"bmp", "image/bmp"},
    {"gif", "image/gif"},
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"png", "image/png"},
    {"svg", "image/svg+xml"},
    {"svgz", "image/svg+xml"},
    {"tif", "image/tiff"},
    {"tiff", "image/tiff"},
    {"html", "text/html"},
    {"txt", "text/plain"},
    {"vcs", vCalendar.data()},
    {"vcf", vCard.data()},
    {"xml", "text/xml"},
    {"3gp", "video/3gpp"},
    {"3gpp", "video/3gpp"},
    {"3g2", "video/3gpp2"},
    {"3gpp2", "video/3gpp2"},
    {"mp4", "video/mp4"},
    {"mpg", "video/mpeg"},
    {"mpeg", "video/mpeg"},
    {"qt", "video/quicktime"},
    {"mov", "video/quicktime"},
    {"wmv", "video/x-ms-wmv"},
    {"avi", "video/x-msvideo"},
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
  const char* const type = lookupNoCase(contentTypes, extensionOf(path));
  return type ? type : "application/octet-stream";
}

}  // namespace kmx::core::detail
