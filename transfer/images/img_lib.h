#pragma once

#include <cstdint>
#include <forward_list>
#include <string>

#include "platform/codecs/img_codec.h"

// Pictures in files, decoded and encoded by codecs that are modules of their own, each loaded when
// it is first needed. Results are those of img_codec.h, or a codec's own; nothing throws. A library
// serves one thread.
namespace kmx::img {

struct img_codec {
  img_codec() = default;
  ~img_codec();  // closes the module
  img_codec(const img_codec&) = delete;
  img_codec& operator=(const img_codec&) = delete;

  bool wasLoaded = false;  // or at least tried
  std::string extensions;  // each ends with a zero byte, as do the types
  std::string mimeTypes;   // the main one first
  std::string moduleName;  // none: the functions are there from the start
  void* module = nullptr;
  img_codec_funcs funcs{};
};

struct img_lib {
  std::forward_list<img_codec> codecs;  // the last one registered comes first
};

std::uint32_t img_lib_init(img_lib*& library);  // with the built-in codecs
void img_lib_free(img_lib* library);

// Lists are separated by ':'. None when memory runs out, or when getfuncs fails.
img_codec* img_codec_add_module(img_lib& library, const char* moduleName, const char* extensions,
                                const char* mimeTypes);
img_codec* img_codec_add_static(img_lib& library, img_getfuncs getfuncs, const char* extensions,
                                const char* mimeTypes);
void img_codec_remove(img_lib& library, const img_codec* codec);

// These store codecs, in the library's order, while the capacity allows, and answer how many there
// are. Case doesn't matter.
std::uint32_t img_codec_find_by_ext(img_lib& library, const char* path, img_codec** codecs,
                                    std::uint32_t capacity);
std::uint32_t img_codec_find_by_mime(img_lib& library, const char* mimeType, img_codec** codecs,
                                     std::uint32_t capacity);
std::uint32_t img_codec_list(img_lib& library, img_codec** codecs, std::uint32_t capacity,
                             img_codec* const* excluded, std::uint32_t excludedCount);

// Either may be null. An empty string ends each list.
void img_codec_types(const img_codec& codec, const char** extensions, const char** mimeTypes);

// Once: a module that failed is not tried again, and its operations aren't offered.
std::uint32_t img_codec_load(img_codec& codec);
std::uint32_t img_codec_query(img_codec& codec, img_stream stream, void* buffer,
                              std::uint32_t length);

// The first codec that takes the data. With none: the last one's result.
std::uint32_t img_identify(img_codec* const* codecs, std::uint32_t count, img_stream stream,
                           std::uint32_t& index);
std::uint32_t img_identify(img_lib& library, img_stream stream, img_codec*& codec);  // among all

// What a caller may decide while a picture is decoded. All may be null. By the time of negotiate
// the image has the size that the file claims; an answer equal to the count lets the library choose
// for the image's format, or ends the decoding when it has none.
struct img_decode_hooks {
  std::uint32_t (*negotiate)(void* user, img_image* image, const std::uint32_t* formats,
                             std::uint32_t count) = nullptr;
  std::uint32_t (*begin)(void* user, img_image* image, std::uint32_t layout) = nullptr;
  void (*end)(void* user, img_image* image) = nullptr;  // after a failure
  std::uint32_t (*hook3)(void* user, img_image* image, void* first, void* second) = nullptr;
  // 0 when it takes the colours; they are BGRA.
  std::uint32_t (*palette)(void* user, img_image* image, const std::uint32_t* entries) = nullptr;
  void (*transparency)(void* user, img_image* image, std::uint32_t transparent) = nullptr;
  void (*finish)(void* user, img_image* image) = nullptr;
  std::uint32_t (*hook7)(void* user, img_image* image, void* first, void* second) = nullptr;
  void* user = nullptr;
};

// Decode into an image that may say its format and size. Without pixels of its own it gets memory.
std::uint32_t img_decode(img_lib& library, img_stream stream, const img_decode_hooks& hooks,
                         img_image& image);
std::uint32_t img_decode_file(img_lib& library, const char* path, const img_decode_hooks& hooks,
                              img_image& image);

struct img_encode_hooks {
  std::uint32_t (*negotiate)(void* user, const img_image* image, const std::uint32_t* formats,
                             std::uint32_t count) = nullptr;
  std::uint32_t (*begin)(void* user, const img_image* image, std::uint32_t layout) = nullptr;
  void (*end)(void* user, const img_image* image) = nullptr;
  std::uint32_t (*hook3)(void* user, const img_image* image, void* first, void* second) = nullptr;
  std::uint32_t (*palette)(void* user, const img_image* image, std::uint32_t format,
                           void* entries) = nullptr;  // 0 when it gives them
  std::uint32_t (*transparency)(void* user, const img_image* image,
                                std::uint32_t* transparent) = nullptr;
  void (*finish)(void* user, const img_image* image) = nullptr;
  void* user = nullptr;
};

std::uint32_t img_encode(img_stream stream, const img_encode_hooks& hooks, const img_image& image,
                         img_codec& codec);
// By the path's extension. A file that can't be finished is removed.
std::uint32_t img_encode_file(img_lib& library, const char* path, const img_encode_hooks& hooks,
                              const img_image& image);

}  // namespace kmx::img
