/*
 * Gives the fuzzer its first inputs: small BMPs at six bit depths, then run-length ones at 4 and 8
 * bits.
 */
#include "testing/codec_fuzz.h"

std::vector<std::string> firstPictures() {
  const auto sample = testing_support::samplePixels(19, 7);
  std::vector<std::string> files;
  for (const int bits : {1, 4, 8, 16, 24, 32}) files.push_back(makeBmp(sample, {.bits = bits}));
  for (const int bits : {4, 8}) files.push_back(makeBmp(sample, {.bits = bits, .hasRuns = true}));
  return files;
}
