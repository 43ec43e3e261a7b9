#include "groups/core/requests/handlers.h"

#include <boost/regex.hpp>

#include "groups/common/errors.h"
#include "groups/common/log_prefix.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/group/group_creation.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/members/group_members.h"
#include "groups/core/ui/group_uri_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/keys/primitives.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"

namespace kgx::core::requests {
namespace {

using data::AdminPasswordResponse;
using database::Record;

constexpr char logName[] = "KGX::core::RequestManager";
constexpr std::size_t saltSize = 64;

bool refuse(const auto&... text) { return utils::LogPrefix{logName, ""}.fail(text...); }

bool isPassphrase(const std::string& text) {
  static const boost::regex words("[A-Z]{4,7} [A-Z]{4,7} [A-Z]{4,7}|[A-Z]{5} [A-Z]{5}");
  return boost::regex_match(text, words);
}

// Whether the record is stored, be it sent or not.
bool writeAdminRecord(const HandleRequest& in, const data::Group& group, const Record& record) {
  return in.core.syncSender.processRecord(group.id(), tables::admin, record, sync::OpType::Update,
                                          sync::GroupSyncSender::To::AllMembers) ||
         in.core.db.getRecord(group.id(), tables::admin, record.key) == record;
}

void showAgain(const HandleRequest& in) {
  if (const auto group = in.group()) in.core.ui.sendList(ListKind::listChange, *group);
}

bool changeAdmin(const HandleRequest& in,
                 bool (GroupMembers::*change)(const Pin&, const data::Group&)) {
  const Pin member = in.core.contacts.getPinFromUri(in.uri("contactUri"));
  const auto group = in.group();
  if (member == Pin()) {
    return refuse("::", in.name,
                  ": Request resolved to zero pin.  Cannot add/remove admin status from member.");
  }
  if (!group) return refuse("::", in.name, ": Failed to getGroupByUri");
  if (!group->isAdmin())
    return refuse("::", in.name, ": Local user is not an admin so rejecting request");
  return (*in.core.groups.members.*change)(member, *group);
}

}  // namespace

bool groupCreateNew(const HandleRequest& in) try {
  const auto text = [&](const char* key) { return in.ifFits<std::string>(key); };
  const auto flag = [&](const char* key, bool otherwise) {
    return in.ifFits<bool>(key).value_or(otherwise);
  };
  GroupCreation::NewGroup wanted{
      .name = in.written("name"),
      .description = in.shortened(text("description").value_or(""), "description"),
      .isProtected = flag("isProtected", false),
      .allowNonAdminToInvite = flag("allowNonAdminToInvite", true),
      .customIconPath = text("customIcon").value_or(""),
      .deleteCustomIcon = flag("deleteCustomIcon", false),
      .iconIndex = utils::toNumberOr<std::uint16_t>(text("icon").value_or(""), 0),
      .showChatsInMessageApp = flag("showThisGroupsChatMessagesInTheMessageApp", true),
      .showPicturesInMessageApp = flag("showThisGroupsPicturesInTheMessageApp", true),
      .localizedGeneralDiscussionName = text("localizedGeneralDiscussionConversationName")};
  if (wanted.isProtected) {
    wanted.passphrase = text("passphrase");
    if (!isPassphrase(wanted.passphrase.value_or(""))) {
      return refuse(
          " client requested a protected group - an invalid passphrase has been provided - cannot "
          "create the group");
    }
  }
  in.core.groups.creation->createGroup(wanted, in.request);
  return true;
} catch (const utils::group_error& e) {
  return refuse(" Cannot create new group: ", e.what());
}

bool groupCustomIconChange(const HandleRequest& in) {
  in.core.groups.icons->changeGroupCustomIcon(data::Group::getGroupIdFromUri(in.text("groupUri")),
                                              in.ifFits<std::string>("customIcon").value_or(""),
                                              in.ifFits<bool>("deleteCustomIcon").value_or(false));
  return true;
}

bool groupDelete(const HandleRequest& in) {
  const auto group = in.group();
  if (!group) return refuse(" Failed to find group by groupUri for groupDelete");
  if (!group->isAdmin()) return refuse(" Only admins can call groupDelete");
  return in.core.groups.leaving->deleteGroup(*group, true, true) ||
         refuse(" Could not successfully delete group and notify UI");
}

bool groupLeave(const HandleRequest& in) {
  const auto group = in.group();
  return group ? in.core.groups.leaving->leaveGroup(*group)
               : refuse(" Cannot find group for groupLeave");
}

bool groupMemberRemove(const HandleRequest& in) {
  constexpr char operation[] = "::groupMemberRemove: ";
  const auto group = in.group();
  const auto contact = in.uri("contactUri");
  if (!group) return refuse(operation, "Failed to find group by groupUri for groupMemberRemove");
  if (!group->isAdmin()) return refuse(operation, "Only admins can call groupMemberRemove");
  const Pin member = in.core.contacts.getPinFromUri(contact);
  if (member == Pin()) return refuse(operation, "Failed to find pin from Uri.");
  if (!in.core.db.isMemberInGroup(group->id(), member)) {
    return refuse(operation, "Failed to find contact ", contact, " for groupMemberRemove");
  }
  if (member == in.core.profile.pin)
    return refuse(operation, "Can't call groupMemberRemove on yourself");

  auto queue = in.core.syncSender.createSyncQueue(*group);
  queue.addKey(tables::admin, keys::admin(member));
  queue.addKey(tables::groupMembers, member.text());
  queue.addAllMembers();  // him too
  queue.process();
  in.core.groups.members->deleteGroupMember(*group, member, true, in.request);
  return true;
}

bool groupMemberAdminAdd(const HandleRequest& in) {
  return changeAdmin(in, &GroupMembers::groupMemberAdminAdd);
}

bool groupMemberAdminRemove(const HandleRequest& in) {
  return changeAdmin(in, &GroupMembers::groupMemberAdminRemove);
}

// Its record is a salt and a digest, by which each member checks the password for himself.
bool groupAdminSetPassword(const HandleRequest& in) {
  constexpr char operation[] = "::groupAdminSetPassword: ";
  const std::string password = in.text("setAdministratorPassword");
  const auto group = in.group();
  if (!group) return refuse(operation, "Failed to getGroupByUri for groupAdminSetPassword");
  if (!group->isAdmin()) return refuse(operation, "Only admins can call groupAdminSetPassword");
  std::string salt;
  try {
    in.core.crypto.randomBytes(saltSize, salt);
  } catch (const yul::crypto::crypto_error& e) {
    return refuse(operation, "Cannot generate random values: ", e.what());
  }
  const auto digest = crypto::findHash(password, group->uniqueName(), salt);
  if (!digest) return refuse(operation, "Cannot calculate hash");
  if (!writeAdminRecord(in, *group, Record::ofBytes(keys::adminPassword, salt + *digest))) {
    return refuse(operation, "Cannot process records");
  }
  showAgain(in);
  return true;
}

bool groupAdminRequestByPassword(const HandleRequest& in) {
  constexpr char operation[] = "::groupAdminRequestByPassword: ";
  const std::string password = in.text("password");
  const auto group = in.group();
  if (!group) return refuse(operation, "Cannot get group");
  if (group->isAdmin()) return refuse(operation, "Already an admin - no change made");
  const auto deny = [&](const char* why) {
    in.core.ui.sendCustom(AdminPasswordResponse{group->uri(), false}, in.request);
    return refuse(operation, why);
  };
  const auto stored = in.core.db.getRecord(group->id(), tables::admin, keys::adminPassword);
  if (!stored || !stored->bytes()) return deny("No group admin password set");
  YUL_LOG(6) << logName << operation << "Have an admin password";
  const std::string salt = stored->bytes()->substr(0, saltSize);
  const auto digest = crypto::findHash(password, group->uniqueName(), salt);
  if (!digest) return refuse(operation, "Cannot calculate hash");
  if (*stored->bytes() != salt + *digest) {
    return deny("Provided promotion password does not match group admin password");
  }

  const Profile& profile = in.core.profile;
  if (!writeAdminRecord(in, *group, Record(keys::admin(profile.pin), "")))
    return deny("Cannot process records");
  in.core.ui.sendList(ListKind::listChange, data::GroupMember{profile.pin, profile.uri, true},
                      group->uri());
  in.core.conversations.sendCanDelete(group->id(), true);
  showAgain(in);
  in.core.ui.sendCustom(AdminPasswordResponse{group->uri(), true}, in.request);
  return true;
}

bool groupUriMapping(const HandleRequest& in) {
  in.core.uris.setEnabled(in.body.get("enable").asBool());
  return true;
}

}  // namespace kgx::core::requests
