#include "groups/media/pictures/incoming_pictures.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void IncomingPictures::handleIncomingPicture(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::IncomingPictures::handleIncomingPicture", in);
}

void IncomingPictures::handleIncomingPictureComment(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::IncomingPictures::handleIncomingPictureComment", in);
}

bool IncomingPictures::handleIncomingPhotosORecordMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::IncomingPictures::handleIncomingPhotosORecordMessage", in);
}

void IncomingPictures::downloadSucceeded(std::uint32_t groupId, std::uint64_t key) {
  yul::unbuilt("kgx::core::IncomingPictures::downloadSucceeded", groupId, key);
}

}  // namespace kgx::core
