#pragma once

#include <algorithm>
#include <filesystem>

#include "runtime/log/log.h"
#include "runtime/os/text.h"
#include "store/id_generator.h"
#include "store/master_db.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/transfers/picture_transfer.h"
#include "store/profile/profile.h"
#include "transfer/transfer_records.h"

// What the sources of the transfer manager share; nobody else includes it.
namespace kmx::core::detail {

using data::Conversation;
using data::FileTransfer;
using data::PictureTransfer;
using yul::db::db_error;
using yul::os::errorText;
using yul::os::quotedPath;
using AbortReason = FileTransfer::AbortReason;
using RecordState = FileTransfer::State;

inline std::string lastComponentOf(const std::string& path) {
  return path.substr(path.rfind('/') + 1);
}

// Whether this is a chat with one user who isn't a contact.
inline bool isWithStranger(const Conversation& conversation, const data::User& party) {
  return conversation.type() == Conversation::Type::ContactChat && !party.isContact();
}

}  // namespace kmx::core::detail
