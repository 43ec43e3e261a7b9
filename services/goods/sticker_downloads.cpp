/*
 * Fetches the sticker pack definitions and images that the database lists as pending, stores them
 * and tells the user interface. startTransfers() opens a round, prv_startNext() sends requests up
 * to the limit, and prv_onStickerTransferResponse() frees the slot, stores the result and on most
 * paths calls prv_startNext() again, so that answers keep the round going. outstanding_ holds what
 * is requested but not answered, failed_ what went wrong in this round; an entry in either keeps
 * its row from being requested. New content is announced after the commit, so the user interface
 * doesn't hear of data that wasn't stored.
 */
#include "services/goods/sticker_downloads.h"

#include <array>
#include <span>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/enumerations.h"
#include "protocol/platform_code.h"
#include "runtime/db/transaction.h"
#include "runtime/http/logged_url.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/text/uri.h"
#include "services/web.h"
#include "store/files.h"
#include "store/master_db.h"
#include "store/messages/stickers/sticker.h"
#include "store/messages/stickers/sticker_state.h"
#include "store/messages/texts/text_message.h"
#include "store/profile/profile.h"

namespace kmx::core::goods {
namespace {

using data::StickerPack;
using kmxds::ListMessage;
using Needed = data::StickerPackNeeded;
using MessageUpdate = data::TextMessage::UpdateForeignId;
using Type = data::StickerDownload::Type;

// Turns a step that returned false into a db_error, so that prv_store() is left before its commit.
void require(bool done) {
  if (!done) throw yul::db::db_error("sticker pack processing failed");
}

// Since when the user owns a pack that was needed for this reason.
std::optional<std::int64_t> ownershipTime(const Needed& needed) {
  // Refreshing a pack, or needing it for a certain sticker, doesn't make the user its owner. For
  // other reasons a row without a recorded time counts as owned from now on.
  if (needed.reason == Needed::Reason::Refresh || needed.externalStickerId) return {};
  return needed.timeOwned.value_or(data::now());
}

// Gives a message the sticker that it has waited for; an update, if its chat is to be seen.
std::optional<MessageUpdate> resolve(db::MasterDb& db, const Needed& needed) {
  if (!needed.textMessageId || !needed.externalStickerId) return {};
  // Has no value until loadByExternalIds() returns true, so it mustn't be read before that.
  std::int64_t stickerId;
  if (!data::Sticker::loadByExternalIds(db, needed.externalStickerPackId, *needed.externalStickerId,
                                        stickerId)) {
    // A pack that lacks the sticker is no reason to throw: the pack is still stored, and
    // prv_storePack() still removes the row that asked for it.
    YUL_LOG(2) << logName << ": Can't find external StickerId=" << *needed.externalStickerId
               << " in downloaded external StickerPackId=" << needed.externalStickerPackId
               << " to populate TextMessage id=" << *needed.textMessageId
               << "; will leave sticker reference unresolved";
    return {};
  }
  MessageUpdate update{*needed.textMessageId, stickerId};
  // A false from apply() doesn't undo the pack either; the message is just left out of what
  // prv_announce() reports.
  if (!update.apply(db) || update.conversationUriId.empty()) return {};
  return update;
}

}  // namespace

// Carries the result of prv_storePack() out of the transaction, so that prv_announce() can use it
// after the commit.
struct StickerDownloads::StoredPack {
  StickerPack pack;
  std::vector<MessageUpdate> messages = {};
};

StickerDownloads::StickerDownloads(const VirtualGoodsManager::Neighbours& core,
                                   const VirtualGoodsManager::Options& options)
    : ServiceClient(core, options) {
  auto& db = core_.db;
  data::files::createDirectory(db.config().stickersDirectory, db.config().stickersDirectoryMode);
  YUL_LOG(5) << logName << ": Removing any orphaned stickers files";
  StickerPack::removeOrphanedFiles(db);
  YUL_LOG(5) << logName << ": Updating sticker packs directories";
  StickerPack::updateDirectories(db);
  // After an upgrade from a version that knew no thumbnails.
  if (core_.profile->isClientBundleSynced != data::ServerValueState::Synced &&
      data::Sticker::anyThumbnailUrlMissing(db)) {
    YUL_LOG(5) << logName << ": Refreshing sticker packs definition";
    // The constructor never calls prv_startNext(), so what is queued here waits for
    // startTransfers().
    StickerPack::queueRefreshAll(db);
  }
}

void StickerDownloads::startTransfers() {
  // What failed earlier gets another chance in the new round. outstanding_ stays as it is, since
  // those requests are still to be answered.
  failed_.clear();
  prv_startNext();
}

void StickerDownloads::prv_startNext() {
  if (!(core_.profile->clientCapabilities & yul::yul_im::Capabilities::StickersSupported)) {
    YUL_LOG(6) << logName << ": Sticker downloads disabled by capabilities";
    return;
  }
  const std::uint32_t limit = options_.maxStickerDownloads;
  // With a limit of 0 this holds at once, and nothing is requested.
  if (outstanding_.size() >= limit) {
    YUL_LOG(5) << logName << ": Not downloading sticker resources because " << outstanding_.size()
               << " requests are outstanding";
    return;
  }
  std::vector<Download> pending;
  // Rows that the loop will skip may come first in the result, so as many more are asked for. With
  // a limit of 5, 2 outstanding and 3 failed, up to 10 rows are loaded; 5 may be skipped, and the
  // loop stops after 3 new requests, when 5 are outstanding.
  const auto passedOver = static_cast<std::uint32_t>(outstanding_.size() + failed_.size());
  if (!Download::loadPending(core_.db, pending, data::now(), limit + passedOver,
                             options_.stickerRetryDelay.count())) {
    return;
  }
  for (const Download& download : pending) {
    // prv_startNext() runs right after a failure. Without this check it could pick the same row
    // again at once, above all when the failed attempt couldn't be recorded.
    if (failed_.contains({download.type, download.id})) continue;
    if (outstanding_.contains({download.type, download.id})) {
      YUL_LOG(7) << logName << ": Already fetching " << download << "; skipping";
      continue;
    }
    // bind_front copies the download, as pending is gone by the time the answer comes. It keeps a
    // bare this, so the object must outlive its requests. If sending fails the loop ends, and the
    // row, not being in outstanding_, can be picked up later.
    if (!pro_get(
            prv_makeStickerUrl(download),
            std::bind_front(&StickerDownloads::prv_onStickerTransferResponse, this, download))) {
      YUL_LOG(2) << logName << ": Can't request " << download;
      return;
    }
    YUL_LOG(5) << logName << ": Requested " << download;
    // The slot is taken after pro_get() has accepted the request. The handler must not run inside
    // pro_get(): its erase would then come before this insert, and the slot would stay taken.
    outstanding_.emplace(download.type, download.id);
    if (outstanding_.size() >= limit) return;
  }
}

std::string StickerDownloads::prv_makeStickerUrl(const Download& download) const {
  // For images the url field is the address itself; for a definition it is the external id of the
  // pack, and the address is built around it. Id "abc", locale "en" and a display of 480 by 800
  // give "stickerpacks/abc?lang=en&resolution=480x800&platform=" and the platform's name after the
  // prefix.
  if (download.type != Type::StickerPackJson) return download.url;
  // The pack's id may come from anybody who sends a message.
  return urlPrefix_ + "stickerpacks/" + web::pathSegment(download.url) +
         "?lang=" + yul::string::uri::encode(core_.profile->locale) +
         "&resolution=" + std::to_string(options_.displayWidth) + 'x' +
         std::to_string(options_.displayHeight) +
         "&platform=" + platformServiceName(currentPlatform);
}

void StickerDownloads::prv_onStickerTransferResponse(const Download& download,
                                                     const Response& response) {
  YUL_LOG(5) << logName << ": Received response to sticker request for " << download;
  // Done before anything can return, so that the slot is free on each path and prv_startNext()
  // counts correctly.
  outstanding_.erase({download.type, download.id});
  if (!response.isGood()) {
    YUL_LOG(4) << logName << ": Failed to retrieve " << download << ": response=" << response
               << " entity=\"" << web::entityOf(response) << "\"; updating DownloadAttemptsCount";
    if (!prv_recordFailure(download)) {
      YUL_LOG(5) << logName << ": Discarding stale failed transfer result for " << download
                 << " since row removed or URL changed";
    }
    if (response.status != 0) prv_startNext();  // else there is no network
    return;
  }
  // Filled for a definition and left empty for an image, which is how the code below tells them
  // apart. If the commit throws it may be filled already, but that path returns without reading
  // it.
  std::optional<StoredPack> stored;
  bool wanted = false;
  if (!data::succeeds(logName,
                      ": Can't commit successful transfer status; will re-transfer later: ", [&] {
                        wanted = prv_store(download, response.entity, stored);
                      })) {
    // The success that prv_store() noted was not committed, so the failure is recorded here,
    // outside that transaction.
    if (prv_recordFailure(download)) return prv_startNext();
    // A full disk, say: what comes next couldn't be stored either.
    YUL_LOG(5) << logName << ": Unable to update attempts as well for " << download;
    return;
  }
  // Not a failure: prv_store() found no matching row, so no failed attempt is counted and the
  // round goes on.
  if (!wanted) {
    YUL_LOG(5) << logName << ": Discarding stale transfer for " << download
               << " since row removed or URL changed";
    return prv_startNext();
  }
  stored ? prv_announce(*stored) : prv_announceImage(download);
  YUL_LOG(6) << logName << ": Number of outstanding requests=" << outstanding_.size()
             << "; looking for more transfers";
  prv_startNext();
  if (!stored) return;
  YUL_LOG(6) << logName << ": Invoking sticker pack ready callback for externalId="
             << yul::http::loggedUrl(download.url);
  // Called last, when the pack is committed and announced. For a definition the url is the
  // external pack id, which is what the callback expects.
  core_.stickerPackReady(download.url);
}

// All of it, or it throws db_error. False when the download isn't wanted any more.
bool StickerDownloads::prv_store(const Download& download, const std::string& body,
                                 std::optional<StoredPack>& pack) {
  yul::db::Transaction transaction(core_.db.database());
  // Comes first because it also checks that the row still exists with the same URL. When it
  // doesn't, the body is neither parsed nor written to disk.
  if (!Download::recordAttempt(core_.db, download.type, download.id, download.url, true,
                               data::now())) {
    return false;
  }
  if (download.type == Type::StickerPackJson) {
    try {
      pack = prv_storePack(download, body);
    } catch (const yul::json::parser::exception& error) {
      YUL_LOG(2) << logName << ": Error parsing sticker pack JSON: " << error.what();
      // Malformed JSON is passed on as a db_error, so that the caller treats it like any failed
      // store and counts an attempt.
      throw yul::db::db_error(std::string("sticker pack processing failed: ") + error.what());
    }
  } else {
    // The file is written before the commit, so a failed write leaves the download pending instead
    // of marking an image as fetched that isn't there.
    require(prv_saveImage(body, download.path));
  }
  transaction.commit();
  return true;
}

bool StickerDownloads::prv_saveImage(const std::string& image, const std::string& path) const {
  const auto saved = web::saveFile(path, image, options_.filePermissions);
  // Copied at once, since logging may change errno before it is turned into text.
  const int reason = errno;
  if (saved == web::Saved::NotOpened) {
    YUL_LOG(2) << logName << ": Can't save image as " << path
               << "; discarding: " << yul::os::errorText(reason);
  } else if (saved == web::Saved::NoPermissions) {
    YUL_LOG(2) << logName << ": Can't set permissions on image " << path << "; discarding";
  } else if (saved == web::Saved::NotWritten) {
    YUL_LOG(2) << logName << ": Can't write " << image.size() << " byte image to " << path << ": "
               << yul::os::errorText(reason);
  }
  return saved == web::Saved::Whole;
}

auto StickerDownloads::prv_storePack(const Download& download, const std::string& definition)
    -> StoredPack {
  YUL_LOG(7) << logName << ": Received response:\n" << definition.size() << " bytes";
  auto& db = core_.db;
  // A definition that was fetched for a sticker serves all who wait for the pack.
  std::vector<Needed> served{Needed(db, download.id)};
  // A row that names a sticker stands for all rows of its pack; the list is cleared first so that
  // this row isn't in it twice. If rows 7 and 8 want two stickers of one pack for two messages,
  // one definition serves both. A row without a sticker id is served alone.
  if (served.front().externalStickerId) {
    served.clear();
    require(Needed::loadForPack(db, served, download.url));
  }
  std::optional<std::int64_t> timeOwned;
  for (const Needed& needed : served) {
    // The first row that gives a time decides: of none, 500 and 900 the pack gets 500. If no row
    // gives one, timeOwned stays empty.
    if (!timeOwned) timeOwned = ownershipTime(needed);
  }
  // Must come before the loop, because resolve() looks up the stickers that this call stores.
  StoredPack stored{StickerPack::createOrUpdate(db, data::JsonReader(definition), timeOwned)};
  for (const Needed& needed : served) {
    if (auto update = resolve(db, needed)) stored.messages.push_back(std::move(*update));
    // The row goes even if its sticker wasn't found, or the same definition would be fetched for
    // it again. If it can't be removed, the whole pack is given up.
    require(Needed::remove(db, needed.id));
  }
  return stored;
}

bool StickerDownloads::prv_recordFailure(const Download& download) {
  // Noted before the database is touched, so that the download is skipped for the rest of the
  // round even if recording fails. The result is true only if the attempt was recorded.
  failed_.emplace(download.type, download.id);
  bool recorded = false;
  data::succeeds(logName, ": Can't record failed transfer: ", [&] {
    recorded = Download::recordAttempt(core_.db, download.type, download.id, download.url, false,
                                       data::now());
  });
  sendStickerState();
  return recorded;
}

void StickerDownloads::prv_announce(const StoredPack& stored) {
  const StickerPack& pack = stored.pack;
  // A known pack is taken out of the list and added again below, so that the list doesn't show it
  // twice.
  if (!pack.isNew) {
    sendList(core_.ui, ListMessage::listRemove, kmxds::list::stickerPack,
             std::array{kmxds::Emittable(pack.id)});
  }
  sendList(core_.ui, ListMessage::listAdd, kmxds::list::stickerPack, std::span(&pack, 1));
  if (pack.isNewlyOwned) {
    sendList(core_.ui, ListMessage::listAdd, kmxds::list::localStickerPack,
             std::array{data::LocalStickerPack{pack.id}});
  }
  sendStickerState();
  // Comes after the pack was added, so that the user interface knows the pack before it hears of
  // messages that use its stickers.
  sendList(core_.ui, ListMessage::listChange, kmxds::list::message, stored.messages);
}

void StickerDownloads::prv_announceImage(const Download& download) {
  sendStickerState();
  if (download.type == Type::StickerPackIcon) {
    return sendList(core_.ui, ListMessage::listChange, kmxds::list::stickerPack,
                    std::array{StickerPack::IconChange{download.id, download.path}});
  }
  // For the other image types the id is that of a sticker, not of a pack. Only the path that has
  // just been fetched is set; the other one keeps its default.
  data::Sticker::Resources sticker{download.id};
  (download.type == Type::StickerIcon ? sticker.iconPath : sticker.thumbnailPath) = download.path;
  sendList(core_.ui, ListMessage::listChange, kmxds::list::sticker, std::array{sticker});
}

void StickerDownloads::sendStickerState() {
  data::StickerState& state = core_.profile.stickerState();
  // refresh() tells whether there is anything new to send, so callers may call this after any step
  // without checking for themselves.
  if (!state.refresh()) return;
  sendList(core_.ui, ListMessage::listChange, kmxds::list::global, std::span(&state, 1),
           {.logType = "stickerState"});
}

}  // namespace kmx::core::goods
