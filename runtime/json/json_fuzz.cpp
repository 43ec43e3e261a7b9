// Any text either fails to parse, or comes out the same once it is written and read again, and
// passes the stream parser as well, wherever that one's pieces end.
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <optional>
#include <string>

#include "runtime/json/reader.h"
#include "runtime/json/stream.h"

using namespace yul::json::parser;

namespace {

std::string written(const Place& place) {
  std::string text;
  place.write(text);
  return text;
}

// Visits the whole tree to exercise the conversions. A value that doesn't convert is fine; an
// exception of another kind gets out and counts as a finding.
void readAll(const Node& node) {
  if (node.isObject()) {
    for (const auto& [key, value] : node.asObject()) readAll(value);
  } else if (node.isArray()) {
    for (const Node& element : node.asArray()) readAll(element);
  } else {
    try {
      const Value value = node.asValue();
      value.kind() == Kind::String ? value.asFromString<int64_t>() : value.as<double>();
    } catch (const access_exception&) {
    }
  }
}

template <class Root>
void stream(std::string_view text, std::size_t pieceSize) {
  StreamDriver driver(std::make_unique<Root>(driver));
  // The last piece, up to pieceSize long, is left for the call that announces the end.
  for (; text.size() > pieceSize; text.remove_prefix(pieceSize)) {
    driver.feed(text.substr(0, pieceSize), false);
  }
  driver.feed(text, true);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, std::size_t size) {
  if (!size) return 0;
  // The first byte picks pieces of 1 to 256 bytes; a size of 0 would keep stream() from advancing.
  const std::size_t pieceSize = data[0] + 1;
  const std::string_view text(reinterpret_cast<const char*>(data + 1), size - 1);
  std::optional<Node> node;
  try {
    node = parse(text);
  } catch (const invalid_json&) {
    // The stream parser may accept or reject such a text, but must not fail in another way.
    try {
      stream<StreamArrayParser>(text, pieceSize);
    } catch (const invalid_json&) {
    }
    return 0;
  }
  readAll(*node);
  const std::string once = written(*node);
  // Compares two written forms, not the input, whose spacing and escapes may differ.
  if (written(parse(once)) != once) std::abort();
  // Nothing is caught here: a text that parse() took must pass in pieces too.
  if (node->isObject()) stream<StreamObjectParser>(text, pieceSize);
  if (node->isArray()) stream<StreamArrayParser>(text, pieceSize);
  return 0;
}
