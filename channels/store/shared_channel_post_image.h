#pragma once

#include "store/record.h"

namespace kmx::data {

// The image of a channel's post that was shared in a chat: it stays with the chat, whatever becomes
// of the post. Both removals take the files along, and log errors.
struct SharedChannelPostImage {
  static bool removeAll(MasterDb& db, std::int64_t textMessageContextId);
  static bool removeUnreferenced(MasterDb& db);  // of contexts that are gone
};

}  // namespace kmx::data
