/*
 * Keeps a library's codecs in a linked list and finds them by extension, MIME type or content.
 * img_lib_init registers the built-in ones by module name alone; dlopen waits for img_codec_load,
 * which img_codec_query and img_identify call before they touch a codec's functions. The searches
 * share select, which walks the list from its front. Codecs are handed out as pointers into that
 * list, so they hold until the codec is removed or the library freed, which also closes the
 * module.
 */
#include "transfer/images/img_lib.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace kmx::img {
namespace {

// Each entry goes to the front of the list, so searches meet tif first and bmp last. For
// image/x-xbitmap, which three entries claim, the order is jpg, gif, bmp.
constexpr struct {
  const char* module;
  const char* extensions;
  const char* mimeTypes;
} builtIn[] = {
    {"libimg_codec_bmp.so", "bmp",
     "image/bmp:image/x-bmp:image/x-bitmap:image/x-xbitmap:image/x-win-bitmap:"
     "image/x-windows-bmp:image/ms-bmp:image/x-ms-bmp:application/bmp:application/x-bmp:"
     "application/x-win-bitmap:application/preview"},
    {"libimg_codec_gif.so", "gif", "image/gif:image/x-xbitmap:image/gi_"},
    {"libimg_codec_jpg.so", "jpg:jpeg",
     "image/jpeg:image/jpg:image/jp_:application/jpg:application/x-jpg:image/pjpeg:image/pipeg:"
     "image/vnd.swiftview-jpeg:image/x-xbitmap"},
    {"libimg_codec_png.so", "png", "image/png:application/png:application/x-png"},
    {"libimg_codec_tif.so", "tif:tiff",
     "image/tiff:application/tif:application/x-tif:image/tif:image/x-tif:application/tiff:"
     "application/x-tiff:image/x-tiff"},
};

// "jpg:jpeg" becomes jpg, zero, jpeg, zero; with the zero that c_str() adds, an empty string ends
// the list.
std::string listOf(std::string text) {
  std::replace(text.begin(), text.end(), ':', '\0');
  return text += '\0';
}

bool holds(const std::string& list, const char* wanted) {
  for (const char* name = list.c_str(); *name; name += std::strlen(name) + 1) {
    if (!strcasecmp(name, wanted)) return true;
  }
  return false;
}

// Counts on past the capacity, so a caller can pass null and 0 to learn the number, or see that
// some codecs were left out.
template <class Condition>
std::uint32_t select(img_lib& library, img_codec** codecs, std::uint32_t capacity,
                     Condition condition) {
  std::uint32_t count = 0;
  for (img_codec& codec : library.codecs) {
    if (!condition(codec)) continue;
    if (count < capacity) codecs[count] = &codec;
    ++count;
  }
  return count;
}

}  // namespace

img_codec::~img_codec() {
  if (module) ::dlclose(module);
}

std::uint32_t img_lib_init(img_lib*& library) {
  library = new (std::nothrow) img_lib;
  if (!library) return img_no_memory;
  for (const auto& codec : builtIn) {
    if (!img_codec_add_module(*library, codec.module, codec.extensions, codec.mimeTypes)) {
      img_lib_free(library);
      library = nullptr;
      return img_no_memory;
    }
  }
  return img_ok;
}

void img_lib_free(img_lib* library) { delete library; }

img_codec* img_codec_add_module(img_lib& library, const char* moduleName, const char* extensions,
                                const char* mimeTypes) try {
  // The strings are built before the list changes; if memory runs out for them or for the new
  // node, the library stays as it was.
  std::string module = moduleName, extensionList = listOf(extensions), typeList = listOf(mimeTypes);
  img_codec& codec = library.codecs.emplace_front();  // nothing throws after this
  codec.moduleName = std::move(module);
  codec.extensions = std::move(extensionList);
  codec.mimeTypes = std::move(typeList);
  return &codec;
} catch (const std::bad_alloc&) {
  return nullptr;
}

