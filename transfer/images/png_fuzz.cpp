/*
 * Encodes one sample picture as four PNGs, covering interlacing, RGBA, 16-bit grey and a
 * transparent palette, as first inputs for fuzzing.
 */
#include "testing/codec_fuzz.h"

std::vector<std::string> firstPictures() {
  using testing_support::PngOptions;
  const auto sample = testing_support::samplePixels(19, 7);
  return {makePng(sample), makePng(sample, {.colours = PngOptions::Rgba, .isInterlaced = true}),
          makePng(sample, {.colours = PngOptions::Grey, .bitDepth = 16}),
          makePng(sample, {.colours = PngOptions::TransparentPalette})};
}
