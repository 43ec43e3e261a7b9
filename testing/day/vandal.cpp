#include "testing/day/vandal.h"

#include <algorithm>
#include <vector>

#include "protocol/bits.h"
#include "protocol/packet.h"

namespace testing_support {
namespace {

using server::Json;

// clang-format off
constexpr const char* oddValues[] = {
    "null", "true", "false", "[]", "[{}]", "[null]", R"(["x",""])", "{}", "1e400", "0.5", R"("")",
    R"(" ")", R"("../../x")", R"("\u0000%s'\"\\\n")", R"("\ud83d\ude00\u202e_%")", R"("a/b-c~d;e f")",
    R"("kmxpim://user/id/0")", R"("kmxpim://user/id/999")", R"("kmxpim://user/pin/2a000001")",
    R"("kmxpim://conversation/")", R"("kmxpim://channel/id/1")", R"("kgxpim://group/0")",
    R"("2a000001")", R"("2b000002")"};
constexpr const char* oddNumbers[] = {
    "0", "1", "2", "3", "7", "-1", "255", "65536", "2147483647", "-2147483648", "4294967295",
    "4294967296", "253402300800", "9223372036854775807", "-9223372036854775808",
    "18446744073709551615", "99999999999999999999"};
// clang-format on

int countValues(const Json& value) {
  int count = 1;
  if (value.node().isArray()) {
    for (const Json& item : value.items()) count += countValues(item);
  } else if (value.node().isObject()) {
    for (const auto& member : value.node().asObject()) count += countValues(Json(member.value));
  }
  return count;
}

// A field has its length before its tag; a frame, and an element of the groups' protocols, has a
// variable one behind it.
enum class Framing { Field, Frame };
struct Part {
  std::uint8_t tag;
  std::string content;
};

// None unless the bytes are just such parts.
std::vector<Part> partsOf(const std::string& bytes, Framing framing) {
  std::vector<Part> parts;
  for (std::size_t at = 0; at < bytes.size();) {
    const auto next = [&] { return ++at <= bytes.size() ? std::uint8_t(bytes[at - 1]) : 0; };
    std::size_t length = 0;
    std::uint8_t tag = next();
    if (framing == Framing::Field) {
      length = tag << 8 | next();
      tag = next();
    } else {
      for (int byte = 0x80; byte & 0x80 && length < bytes.size();) {
        length = length << 7 | ((byte = next()) & 0x7f);
      }
    }
    if (at + length > bytes.size()) return {};
    parts.push_back({tag, bytes.substr(at, length)});
    at += length;
  }
  return parts;
}

std::string bytesOf(const std::vector<Part>& parts, Framing framing) {
  std::string bytes;
  for (const auto& [tag, content] : parts) {
    if (framing == Framing::Field) yul::bits::write(std::uint16_t(content.size()), bytes);
    bytes += char(tag);
    if (framing == Framing::Frame) yul::bits::writeVarint64(content.size(), bytes);
    bytes += content;
  }
  return bytes;
}

}  // namespace

std::string Vandal::json(const std::string& text) try {
  if (dice_.onceIn(40)) return text.substr(0, dice_.below(text.size()));
  const Json whole(text);
  int countdown = dice_.below(countValues(whole));
  std::string out;
  prv_write(whole, countdown, out);
  return dice_.onceIn(4) && !out.empty() ? json(out) : out;
} catch (const yul::json::parser::exception&) {
  return text;
}

// The value at which the countdown ends is changed, or left out.
void Vandal::prv_write(const Json& value, int& countdown, std::string& out) {
  if (countdown-- == 0) return void(out += prv_otherValue(value));
  if (value.node().isValue()) return value.node().write(out);
  const bool isArray = value.node().isArray();
  std::string inside;
  const auto add = [&](const std::string& name, const Json& inner) {
    if (countdown == 0 && dice_.onceIn(5)) return void(--countdown);
    inside += (inside.empty() ? "" : ",") + name;
    prv_write(inner, countdown, inside);
  };
  if (isArray) {
    for (const Json& item : value.items()) add("", item);
  } else {
    for (const auto& [key, inner] : value.node().asObject()) {
      add(server::fill(R"("$":)", key), Json(inner));
    }
  }
  out += isArray ? '[' + inside + ']' : '{' + inside + '}';
}

std::string Vandal::prv_otherValue(const Json& value) {
  std::string old;
  value.node().write(old);
  const std::string text = value, met = prv_trade(values_, old);
  const auto quoted = [](const std::string& text) { return server::fill(R"("$")", text); };
  if (dice_.onceIn(4)) return dice_.oneOf(oddValues);
  if (value.node().isArray() && old != "[]") {  // many of the same
    std::string items = old.substr(1, old.size() - 2);
    for (auto times = 1 + dice_.below(3); times--;) items += ',' + items;
    return '[' + items + ']';
  }
  if (old == "true" || old == "false") return old == "true" ? "false" : "true";
  if (!text.empty() && text.find_first_not_of("-.0123456789") == text.npos) {
    return old == text ? dice_.oneOf(oddNumbers) : quoted(dice_.oneOf(oddNumbers));
  }
  if (old == text || text.starts_with('/') || dice_.onceIn(2)) return met;
  if (text.starts_with('{')) return quoted(json(text));
  if (dice_.onceIn(4)) return quoted(text + std::string(1 << (6 + dice_.below(11)), 'w'));
  const std::string scribbled = prv_scribble(text);
  return scribbled.starts_with('/') ? met : quoted(scribbled);
}

std::string Vandal::packet(const std::string& whole) try {
  const yul::yul_im::Deserializer parts(whole);
  const std::size_t begin = parts.begin - reinterpret_cast<const std::uint8_t*>(whole.data());
  const std::size_t size = parts.end - parts.begin;
  std::string messages = whole.substr(begin, size), info = whole.substr(begin + size);
  if (dice_.onceIn(10)) {
    info = info.size() < 2 || dice_.onceIn(3) ? "" : '\0' + bytes(info.substr(1));
  } else {
    messages = bytes(messages);
  }
  return whole.substr(0, begin) + messages + info;
} catch (const yul::yul_im::exception&) {
  return prv_scribble(whole);
}

std::string Vandal::bytes(const std::string& old) {
  if (old.starts_with("{\"")) return json(old);
  for (const Framing framing : {Framing::Field, Framing::Frame}) {
    auto parts = partsOf(old, framing);
    if (parts.empty() || dice_.onceIn(25)) continue;
    auto part = parts.begin() + dice_.below(parts.size());
    // The last one tends to hold what the others only announce.
    if (framing == Framing::Frame && dice_.onceIn(2)) part = parts.end() - 1;
    switch (dice_.below(parts.size() == 1 ? 60 : 20)) {
      case 0:
      case 1:
        parts.erase(part);
        break;
      case 2:
        parts.push_back(Part(*part));
        break;
      case 3:
        parts.push_back({std::uint8_t(dice_.below(32) | (part->tag & 0x80)), part->content});
        break;
      case 4:
        part->tag ^= 1 << dice_.below(8);
        break;
      default:
        part->content = bytes(part->content);
    }
    return bytesOf(parts, framing);
  }

  const std::string met = prv_trade(fields_, old);
  if (old.size() > 8 && dice_.onceIn(3)) return met;
  if (old.size() > 8 || old.empty() || dice_.onceIn(3)) return prv_scribble(old);
  std::string number(old.size(), dice_.onceIn(2) ? '\0' : '\xff');
  dice_.onceIn(2) ? number.front() ^= '\x80' : number.back() ^= dice_.below(16);
  return number;
}

std::string Vandal::prv_scribble(std::string bytes) {
  for (auto changes = 1 + dice_.below(2); changes-- && !bytes.empty();) {
    const std::size_t at = dice_.below(bytes.size());
    switch (dice_.below(8)) {
      case 0:
        bytes.resize(at);
        break;
      case 1:
        bytes.insert(at, bytes.substr(dice_.below(bytes.size()), dice_.below(40)));
        break;
      case 2:
        bytes[at] = dice_.oneOf("\x7f\x80\xff\x01/");
        break;
      case 3:
        bytes.back() += 1;  // the next id
        break;
      default:
        bytes[at] ^= 1 << dice_.below(8);
    }
  }
  return bytes;
}

std::string Vandal::prv_trade(std::deque<std::string>& kept, const std::string& value) {
  const auto isIn = [&](const std::string& secret) { return value.find(secret) != value.npos; };
  if (value.size() < 500 && std::ranges::none_of(secrets_, isIn)) kept.push_back(value);
  if (kept.size() > 200) kept.pop_front();
  return dice_.oneOf(kept);
}

}  // namespace testing_support
