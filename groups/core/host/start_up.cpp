/*
 * Connects an Engine's members to one another and brings it up. Three functions make what other
 * parts are given: the emitter, the database's callbacks and the list of delayed activities. Their
 * lambdas capture this and look up the members when called, not when made, so they must not
 * outlive the engine. prv_startUp sets the database file's permissions, then does the repairs and
 * upgrades that have to be over before it returns, and last starts the timer for resending.
 */
#include "groups/analytics/kgx_ztl_emitter.h"
#include "groups/common/errors.h"
#include "groups/common/files.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/chat/chats_table_upgrade.h"
#include "groups/core/conversations/conversation_upgrades.h"
#include "groups/core/group/group_repairs.h"
#include "groups/core/host/engine.h"
#include "groups/core/host/setup.h"
#include "groups/core/host/startup_manager.h"
#include "groups/media/pictures/gallery.h"
#include "groups/media/pictures/picture_deletion.h"
#include "groups/storage/database_manager.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

constexpr char logName[] = "kmx::marlow::Groups";

// For a device without the analytics library.
class KgxEmitter : public metrics::Emitter {
  using T = const Text&;
  using O = const OptionalText&;
  // Events are dropped here, so that callers such as GroupMembers can report without first asking
  // whether there is a library.
  void invitationEvent(Event, T, T, T, bool, T, T) override {}
  void memberEvent(Event, T, T, O) override {}
  void groupEvent(Event, T, T, bool, T, T) override {}
  void conversationEvent(Event, T, std::uint32_t, bool, T, T, O, O) override {}
  void pictureEvent(Event, T, std::uint32_t, bool, T, T, T, T, O) override {}
  void listEvent(Event, T, std::uint32_t, bool, T, O, O) override {}
  void listItemEvent(Event, T, std::uint32_t, bool, T, T, T, T, T) override {}
  void calendarEvent(Event, T, std::uint32_t, bool, T, T, T, T) override {}
};

}  // namespace

std::unique_ptr<metrics::Emitter> Engine::prv_makeEmitter() {
  if (!outside.analytics) return std::make_unique<KgxEmitter>();
  // Names and member PINs are read when the emitter asks for them, so it gets those of that
  // moment.
  return std::make_unique<kmx::ztl::KgxZtlEmitter>(
      *outside.analytics, "kgxgroups", profile,
      [this](std::uint32_t id) { return db.readGroupDisplayName(id); },
      [this](std::uint32_t id, utils::PinSet& pins) { db.listGroupMemberPins(id, pins, true); });
}

database::DatabaseManager::Callbacks Engine::prv_databaseCallbacks() {
  // Designated initialisers have to stay in the order in which Callbacks declares its fields.
  return {.sendKickMessage = [this](auto id, auto& member) { core.sendKickMessage(id, member); },
          .contactNameFromPin =
              [this](auto id, auto& member) { return contacts.getContactNameFromPin(id, member); },
          .groupListCleared = [this] { core.sendEmptyGroupList(); },
          .makeGroupPicture =
              [this](auto& picture) {
                return pictures.gallery->getGroupPictureRestoringFiles(picture);
              },
          .deletePicture =
              [this](auto& uri, bool localOnly) {
                // It has expired, and does so for all: nobody needs its full size any more.
                if (const auto id = data::GroupPicture::parseUri(uri))
                  transfers.cancelTransfers(*id);
                // Done for a URI without a readable id too; that one merely has no transfers to
                // cancel.
                pictures.deletion->handleDeletePictureRequest(uri, localOnly);
              },
          .erasePendingMessages = [this](auto id) { syncReceiver.erasePendingMessages(id); }};
}

std::vector<StartupManager::Activity> Engine::prv_activities() {
  // They run in this order, and the number is the most runs one may take before the next has its
  // turn. At the default interval of a second, 100 runs hold up the next activity for at least 100
  // seconds, and 2000 last over half an hour.
  return {{[this] { return transport.processStoredMessages(); }, 100},
          {[this] { return chats.ordering->forceChatResort(); }, 100},
          {[this] { return chats.ordering->startupResortConversations(); }, 100},
          {[this] { return chats.upgrade->startupUpgradeChatsTable(); }, 2000}};
}

// Every member exists by now.
void Engine::prv_startUp(const Options& options, const Setup& setup) {
  profiler.log("starting up");
  YUL_LOG(5) << logName << ": Starting up " << options.appVersion;
  // Another file than the configured one when it is encrypted.
  if (!utils::file::change_permissions(db.database().file(),
                                       setup.readPermissions("database.mode"))) {
    // Leaves prv_startUp before any repair or upgrade has run.
    throw utils::fatal_startup_error("Can't set master database permissions");
  }

  // An exception from one of these steps ends the start, with the later ones not run and no timer
  // set.
  globals.initialize();
  groups.repairs->createMissingConversationLabels();
  conversations.upgrades->upgradeLatestMessageDetails();
  chats.upgrade->upgradeChatsTable();
  conversations.upgrades->upgradeConvTtl();
  groups.repairs->kgxContactMigration();

  // Scheduled after the upgrades, so that no resending can begin in the midst of them. The
  // configured number counts milliseconds: 30000 would mean every half minute.
  retryTimer_ = outside.loop.schedulePeriodic(
      [this] { yul::guarded(logName, [this] { core.retryToSendUnackedMessages(); }); },
      "Main_retryUnAckedMessages",
      std::chrono::milliseconds(setup.number("connections.messageRetryTimer")), true);
  YUL_LOG(5) << logName << ": Ready";
  profiler.log("ready");
}

}  // namespace kgx::core
