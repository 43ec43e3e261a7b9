#include "runtime/text/base64.h"
#include "runtime/text/files.h"
#include "runtime/text/hex.h"
#include "runtime/text/uri.h"
#include "runtime/text/utf.h"
#include "runtime/unbuilt.h"
namespace yul::string {
using std::size_t;
using std::string;
using std::string_view;
bool base64::encode(Variant, string&, string_view, size_t, size_t) {
  unbuilt("yul::string::base64::encode");
}
bool base64::decode(Variant, string&, string_view, size_t, size_t) {
  unbuilt("yul::string::base64::decode");
}
void uri::encode(string&, string_view, size_t, size_t) { unbuilt("yul::string::uri::encode"); }
string uri::encode(string_view, size_t, size_t) { unbuilt("yul::string::uri::encode"); }
void uri::decode(string&, string_view, size_t, size_t) { unbuilt("yul::string::uri::decode"); }
std::ostream& operator<<(std::ostream&, const Hex&) { unbuilt("yul::string::Hex"); }
void hex::encode(string&, const void*, size_t, bool) { unbuilt("yul::string::hex::encode"); }
std::int32_t utf8::decodeNext(string_view, size_t&) { unbuilt("yul::string::utf8::decodeNext"); }
void utf8::append(string&, char32_t) { unbuilt("yul::string::utf8::append"); }
const char* utf8::advance(const char*, const char*, size_t) {
  unbuilt("yul::string::utf8::advance");
}
void utf8::truncate(string&, size_t) { unbuilt("yul::string::utf8::truncate"); }
void utf8::assignPrefix(string&, string_view, size_t) {
  unbuilt("yul::string::utf8::assignPrefix");
}
bool utf16::toUtf8(string&, string_view, size_t, size_t, bool) {
  unbuilt("yul::string::utf16::toUtf8");
}
void utf16::fromUtf8(string&, string_view, size_t, size_t, bool) {
  unbuilt("yul::string::utf16::fromUtf8");
}
void iso8859::fromUtf8(string&, string_view, size_t, size_t) {
  unbuilt("yul::string::iso8859::fromUtf8");
}
void windows1252::toUtf8(string&, string_view) { unbuilt("yul::string::windows1252::toUtf8"); }
bool readFile(const string&, string&) { unbuilt("yul::string::readFile"); }
bool readAll(const os::File&, string&) { unbuilt("yul::string::readAll"); }
bool readExactly(const os::File&, string&, size_t) { unbuilt("yul::string::readExactly"); }
bool writeFile(const string&, string_view, mode_t) { unbuilt("yul::string::writeFile"); }
}  // namespace yul::string
