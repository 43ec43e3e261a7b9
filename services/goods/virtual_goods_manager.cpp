/*
 * Ties together the two halves of the goods service, passing content requests to content_ and
 * sticker downloads to downloads_, and itself handles the list of packs that the user owns. Needs
 * are first written to the database as StickerPackNeeded rows, and then
 * downloads_->startTransfers() works from there. The dirty count in the sticker state links a
 * request to BUS with its answer: an answer counts only if the number hasn't moved meanwhile, and
 * the count is reset once the answer has been stored.
 */
#include "services/goods/virtual_goods_manager.h"

#include <algorithm>

#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "services/goods/content.h"
#include "services/goods/sticker_downloads.h"
#include "services/profile_service/bus_client.h"
#include "store/master_db.h"
#include "store/messages/stickers/sticker.h"
#include "store/messages/stickers/sticker_state.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::StickerPack;
using data::StickerPackNeeded;
using data::succeeds;
using goods::logName;

// Both helpers keep references to core_ and options_, so they are given the members, not the
// parameters that were moved from. The members must stay declared before the helpers, to be built
// earlier and destroyed later.
VirtualGoodsManager::VirtualGoodsManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options_(std::move(options)),
      content_(std::make_unique<goods::Content>(core_, options_)),
      downloads_(std::make_unique<goods::StickerDownloads>(core_, options_)) {}

// Defined here because the header only declares Content and StickerDownloads, and unique_ptr needs
// the whole types to delete them.
VirtualGoodsManager::~VirtualGoodsManager() = default;

// ---- The user's own packs

void VirtualGoodsManager::startTransfers() {
  downloads_->startTransfers();
  if (!options_.syncOwnedPacks) {
    YUL_LOG(4) << logName << ": Syncing with BUS is disabled";
    return;
  }
  const std::uint32_t dirtyCount = core_.profile.stickerState().busDirtyCount();
  // Zero means that nothing has to be asked since the last answer that was stored.
  if (!dirtyCount) return;
  YUL_LOG(5) << logName << ": BUS dirty count=" << dirtyCount << "; synchronizing with BUS";
  // The count goes along with the request for comparison in prv_onOwnedStickerPacks(). The
  // callback holds a bare this, so the manager must still exist when the answer comes.
  core_.bus.requestStickerPacks(
      [this, dirtyCount](const auto& packs) { prv_onOwnedStickerPacks(packs, dirtyCount); });
}

void VirtualGoodsManager::refreshStickerPacks() {
  if (!StickerPack::queueRefreshAll(core_.db)) return;
  // Comes before startTransfers(), which asks BUS only when the count isn't zero.
  core_.profile.stickerState().incrementBusDirtyCount();
  downloads_->sendStickerState();
  startTransfers();
}

void VirtualGoodsManager::prv_onOwnedStickerPacks(const std::vector<StickerPack::BusData>& packs,
                                                  std::uint32_t dirtyCount) {
  data::StickerState& state = core_.profile.stickerState();
  // If a request left with count 2 and a refresh has raised it to 3, this answer is out of date.
  // The count stays at 3, so the list remains due.
  if (dirtyCount != state.busDirtyCount()) {
    YUL_LOG(5) << logName << ": Bus dirty count mismatch; dropping the response";
    return;
  }
  const auto queueMissing = [&, &db = core_.db] {
    // One transaction for the whole list: if a row fails, none is kept and the list can be
    // processed afresh.
    yul::db::Transaction transaction(db.database());
    const std::string* queued = nullptr;
    for (const auto& pack : packs) {
      // Equal ids that follow each other are queued once: a, a, b gives rows for a and b. The
      // pointer refers into packs, which outlives this lambda.
      if (queued && *queued == pack.id) continue;
      // A pack that is here but isn't owned is queued as well. Its row has an ownership time and
      // no sticker id, which is how StickerDownloads makes the user its owner.
      if (StickerPack::exists(db, pack.id) && StickerPack(db, pack.id).isOwner()) continue;
      StickerPackNeeded(db, {.externalStickerPackId = pack.id,
                             .reason = StickerPackNeeded::Reason::OwnedElsewhere,
                             .timeOwned = data::now()});
      queued = &pack.id;
    }
    transaction.commit();
  };
  // On failure the dirty count is left alone, so that the next startTransfers() asks BUS again.
  if (!succeeds(logName, ": Can't process BUS response for owned sticker packs: ", queueMissing)) {
    return;
  }
  state.resetBusDirtyCount();
  downloads_->sendStickerState();
  if (!packs.empty()) downloads_->startTransfers();
}