img_codec* img_codec_add_static(img_lib& library, img_getfuncs getfuncs, const char* extensions,
                                const char* mimeTypes) {
  img_codec* const codec = img_codec_add_module(library, "", extensions, mimeTypes);
  // getfuncs answers 0 for success. After a failure pop_front takes back the right codec, since it
  // was just added in front.
  if (!codec || !getfuncs(&codec->funcs, sizeof codec->funcs)) return codec;
  library.codecs.pop_front();
  return nullptr;
}

void img_codec_remove(img_lib& library, const img_codec* codec) {
  // Compares addresses without reading through codec, so a pointer that isn't in the list removes
  // nothing.
  library.codecs.remove_if([&](const img_codec& other) { return &other == codec; });
}

std::uint32_t img_codec_find_by_ext(img_lib& library, const char* path, img_codec** codecs,
                                    std::uint32_t capacity) {
  // Only the last dot counts: a.png/x.jpg gives jpg, while "x." gives nothing.
  const char* const dot = std::strrchr(path, '.');
  if (!dot || !dot[1]) return 0;
  return select(library, codecs, capacity,
                [&](const img_codec& codec) { return holds(codec.extensions, dot + 1); });
}

std::uint32_t img_codec_find_by_mime(img_lib& library, const char* mimeType, img_codec** codecs,
                                     std::uint32_t capacity) {
  return select(library, codecs, capacity,
                [&](const img_codec& codec) { return holds(codec.mimeTypes, mimeType); });
}

std::uint32_t img_codec_list(img_lib& library, img_codec** codecs, std::uint32_t capacity,
                             img_codec* const* excluded, std::uint32_t excludedCount) {
  return select(library, codecs, capacity, [&](const img_codec& codec) {
    return !std::count(excluded, excluded + excludedCount, &codec);
  });
}

void img_codec_types(const img_codec& codec, const char** extensions, const char** mimeTypes) {
  if (extensions) *extensions = codec.extensions.c_str();
  if (mimeTypes) *mimeTypes = codec.mimeTypes.c_str();
}

std::uint32_t img_codec_load(img_codec& codec) {
  if (codec.wasLoaded) return img_ok;
  // Set before the attempt, so after a failure the next call answers img_ok with funcs still
  // empty. That is why query and identify are checked for null before they are called.
  codec.wasLoaded = true;
  if (codec.moduleName.empty()) return img_ok;
  void* const module = ::dlopen(codec.moduleName.c_str(), RTLD_NOW);
  if (!module) return img_no_module;
  const auto getfuncs = reinterpret_cast<img_getfuncs>(::dlsym(module, "img_codec_getfuncs"));
  const int result = getfuncs ? getfuncs(&codec.funcs, sizeof codec.funcs) : img_no_module;
  if (!result) {
    codec.module = module;
  } else {
    // A getfuncs that failed may have filled in part of the table, and such pointers would lead
    // into the module that is closed next.
    codec.funcs = {};
    ::dlclose(module);
  }
  return result;
}

std::uint32_t img_codec_query(img_codec& codec, img_stream stream, void* buffer,
                              std::uint32_t length) {
  // Checked first, so that a query of length 0 doesn't load the module.
  if (!length) return img_invalid;
  if (const auto result = img_codec_load(codec)) return result;
  return codec.funcs.query ? codec.funcs.query(stream, buffer, length) : img_not_offered;
}

std::uint32_t img_identify(img_codec* const* codecs, std::uint32_t count, img_stream stream,
                           std::uint32_t& index) {
  std::uint32_t result = img_unknown_data;
  // The loop counts in the caller's variable, so index equals count when no codec takes the data.
  for (index = 0; index < count; ++index) {
    result = img_codec_load(*codecs[index]);
    if (result) continue;
    const auto identify = codecs[index]->funcs.identify;
    result = identify ? identify(stream) : img_not_offered;
    if (!result) break;
  }
  return result;
}

std::uint32_t img_identify(img_lib& library, img_stream stream, img_codec*& codec) {
  std::uint32_t result = img_unknown_data;
  for (img_codec& candidate : library.codecs) {
    // Set before the try, so after an error codec is the last one tried and not null; an empty
    // library leaves it untouched.
    codec = &candidate;
    std::uint32_t index;
    result = img_identify(&codec, 1, stream, index);
    if (!result) break;
  }
  return result;
}

}  // namespace kmx::img
