#include "groups/storage/device/key_pair.h"

#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "runtime/log/log.h"

namespace kgx::crypto {

void PublicPrivateKeyPair::serialize(utils::DataBuffer& out) const {
  out.writeString(publicKey);
  out.writeString(privateKey);
}

std::optional<PublicPrivateKeyPair> PublicPrivateKeyPair::create(utils::DataBuffer& in) {
  const auto start = in.position();
  try {
    std::string publicKey = in.readString();
    return PublicPrivateKeyPair{std::move(publicKey), in.readString()};
  } catch (const utils::io_error& e) {
    YUL_LOG(5) << "KGX::crypto::PublicPrivateKeyPair::create: caught exception:" << e.what();
    in.setPosition(start);
    return {};
  }
}

}  // namespace kgx::crypto
