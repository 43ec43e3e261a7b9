#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

#include "security/key_store/key_store_manager.h"
#include "store/messages/conversations/conversation.h"
#include "testing/master_db.h"
#include "testing/protected_world.h"

// A protected text should take longer than a plain one by a signature, a verification and the
// commit of its counter. TMPDIR chooses the disk.
namespace {

using namespace testing_support;

// Ann writes to Bob.
class Chatting : public World {
 public:
  explicit Chatting(std::uint32_t capabilities) {
    server.beForgetful();
    const std::string quiet = "2";
    for (Phone* phone : {&ann, &bob}) phone->options.settings.core["logThreshold"] = quiet;
    startProtected(*this, {ann, bob}, capabilities);
    chat_ = startChat(ann, bob);
    if (capabilities != plainClient) exchangeKeys(ann, bob);
    writeText();
  }

  // From one screen to the other, and the report back.
  void writeText() {
    ann.say(R"({"textMessage":{"to":["$"],"text":"Shall we meet at eight?"}})", chat_);
    const std::string id = ann.seesIn("message", R"({"type":"Text"})")["id"];
    bob.seesIn("message", R"({"type":"Text"})");
    ann.seesIn("message", R"({"id":"$","status":"Delivered"})", id);
    ann.forget();
    bob.forget();
  }

 private:
  std::string chat_;
};

// What protection can't do without, with the keys and the database of one phone.
class Parts {
 public:
  Parts() {
    db_.run("pragma synchronous = full");  // as on a phone
    std::string key;
    keys_.generateKeyPairs();
    keys_.signingPublicKey(key);
    keys_.store("peer", key);
  }

  void sign() { keys_.sign("prefix", payload_, s_, r_); }
  void verify() { keys_.verify(s_, r_, "prefix", payload_, "peer"); }
  void commit() { chat_.incrementProtectedCounter(); }

 private:
  TestDb db_;
  yul::crypto::KeyStore& keys_ = db_->keyStore();
  kmx::data::User peer_ = kmx::data::User::findOrCreate(db_, {.pin = kmx::data::Pin("2b000002")});
  kmx::data::Conversation chat_{db_, peer_};
  std::string payload_ = std::string(80, 'x'), s_, r_;
};

// The median of what takes turns with others: so all meet the same weather, and no storm counts.
class Samples {
 public:
  void take(const std::function<void()>& work) {
    const auto begin = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - begin;
    all_.push_back(time.count());
  }
  double median() {
    const auto middle = all_.begin() + all_.size() / 2;
    std::ranges::nth_element(all_, middle);
    return *middle;
  }

 private:
  std::vector<double> all_;
};

void text(benchmark::State& state) {
  Chatting plain(plainClient), sealed(manualClient);
  Parts parts;
  Samples plainText, sealedText, signature, verification, commit;
  for (auto _ : state) {
    plainText.take([&] { plain.writeText(); });
    sealedText.take([&] { sealed.writeText(); });
    signature.take([&] { parts.sign(); });
    verification.take([&] { parts.verify(); });
    commit.take([&] { parts.commit(); });
  }
  state.counters = {{"plainMs", plainText.median()},
                    {"protectedMs", sealedText.median()},
                    {"signatureMs", signature.median()},
                    {"verificationMs", verification.median()},
                    {"commitMs", commit.median()}};
}
BENCHMARK(text)->Iterations(300)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
