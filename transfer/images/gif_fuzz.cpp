#include "testing/codec_fuzz.h"

std::vector<std::string> firstPictures() {
  const auto sample = testing_support::samplePixels(19, 7);
  return {makeGif(sample), makeGif(sample, {.isInterlaced = true}),
          makeGif(sample, {.isTransparent = true, .margin = 3})};
}
