#include "channels/messenger/service/pushes.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Pushes::onPushMessage(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::Pushes::onPushMessage");
}

}  // namespace kmx::channels
