// A chat message that quotes another, written and read by this protocol and by Protocol Buffers.
#include <benchmark/benchmark.h>

#include "messages_bench.pb.h"
#include "protocol/chats/text_message.h"

namespace {

using namespace yul::yul_im;

constexpr const char* kText =
    "Shall we meet at the station at half past seven, or is that too early?";
constexpr const char* kQuote = "The train leaves at ten to eight, from platform 4.";
constexpr const char* kConversation = "5f0c1a92-7d3e";
constexpr const char* kName = "Maria Lindqvist";

TextMessage message() {
  return TextMessage(123456, kText, kName, kConversation, {}, {}, {}, 17, {}, {},
                     std::make_unique<TextMessageContext>(TextMessageContextType::Quote, kQuote),
                     TextMessage::ConversationType::OneToOneChat, {}, {});
}

comparison::TextMessage comparedMessage() {
  comparison::TextMessage message;
  message.set_messageid(123456);
  message.set_message(kText);
  message.set_displayname(kName);
  message.set_convid(kConversation);
  message.set_sequence(17);
  message.mutable_context()->set_type(TextMessageContextType::Quote);
  message.mutable_context()->set_content(kQuote);
  message.set_conversationtype(TextMessage::ConversationType::OneToOneChat);
  return message;
}

void Write(benchmark::State& state) {
  const TextMessage text = message();
  std::string bytes;
  for (auto _ : state) {
    bytes.clear();
    text.write(bytes);
    benchmark::DoNotOptimize(bytes.data());
  }
}
BENCHMARK(Write);

void WriteProtocolBuffers(benchmark::State& state) {
  const comparison::TextMessage text = comparedMessage();
  std::string bytes;
  for (auto _ : state) {
    bytes.clear();
    text.AppendToString(&bytes);
    benchmark::DoNotOptimize(bytes.data());
  }
}
BENCHMARK(WriteProtocolBuffers);

void Read(benchmark::State& state) {
  std::string bytes;
  message().write(bytes);
  const auto* const begin = reinterpret_cast<const std::uint8_t*>(bytes.data());
  for (auto _ : state) {
    const std::uint8_t* pos = begin;
    const TextMessage text(pos, begin + bytes.size());
    benchmark::DoNotOptimize(text.message.data());
  }
}
BENCHMARK(Read);

void ReadProtocolBuffers(benchmark::State& state) {
  const std::string bytes = comparedMessage().SerializeAsString();
  for (auto _ : state) {
    comparison::TextMessage text;
    text.ParseFromString(bytes);
    benchmark::DoNotOptimize(text.message().data());
  }
}
BENCHMARK(ReadProtocolBuffers);

}  // namespace
