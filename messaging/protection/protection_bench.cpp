#include <benchmark/benchmark.h>

#include "security/key_store/key_store_manager.h"
#include "store/messages/conversations/conversation.h"
#include "testing/master_db.h"
#include "testing/protected_world.h"

// A protected text should take longer than a plain one by the three that follow it.
namespace {

using namespace testing_support;

// From one screen to the other, and the report back.
void text(benchmark::State& state, std::uint32_t capabilities) {
  World world;
  world.server.beForgetful();
  auto &ann = world.ann, &bob = world.bob;
  const std::string quiet = "2";
  for (Phone* phone : {&ann, &bob}) phone->options.settings.core["logThreshold"] = quiet;
  startProtected(world, {ann, bob}, capabilities);
  const auto chat = world.startChat(ann, bob);
  if (capabilities != plainClient) exchangeKeys(ann, bob);
  for (auto _ : state) {
    ann.say(R"({"textMessage":{"to":["$"],"text":"Shall we meet at eight?"}})", chat);
    const std::string id = ann.seesIn("message", R"({"type":"Text"})")["id"];
    bob.seesIn("message", R"({"type":"Text"})");
    ann.seesIn("message", R"({"id":"$","status":"Delivered"})", id);
    ann.forget();
    bob.forget();
  }
}
BENCHMARK_CAPTURE(text, plain, plainClient)->UseRealTime()->Iterations(300);
BENCHMARK_CAPTURE(text, protected, manualClient)->UseRealTime()->Iterations(300);

struct Keys {
  Keys() {
    std::string key;
    store.generateKeyPairs();
    store.signingPublicKey(key);
    store.store("peer", key);
    store.sign("prefix", payload, s, r);
  }
  TestDb db;
  yul::crypto::KeyStore& store = db->keyStore();
  std::string payload = std::string(80, 'x'), s, r;
};

void signature(benchmark::State& state) {
  Keys keys;
  for (auto _ : state) keys.store.sign("prefix", keys.payload, keys.s, keys.r);
}
BENCHMARK(signature)->UseRealTime();

void verification(benchmark::State& state) {
  Keys keys;
  for (auto _ : state) keys.store.verify(keys.s, keys.r, "prefix", keys.payload, "peer");
}
BENCHMARK(verification)->UseRealTime();

void counterCommit(benchmark::State& state) {
  Keys keys;
  kmx::data::User peer(keys.db, {.pin = kmx::data::Pin("2b000002")}, true);
  kmx::data::Conversation chat(keys.db, peer);
  for (auto _ : state) chat.incrementProtectedCounter();
}
BENCHMARK(counterCommit)->UseRealTime();

}  // namespace
