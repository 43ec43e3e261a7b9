// Backup and restore of ten chats, beside what neither can avoid: zlib's time for the same
// document, and making the same messages in one transaction. The argument is their number; "heap"
// is the most that the run added to the heap, in KiB, as seen at each piece of the document.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <zlib.h>

#include <random>

#include "runtime/db/transaction.h"
#include "services/backup/backup_file.h"
#include "services/backup/document.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "testing/local_user.h"

namespace {

using namespace kmx::core;
using namespace kmx::data;
using testing_support::crypto;
using testing_support::LocalUser;

// Splits the messages evenly over ten peers. The number should be a multiple of 10, as the
// division drops the rest: 25 would make only 20, and the count checked in restoring would differ.
void chat(LocalUser& user, int messages) {
  const char* const words[] = {"shall ", "we ",   "meet ",    "at ",    "the ", "usual ",
                               "place ", "I'd ",  "be ",      "there ", "by ",  "eight ",
                               "or ",    "nine ", "tonight ", "no "};
  // The default seed gives the same texts in every run, so the benchmarks work on like documents.
  std::minstd_rand random;
  yul::db::Transaction transaction(user.db->database());
  for (int peerId = 1; peerId <= 10; ++peerId) {
    auto peer = User::findOrCreate(user.db, {.pin = Pin(std::to_string(peerId))});
    std::unique_ptr<Participant> other;
    auto conversation = Conversation::getOrCreateContactChat(user.db, peer, {}, other, true);
    const auto self = Participant::addOrUpdateLocalUser(user.db, conversation);
    for (int id = 0; id < messages / 10; ++id) {
      // Ends with 60 to 67 characters: at 59 one more word is added, and the longest has 8 with
      // its space.
      std::string text;
      while (text.size() < 60) text += words[random() % std::size(words)];
      TextMessage(user.db, conversation, id % 2 ? self : *other, TextMessage::Type::Text,
                  {.content = text, .externalId = id, .state = TextMessage::State::Read});
    }
  }
  transaction.commit();
}

class Heap {
 public:
  explicit Heap(benchmark::State& state) : peak_(state.counters["heap"].value) {}
  void look() { peak_ = std::max(peak_, used() - before_); }

 private:
  // Blocks that malloc maps on their own are counted in hblkhd, not in uordblks, so large buffers
  // need the second term.
  static double used() { return (mallinfo2().uordblks + mallinfo2().hblkhd) / 1024.0; }
  double& peak_;
  // Taken at construction, so a Heap has to exist before the work it measures. It comes after
  // peak_, which leaves the counter's own entry out of the growth.
  const double before_ = used();
};

std::string backUp(LocalUser& user, Heap heap) {
  const std::string path = user.db.folder() / "backup";
  BackupFile::Writer file(user.profile, crypto(), path);
  backup::writeDocument(user.db, [&](std::string_view piece) { heap.look(), file.write(piece); });
  file.finish();
  return path;
}

void backingUp(benchmark::State& state) {
  LocalUser user;
  chat(user, state.range(0));
  for (auto _ : state) backUp(user, Heap(state));
}

void restoring(benchmark::State& state) {
  LocalUser old;
  chat(old, state.range(0));
  const std::string path = backUp(old, Heap(state));
  // Drops the peak left by making the backup, so that the counter tells of restoring alone. The
  // Heap that referred to this entry is already gone.
  state.counters.clear();
  LocalUser fresh;
  for (auto _ : state) {
    Heap heap(state);
    BackupFile::Reader file(fresh.profile, crypto(), path);
    backup::readDocument({fresh.db, fresh.ui, {}}, [&](std::string& piece) {
      // A short read means the end: 40000 bytes come as 16384, 16384 and 7232, and the last gives
      // false.
      return heap.look(), file.read(piece, 16384) == 16384;
    });
  }
  if (fresh.db.value("select count(*) from TextMessages") != std::to_string(state.range(0))) {
    state.SkipWithError("Messages are missing");
  }
}

void zlibBothWays(benchmark::State& state) {
  LocalUser user;
  chat(user, state.range(0));
  std::vector<Bytef> document;
  backup::writeDocument(
      user.db, [&](auto piece) { document.insert(document.end(), piece.begin(), piece.end()); });
  std::vector<Bytef> packed(compressBound(document.size()));
  for (auto _ : state) {
    // Both sizes are also outputs of zlib, so they are set anew for each pass. Uncompressing puts
    // the same bytes back into document, ready for the next.
    uLongf packedSize = packed.size(), size = document.size();
    compress2(packed.data(), &packedSize, document.data(), size, Z_BEST_COMPRESSION);
    uncompress(document.data(), &size, packed.data(), packedSize);
  }
}

void creatingMessages(benchmark::State& state) {
  LocalUser user;
  for (auto _ : state) chat(user, state.range(0));
}

void once(benchmark::internal::Benchmark* run) {
  // With one iteration, restoring reads into a new user's database and creatingMessages fills one.
  run->Arg(100000)->Iterations(1)->Unit(benchmark::kMillisecond);
}

BENCHMARK(backingUp)->Arg(25000)->Apply(once);
BENCHMARK(restoring)->Arg(25000)->Apply(once);
BENCHMARK(zlibBothWays)->Apply(once);
BENCHMARK(creatingMessages)->Apply(once);

}  // namespace
