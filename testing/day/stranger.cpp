#include "testing/day/stranger.h"

#include <gmock/gmock.h>

#include <chrono>
#include <iostream>
#include <numeric>

#include "protocol/chats/chat_messages.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/chats/text_message.h"
#include "protocol/contacts/app_box.h"
#include "protocol/packet.h"
#include "runtime/text/files.h"
#include "testing/day/day.h"

namespace testing_support {
namespace {

constexpr std::size_t packetSize = 60000, listSize = 50000;

template <class Number>
std::vector<Number> numbers(std::size_t size) {
  std::vector<Number> all(1 + size / sizeof(Number) / 2);
  std::iota(all.begin(), all.end(), 1);
  return all;
}

}  // namespace

Stranger::Stranger(unsigned seed) : dice(seed) {
  std::cout << "KMX_SEED=" << seed << std::endl;
  startProtected(*this, {ann, bob, dan});
  for (Phone* phone : {&bob, &dan}) {
    startChat(ann, *phone);
    exchangeKeys(ann, *phone);
  }
  for (const auto& file :
       std::filesystem::directory_iterator(sourceFolder() / "protocol/packet_fuzz.corpus")) {
    std::string bytes;
    yul::string::readFile(file.path(), bytes);
    if (!bytes.starts_with('\x10')) continue;
    const yul::yul_im::Deserializer parts(bytes);
    samples_.emplace_back(parts.begin, parts.end);
  }
  known_ = people();
}

std::string Stranger::packet(std::size_t kind, std::size_t count) {
  std::string packet = "\x10";
  while (count) {
    std::string message;
    if (kind < lists) {
      message = prv_message(kind, std::min((packetSize - packet.size()) / count, listSize));
    } else {
      const std::string& sample = samples_[kind - lists];
      message = dice.onceIn(2) ? sample : vandal_.bytes(sample);
    }
    --count;
    if (packet.size() + message.size() > packetSize) break;
    packet += message;
  }
  if (dice.onceIn(3)) {  // as one who is known, on another device
    packet += '\0';
    yul::yul_im::PacketInfo({}, 0, 0, 0, dice.oneOf(phones_)->registrationId, 0, {}).write(packet);
  }
  return packet;
}

double Stranger::strike(const std::string& packet) {
  const auto sent = countSent(), logged = ann.log().size();
  ann.forget();
  const auto begun = std::chrono::steady_clock::now();
  server.deliver(ann.pin, {.from = cat.pin, .contentType = "YUL_IM", .data = packet});
  server.awaitSettled(ann.pin);
  ann.settle();
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begun;
  const auto shown = ann.takeAll().size();
  EXPECT_LT(shown, 2000u);
  EXPECT_LT(ann.log().size() - logged, 1u << 20);
  EXPECT_LE(countSent() - sent, 40u);
  return time.count();
}

void Stranger::end() {
  EXPECT_EQ(people(), known_);
  for (Phone* phone : {&bob, &dan}) {
    ann.say(R"({"textMessage":{"to":["$"],"text":"still here"}})", startChat(ann, *phone));
    phone->seesIn("message", R"({"incoming":true,"message":"still here"})");
  }
  ann.say(R"({"contactInvitation":{"pin":"2f000006","greeting":"hi","categoryId":1}})");
  ann.seesIn("pendingContact", R"({"incoming":false})");
}

std::vector<std::string> Stranger::people() {
  return ann.sql(
      "select UserId, Pin, RegIdIdent, DisplayName, ClientVersion, ClientCapabilities,"
      " ProtectionEnabled from Users natural join Contacts order by UserId");
}

std::size_t Stranger::countSent() {
  return std::ranges::count(server.packets(), ann.pin, &server::Packet::from);
}

std::string Stranger::anyPin() {
  if (dice.onceIn(4)) return (dice.onceIn(2) ? ann : dice.onceIn(2) ? bob : dan).pin;
  return (std::ostringstream() << std::hex << dice.below(0x4000)).str();
}

std::string Stranger::participants(std::size_t size) {
  std::string list;
  for (int left = dice.onceIn(2) ? size : 249; left && list.size() + 20 < size; --left) {
    list += anyPin() + ":W,";
  }
  return list;
}

// Some of these hold a list of about so many bytes.
std::string Stranger::prv_message(std::size_t kind, std::size_t size) {
  using namespace yul::yul_im;
  const std::string pin = anyPin(), id = "W" + std::to_string(lastId_ += dice.below(2));
  const auto message = [&]() -> std::unique_ptr<MessageTle> {
    switch (kind) {
      case 0:
        return std::make_unique<ConfInvite>(id, participants(size), pin, "W", std::nullopt,
                                            List<ProtectedParticipant>(), "W", true, std::nullopt,
                                            nullptr);
      case 1:
        return std::make_unique<TextMessage>(++lastId_, "W", "W", id, participants(size),
                                             std::nullopt, std::nullopt, std::nullopt, std::nullopt,
                                             std::nullopt, nullptr, std::nullopt, true, nullptr);
      case 2:
        return std::make_unique<ConfJoin>(id, pin, "W", ClientVersion::type(1), std::nullopt, 0,
                                          nullptr);
      case 3:
        return std::make_unique<ConfAllowInvite>(id, pin, "W", "W", nullptr);
      case 4:
        return std::make_unique<ConfAllowInviteResponse>(id, pin, dice.onceIn(2), nullptr);
      case 5:
        return std::make_unique<ServiceRequest>(ServiceRequest::RequestCode::PresenceRequest,
                                                nullptr);
      case 6: {
        List<ReadReceiptInfo> infos;
        infos.emplace_back(new ReadReceiptInfo(ann.registrationId, numbers<std::int32_t>(size)));
        return std::make_unique<ReadReceipt2>(id, std::move(infos));
      }
      case 7:
        return std::make_unique<AppBoxItemIconRequest>(1, numbers<std::int32_t>(size));
      default:
        std::string request;
        AppIconRequest(numbers<std::int64_t>(size)).write(request);
        return std::make_unique<SubMessageEnvelope>(request);
    }
  }();
  std::string bytes;
  message->write(bytes);
  return bytes;
}

}  // namespace testing_support