// ---- Stickers in messages

void VirtualGoodsManager::stickerPackNeeded(const std::string& packId, const std::string& stickerId,
                                            std::int64_t messageId) {
  succeeds(logName, ": Can't request sticker pack needed: ", [&] {
    // Building this temporary is what records the need, so it must come before startTransfers(),
    // which loads its work from the database. With the message id in the row, the message gets its
    // sticker once the pack arrives.
    StickerPackNeeded(core_.db, {packId, stickerId, messageId});
    downloads_->startTransfers();
  });
}

std::optional<std::int64_t> VirtualGoodsManager::findOrRequestSticker(const std::string& packId,
                                                                      const std::string& stickerId,
                                                                      bool fetch) {
  std::optional<std::int64_t> found;
  succeeds(logName, ": Can't download requested externalStickerPackId=" + packId + ": ", [&] {
    if (std::int64_t id; data::Sticker::loadByExternalIds(core_.db, packId, stickerId, id)) {
      YUL_LOG(6) << logName << ": From packId=" << packId << " and stickerId=" << stickerId
                 << " found internalStickerId=" << id;
      found = id;
      return;
    }
    if (!fetch) return;
    YUL_LOG(5) << logName << ": Requested sticker does not exist; downloading packId=" << packId
               << " for stickerId=" << stickerId;
    std::vector<StickerPackNeeded> awaited;  // those of texts go with them
    StickerPackNeeded::loadForPack(core_.db, awaited, packId);
    // Rows that belong to messages don't count, as they can vanish with their message; one row
    // without a message is enough. On an empty list all_of() is true, so the first request adds a
    // row and a repeated one finds it.
    if (std::ranges::all_of(awaited, [](auto& each) { return each.textMessageId.has_value(); }))
      StickerPackNeeded(core_.db, StickerPackNeeded::New{packId, stickerId});
    downloads_->sendStickerState();
    downloads_->startTransfers();
  });
  // Empty when the sticker isn't here yet, and also after a failure. A pack that was fetched later
  // is reported through stickerPackReady.
  return found;
}

bool VirtualGoodsManager::getExternalStickerIds(std::int64_t id, std::string& packId,
                                                std::string& stickerId) {
  const auto failure =
      ": Cannot find external sticker ids for internalStickerId=" + std::to_string(id) + " - ";
  return succeeds(logName, failure, [&] {
    // Loaded before either string is assigned, so if it throws, the result is false and the
    // caller's strings are unchanged.
    const data::Sticker sticker(core_.db, id);
    packId = sticker.externalStickerPackId;
    stickerId = sticker.externalId;
    YUL_LOG(6) << logName << ": Found packId=" << packId << " and stickerId=" << stickerId
               << " from internalStickerId=" << id;
  });
}

// ---- The shop front and the menu of attachments

void VirtualGoodsManager::requestContent(const std::string& source, const std::string& cookie,
                                         data::VirtualGoodsUpdates::ContentType::type type) {
  content_->request(source, cookie, type);
}

void VirtualGoodsManager::startContentUpdateCheck() { content_->startUpdateCheck(); }

bool VirtualGoodsManager::setContentParameters(const std::string& parameters) {
  return content_->setParameters(parameters);
}

void VirtualGoodsManager::writeContentParametersJson(std::string& element) const {
  content_->writeParametersJson(element);
}

}  // namespace kmx::core
