/*
 * Encodes one sample as plain, grey, 16-bit and tiled TIFFs to start fuzzing.
 */
#include "testing/codec_fuzz.h"

std::vector<std::string> firstPictures() {
  const auto sample = testing_support::samplePixels(19, 7);
  return {makeTiff(sample), makeTiff(sample, {.isGrey = true}), makeTiff(sample, {.bitDepth = 16}),
          makeTiff(sample, {.isTiled = true})};
}
