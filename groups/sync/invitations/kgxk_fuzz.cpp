// Takes any bytes for a message of a join, or for an invitation, as anybody may send them. Nothing
// escapes the engine, and nobody gets into a group by them.
//
// The first byte: its lowest two bits, what the rest is; bit 2, "ID" and "NONCE..." stand for those
// of an invitation that waits; bit 3, it comes from that invitation's other side; bit 4, the
// invitation is to a protected group.
#include <cstdlib>

#include "groups/common/text.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/qr_codes.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "runtime/log/sinks.h"
#include "testing/groups_circle.h"

using namespace kgx;
using testing_support::Circle;

namespace {

constexpr int inputsPerScene = 5000;  // what one leaves behind, the next ones meet
constexpr char peer[] = "2d000004", stranger[] = "2e000005";

// Ann has invited the peer to a plain and a protected group, and has accepted his invitations to
// two others.
struct Scene : Circle {
  struct Waiting {
    std::uint16_t id;
    std::int64_t receivedRow;
  };

  Waiting inviteEachOther(const data::Group& to) {
    auto& invitations = ann->invitations;
    auto own = invitations.sent->sendInvitationByPin(to, Pin(peer), "", {}).value();
    own.groupName.insert(0, "Other ");
    own.inviterPin = Pin(peer);
    const auto received = invitations.received->onInvitationReceived(
        invite::createOutgoingInvitationData(own), false);
    invitations.joining->acceptInvitation(received.rowId, "");
    return {own.invitationId, received.rowId};
  }

  // Those that the last input has used up come anew.
  void renew() {
    for (const bool isProtected : {false, true}) {
      auto& [id, row] = waiting[isProtected];
      if (!ann->db.getGroupSentInvitation(id) || !ann->db.getGroupInvitationById(row))
        waiting[isProtected] = inviteEachOther(isProtected ? safe : group(ann));
    }
  }

  void fillIn(std::string& message, bool isProtected) {
    const auto [id, row] = waiting[isProtected];
    if (const auto at = message.find("ID"); at != message.npos)
      message.replace(at, 2, {char(id >> 8), char(id)});
    const auto received = ann->db.getGroupInvitationById(row);
    if (const auto at = message.find("NONCE..."); at != message.npos && received)
      message.replace(at, 8, utils::fromUint64(received->nonce));
  }

  Scene() : Circle(false) {}

  const data::Group safe = found(ann, "Safe~Ab3_x9Q", true);
  Waiting waiting[2] = {inviteEachOther(group(ann)), inviteEachOther(safe)};
  int inputs = 0;
};

Scene& scene() {
  testing_support::crypto();  // outlives the scene
  static std::optional<Scene> current;
  if (!current || current->inputs++ == inputsPerScene) current.emplace();
  return *current;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  yul::log::useNoSink();
  scene();  // takes longer than an input may
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2) return 0;
  Scene& current = scene();
  auto& ann = current.ann;

  std::string rest(reinterpret_cast<const char*>(data) + 1, size - 1);
  current.renew();
  if (data[0] & 4) current.fillIn(rest, data[0] & 16);
  const char* from = data[0] & 8 ? peer : stranger;
  switch (data[0] & 3) {
    case 0:
      ann.receive(from, {unsent::kgxk, {}, 1, rest});
      break;
    case 1:
      ann->invitations.received->onInvitationReceived(rest, false);
      break;
    case 2:
      ann->proxy.handleInboundMessage(unsent::cmime, {from, {}}, rest);
      break;
    case 3:
      ann->invitations.codes->handleGroupQRCodeScanned(rest, "");
  }
  ann.sent.clear();
  ann.shown.clear();

  utils::PinSet members;
  std::vector<data::Group> groups;
  ann->db.listGroupMemberPins(Circle::groupId, members, true);
  ann->db.readGroups(groups);
  const auto joined = std::ranges::count(groups, 0, &data::Group::availability);
  if (members.pins().size() != 3 || joined != 2 ||
      ann->db.isMemberInGroup(current.safe.id(), Pin(from)))
    std::abort();
  return 0;
}
