/*
 * Times the sending of files in three settings: whole transfers between two phone processes, a
 * phone that wakes to photos for friends who are off, and bare packets through the relay.
 * Comparing the first with the last shows what files, databases and screens add. Phones and
 * devices are prepared before the loop over state, so only the loop is timed. Real time is used
 * because the waiting counts, not the processor time of the benchmark's own thread.
 */
#include <benchmark/benchmark.h>

#include <deque>
#include <fstream>

#include "runtime/log/log.h"
#include "testing/pictures.h"
#include "testing/relay_device.h"
#include "testing/world.h"

// A file of so many mebibytes in chunks. TMPDIR chooses the disk: both phones store the progress
// after each chunk.
namespace {

using namespace testing_support;
using yul::hvx::DeliveryInfo;

// chunkSize and window serve the bare relay: at most five packets of 15,360 bytes are under way at
// once, 76,800 bytes in all.
constexpr std::int64_t mebibyte = 1 << 20, chunkSize = 15360, window = 5;

// The kernel's high-water mark of resident memory, counted since the phone's process began and not
// since the loop did. If the status cannot be read, kibibytes stays 0.
double peakMebibytes(const Phone& phone) {
  std::ifstream status("/proc/" + std::to_string(phone.pid()) + "/status");
  std::string word;
  while (status >> word && word != "VmHWM:") continue;
  double kibibytes = 0;
  status >> kibibytes;
  return kibibytes / 1024;
}

// Between two phones with encrypted databases, from the request until both show it as done.
void inChunks(benchmark::State& state) {
  World world;
  Phone &ann = world.ann, &bob = world.bob;
  world.server.beForgetful();
  for (Phone* phone : {&ann, &bob}) {
    phone->options.databaseKey = "a key for the benchmark";
    phone->options.settings.core["logThreshold"] = "3";
  }
  world.startAsContacts({ann, bob});
  const auto chat = world.startChat(ann, bob);
  const TempDir folder;
  const auto size = state.range(0) * mebibyte;
  std::ofstream(folder / "film.mp4") << std::string(size, 'x');

  for (auto _ : state) {
    ann.say(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})", folder / "film.mp4",
            chat);
    bob.say(R"({"fileTransferAccept":{"id":"$","path":"$"}})",
            bob.seesIn("fileTransfer", R"({"status":"Request"})")["id"], folder / "got");
    // Both must be done before the next round. forget() follows because that round waits for the
    // very same status.
    for (Phone* phone : {&bob, &ann}) {
      phone->seesIn("fileTransfer", R"({"status":"Done"})");
      phone->forget();
    }
  }
  state.SetBytesProcessed(state.iterations() * size);
  state.counters["senderPeakMiB"] = peakMebibytes(ann);
  state.counters["receiverPeakMiB"] = peakMebibytes(bob);
}
BENCHMARK(inChunks)->Arg(1)->Arg(16)->Iterations(2)->Unit(benchmark::kMillisecond)->UseRealTime();

// How long a screen waits for its answer a day after ten photos have gone to seven phones that are
// off, in a chat in which the user has written so many texts.
void aDayAfterPhotos(benchmark::State& state) {
  World world;
  Phone& ann = world.ann;
  std::deque<Phone> friends;
  std::string invitees;
  for (int i = 0; i < 7; ++i) {
    const server::Account account{"2e00000" + std::to_string(i), 2000 + i, "eco-e", "Eve"};
    auto& phone = friends.emplace_back(world.server, account);
    phone.setUp({ann});
    phone.start();
    // A comma goes before each entry but the first, so the pieces join into the inside of a JSON
    // array.
    invitees += fill(R"($ {"pin":"$"})", Raw{i ? "," : ""}, phone.pin);
  }
  ann.setUp({friends.begin(), friends.end()});
  ann.sleep({});
  ann.start();
  const std::string chat = "kmxpim://conversation/k";
  ann.say(R"({"startConference":{"conversationUri":"$","invitees":[$]}})", chat, Raw{invitees});
  for (Phone& phone : friends) {
    phone.seesIn("message", R"({"type":"ConfWeJoined"})");
    phone.stop();
  }
  ann.stop();
  // Written straight into the database while the phone is stopped. Ordinals start at 1000: with 1
  // as argument the recursion adds nothing, with 5000 it ends at 5999.
  ann.sql(
      fill("with recursive N (i) as (select 1000 union all select i + 1 from N where i < $)"
           " insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State,"
           " Timestamp, Content, ExternalId, Flags) select i, C.ConversationId,"
           " P.ParticipantId, 0, 5, 0, 'words of message ' || i, -i, 0 from N"
           " join Conversations C join Participants P on P.ConversationId = C.ConversationId"
           " and P.UserId = 0",
           999 + state.range(0)));
  ann.sql(
      "insert into RecipientStates select T.TextMessageId, P.ParticipantId, 5, 0, 0"
      " from TextMessages T join Participants P on P.UserId != 0 where T.Ordinal >= 1000");
  // The counters kept beside the texts must agree with the inserted rows before the phone reads
  // them again.
  ann.sql(
      "update Conversations set (MessageCount, MessageOrdinal) ="
      " (select count(*), max(Ordinal) from TextMessages)");
  ann.start();
  const TempDir folder;
  std::ofstream(folder / "photo.jpg", std::ios::binary) << makeJpeg(samplePixels(800, 600));
  for (int i = 0; i < 10; ++i) {
    ann.say(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})",
            folder / "photo.jpg", chat);
  }
  // All ten must be sent before the loop, or it would time the sending too.
  for (int i = 0; i < 10; ++i) {
    ann.seesIn("message", R"({"status":"Sent","statusIsPartial":false})");
  }
  for (auto _ : state) {
    ann.sleep(std::chrono::hours(25));
    ann.settle();
  }
  state.counters["done"] = ann.sql("select 1 from FileTransfers where State = 3").size();
}
// One iteration, because the timed step uses up its own preparation: a second sleep would find the
// day already over.
BENCHMARK(aDayAfterPhotos)
    ->Arg(1)
    ->Arg(5000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// The same packets at the same pace, from a device to itself: no files, no database, no screen.
void throughTheBareRelay(benchmark::State& state) {
  constexpr char self[] = "2a000001";
  const TempDir folder;
  const platform::relay::Relay relay(RelayDevice::socket(folder.path()));
  std::int64_t sent = 0, delivered = 0;
  // Holds delivered by reference, so delivered is declared before the device and outlives it.
  const auto count = [&](const DeliveryInfo& info) {
    delivered += info.status == DeliveryInfo::Status::Delivered;
  };
  RelayDevice device(
      folder.path(), self,
      {.yulIm = {.receive = [](const auto&) { return yul::hvx::DeliveryResult::Delivered; },
                 .report = count},
       .doServerRequests = [] {},
       .connectivity = [](bool) {},
       .timeJumped = [] {}});
  yul::log::setThreshold(3);
  device.runUntil([&] { return device.transport.isConnected(); });

  const std::string chunk(chunkSize, 'x');
  for (auto _ : state) {
    // For 16 MiB the division gives 1092 packets and drops the rest, hence the byte count below is
    // taken from sent. With none delivered, ids 1 to 5 go out; two deliveries make room for 6 and
    // 7.
    for (const auto end = sent + state.range(0) * mebibyte / chunkSize; delivered < end;) {
      while (sent < std::min(end, delivered + window)) {
        device.send(static_cast<std::uint32_t>(++sent), chunk, {self});
      }
      device.loop.spin();
    }
  }
  state.SetBytesProcessed(sent * chunkSize);
}
BENCHMARK(throughTheBareRelay)->Arg(16)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
