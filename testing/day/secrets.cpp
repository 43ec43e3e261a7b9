/*
 * Gathers the secrets that the phones and the server hold at the moment, and looks for them in a
 * phone's log. gather reads databases, the headers of server calls and what the screens have seen,
 * and adds to one set that only grows, so calling it repeatedly keeps values that have since been
 * replaced. linesWithOne turns that set into grep patterns, with the secrets in several encodings.
 */
#include "testing/day/secrets.h"

#include <fcntl.h>

#include <fstream>
#include <sstream>

#include "platform/tokens.h"
#include "programs/server/services/messaging/keys.h"
#include "runtime/io/descriptor.h"
#include "runtime/text/base64.h"
#include "runtime/text/files.h"
#include "runtime/text/hex.h"
#include "testing/child.h"
#include "testing/hex.h"

namespace testing_support {
namespace {

namespace base64 = yul::string::base64;

struct Columns {
  const char* rows;
  std::vector<const char*> names;
};
// By database. The rows go unquoted after "from", so they may carry a where clause.
const std::map<std::string, std::vector<Columns>> stored = {
    {"kmxcore/master.db",
     {{"Profile", {"RegistrationPassword", "EncryptedRegistrationKey", "KeyNegoEncryptionKey"}},
      {"Contacts",
       {"RegistrationPassword", "EncryptedEncryptionKey", "KeyExchangeRequestPrivateKey"}},
      {"Invitations", {"LocalPrivateKey", "EncryptionKey", "AutoAcceptToken"}},
      {"UserKeyExchanges", {"CryptoEncKey", "CryptoHmacKey", "CryptoProofKey"}},
      {"DbKeyStore", {"Value"}},  // of the device, of protected chats and of protected groups
      {"KmxToken", {"Secret"}},
      {"PartnerAppTokens", {"Token"}}}},
    {"kgxgroups/kgxgroups.db",
     {{"GroupInvitations",
       {"SharedSecret", "LocalSpekeKeys", "LocalLegacySpekeKeys", "LocalEncryptionKeys",
        "LocalVerifyingKeys"}},
      {"KGXRecords where Key in ('KeyS', 'KeyE', '.SymmetricKey', '.AdminPassword')", {"Value"}}}}};

// Of a long secret its end is enough, which is no header.
std::vector<std::string> formsOf(std::string secret) {
  if (secret.size() > 24) secret.erase(0, secret.size() - 24);
  std::vector<std::string> forms = {secret};
  for (const bool upperCase : {false, true}) {
    const yul::string::Hex hex{secret.data(), secret.size(), upperCase};
    forms.push_back((std::ostringstream() << hex).str());
  }
  for (const auto variant : {base64::standard, base64::url}) {
    // Base64 turns 3 bytes into 4 characters, so the text depends on where a secret starts, modulo
    // 3. Only whole triples are encoded, since the rest would mix with neighbouring bytes: of 24
    // bytes these are 24, 21 and 21.
    for (std::size_t skipped = 0; skipped < 3;
         ++skipped) {  // wherever it stands in what is encoded
      base64::encode(variant, forms.emplace_back(), secret, skipped,
                     (secret.size() - skipped) / 3 * 3);
    }
  }
  return forms;
}

}  // namespace

Secrets::Secrets(Day& day) : day_(day), all_{Day::words, Day::passphrase} {}

void Secrets::gather() {
  for (Phone* phone : day_.phones) prv_gather(*phone);
  for (const auto& call : day_.server.calls()) {
    const std::string token = call.headers.get("X-QAID-Token");
    if (!token.empty())
      all_.insert({token, platform::tokens::secretOf(token, server::identityKey)});
  }
  day_.server.forget();
}

void Secrets::prv_gather(Phone& phone) {
  all_.insert({phone.options.databaseKey, server::keys::registrationKey(phone.registrationId)});
  for (const auto& [database, tables] : stored) {
    // Asked for in hexadecimal, so that binary values survive as text.
    std::string statements;
    for (const auto& [rows, names] : tables) {
      for (const char* name : names) statements += fill("select hex($) from $;", name, Raw{rows});
    }
    for (const auto& value : phone.sql(statements, database)) all_.insert(fromHex(value));
  }
  for (const auto& code : day_.seenOn(phone, 1).byType["GroupQRCode"]) {
    all_.insert({code.values.at("qrcode"), code.values.at("base64Code")});
  }
  for (const auto& invitation : day_.seenOn(phone, 0).byType["inviteCreated"]) {
    all_.insert(invitation.values.at("invite"));
  }
}

// Thousands of texts in a gigabyte are work for grep.
std::string Secrets::linesWithOne(const Phone& phone) const {
  constexpr std::size_t shortest = 8;  // less turns up by chance
  const TempDir folder;
  std::ofstream patterns(folder / "patterns");
  for (const std::string& secret : all_) {
    // Also drops empty values, whose empty pattern would match every line.
    if (secret.size() < shortest) continue;
    for (const std::string& form : formsOf(secret)) {
      // grep takes each line as a pattern, so a newline would split a raw secret into shorter
      // ones; its other forms remain.
      if (form.find('\n') == form.npos) patterns << form << '\n';
    }
  }
  // Flushes the patterns before grep reads them.
  patterns.close();

  const yul::io::SocketDescriptor found(
      ::open((folder / "found").c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600));
  // Compares bytes, even where the log isn't text, and stops after 20 matching lines.
  Child grep({"grep", "-aF", "-m", "20", "-f", folder / "patterns", phone.home() / "stderr"},
             {{{"LC_ALL", "C"}}, {{1, found.descriptor()}}});
  // Status 1 means that no line matched. A failure is returned as text, so that it isn't taken for
  // an empty result.
  if (const int status = grep.wait(); status != 0 && status != 1) return "grep has failed";
  std::string lines;
  yul::string::readFile(folder / "found", lines);
  return lines;
}

}  // namespace testing_support
