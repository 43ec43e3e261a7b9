#include "groups/sync/wire/cmime.h"

#include "runtime/unbuilt.h"

namespace kgx::cmime {

std::string buildMessageFromPager(const Pin& to, const Pin& from, const std::string& subject,
                                  const std::string& body, std::string_view invitation) {
  yul::unbuilt("kgx::cmime::buildMessageFromPager", to, from, subject, body, invitation);
}

std::string parseMessageFromPager(std::string_view message) {
  yul::unbuilt("kgx::cmime::parseMessageFromPager", message);
}

}  // namespace kgx::cmime
