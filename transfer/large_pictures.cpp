/*
 * The three picture requests share one shape: the id is left unnamed and unread, and the method's
 * qualified name goes to yul::unbuilt.
 */
#include "transfer/large_pictures.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void LargePictures::pictureRequestHigherQuality(std::int64_t) {
  yul::unbuilt("kmx::core::LargePictures::pictureRequestHigherQuality");
}

void LargePictures::pictureAcceptHigherQuality(std::int64_t) {
  yul::unbuilt("kmx::core::LargePictures::pictureAcceptHigherQuality");
}

void LargePictures::pictureAcceptSend(std::int64_t) {
  yul::unbuilt("kmx::core::LargePictures::pictureAcceptSend");
}

}  // namespace kmx::core
