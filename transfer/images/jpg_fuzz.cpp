/*
 * Gives the fuzzing its first JPEG pictures: one sample with default options, then progressive,
 * grey and CMYK.
 */
#include "testing/codec_fuzz.h"

std::vector<std::string> firstPictures() {
  using testing_support::JpegOptions;
  const auto sample = testing_support::samplePixels(19, 7);
  return {makeJpeg(sample), makeJpeg(sample, {.isProgressive = true}),
          makeJpeg(sample, {.colours = JpegOptions::Grey}),
          makeJpeg(sample, {.colours = JpegOptions::Cmyk})};
}
