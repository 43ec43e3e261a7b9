// Reading a document of 1 MB into a tree, beside RapidJSON's DOM.
#include <benchmark/benchmark.h>
#include <rapidjson/document.h>

#include <array>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"

namespace {

// What the services and the user interface exchange: lists of records with short texts.
void writeRecords(std::string& text) {
  yul::json::Object document(text);
  yul::json::Array list = document.addArray("elements");
  // The writers have to append to text as they go, since its size ends the loop. The last record
  // takes it a little past 1 MB.
  for (int64_t id = 0; text.size() < 1'000'000; ++id) {
    list.addObject()
        .add("id", id)
        .add("displayName", "Somebody with a name")
        .addNumber("timestamp", 1418000000 + id)
        .add("message", "Shall we meet at \"the usual place\" tonight?\nI'd be there at eight.")
        .add("isRead", id % 2 == 0)
        .addRaw("avatarHash", "null")
        .add("uri", "kmxpim://conversation/" + std::to_string(id));
  }
}

// Mixes integers with fractions. Dividing by 64, a power of two, is exact: 1 gives 0.015625.
void writeNumbers(std::string& text) {
  yul::json::Array list(text);
  for (int64_t i = 0; text.size() < 1'000'000; ++i) {
    list.addNumber(i * 7919).addNumber(static_cast<double>(i) / 64);
  }
}

const std::string& document(benchmark::State& state) {
  // Built once, on the first call; both benchmarks ask for it before their timed loop, so writing
  // the texts isn't measured.
  static const auto texts = [] {
    std::array<std::string, 2> texts;
    writeRecords(texts[0]);
    writeNumbers(texts[1]);
    return texts;
  }();
  return texts[state.range(0)];
}

void readTree(benchmark::State& state) {
  const std::string& text = document(state);
  // The tree is a temporary, so the time includes destroying it.
  for (auto _ : state) benchmark::DoNotOptimize(yul::json::parser::parse(text));
  state.SetBytesProcessed(state.iterations() * text.size());
}

void readRapidJson(benchmark::State& state) {
  const std::string& text = document(state);
  for (auto _ : state) {
    // A new document for each round, so that its allocations and destruction count, as they do in
    // readTree.
    rapidjson::Document dom;
    dom.Parse(text.data(), text.size());
    if (dom.HasParseError()) state.SkipWithError("no JSON");
    benchmark::DoNotOptimize(dom);
  }
  // Bytes over all rounds, from which the library derives the throughput.
  state.SetBytesProcessed(state.iterations() * text.size());
}

// Argument 0 picks the records and 1 the numbers, matching the order of the array in document().
BENCHMARK(readTree)->ArgName("numbers")->Arg(0)->Arg(1);
BENCHMARK(readRapidJson)->ArgName("numbers")->Arg(0)->Arg(1);

}  // namespace
