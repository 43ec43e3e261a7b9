/*
 * Protects chats by sending JSON requests to the phones and waiting for the userKeyExchange
 * elements that they show. One phone offers keys; the other waits to be asked and then enters the
 * same passphrase. Each phone has its own id for the exchange, so an id goes back to the phone
 * that gave it.
 */
#include "testing/protected_world.h"

namespace testing_support {

constexpr auto exchanges = "userKeyExchange";

void startProtected(World& world, World::Phones phones, std::uint32_t capabilities) {
  for (Phone& phone : phones) phone.options.capabilities = capabilities;
  world.startAsContacts(phones);
}

std::string offerKeys(Phone& phone, const server::Account& peer, const std::string& passphrase) {
  const std::string user = phone.element("pinToUser", fill(R"({"pin":"$"})", peer.pin))["userUri"];
  // An empty passphrase sets isAutoPassphrase to true; "open sesame" sets it to false.
  phone.say(R"({"requestListAdd":{"type":"userKeyExchange","elements":[)"
            R"({"userUri":"$","password":"$","address":"","isAutoPassphrase":$}]}})",
            user, passphrase, passphrase.empty());
  return phone.seesIn(exchanges, R"({"state":"Initiated","userUri":"$"})", user)["id"];
}

std::string askedForPassphrase(Phone& phone) {
  return phone.seesIn(exchanges, R"({"state":"Authenticate"})")["id"];
}

void enterPassphrase(Phone& phone, const std::string& exchangeId, const std::string& passphrase) {
  phone.say(
      R"({"requestListChange":{"type":"userKeyExchange","elements":[{"id":"$","password":"$"}]}})",
      exchangeId, passphrase);
}

void exchangeKeys(Phone& initiator, Phone& responder) {
  const auto offered = offerKeys(initiator, responder, "open sesame");
  const auto asked = askedForPassphrase(responder);
  enterPassphrase(responder, asked, "open sesame");
  // Each phone reports success under its own id, so both are awaited.
  responder.seesIn(exchanges, R"({"id":"$","state":"Success"})", asked);
  initiator.seesIn(exchanges, R"({"id":"$","state":"Success"})", offered);
}

}  // namespace testing_support
