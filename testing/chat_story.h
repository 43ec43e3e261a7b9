#pragma once

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <set>

#include "programs/server/services/messaging/messaging.h"
#include "protocol/chats/text_message.h"
#include "runtime/io/descriptor.h"
#include "testing/story.h"

namespace testing_support {

// A story with chats in it. Chats are named by their URI on the phone at hand.
struct ChatStory : Story {
  using Texts = std::vector<std::string>;
  using Type = yul::yul_im::Message;

  // Writes a text, and answers its id. `more` is further members of the request.
  static std::string write(Phone& phone, const std::string& chat, const std::string& text,
                           const std::string& more = {}) {
    phone.say(R"({"textMessage":{"to":["$"],"text":"$"$}})", chat, text,
              Raw{more.empty() ? "" : ',' + more});
    return phone.seesIn("message", R"({"incoming":false,"conv":"$","message":"$"})", nameOf(chat),
                        more.find("ephemeral") == more.npos ? text : " ")["id"];
  }
  static Json gets(Phone& phone, const std::string& text) {
    return phone.seesIn("message", R"({"incoming":true,"message":"$"})", text);
  }
  static Json reaches(Phone& phone, const std::string& id, const char* status) {
    return phone.seesIn("message", R"({"id":"$","status":"$","statusIsPartial":false})", id,
                        status);
  }
  static void read(Phone& phone, const Json& message) {
    phone.say(R"({"messageStatus":{"conversationUri":"$","id":"$","status":"Read"}})",
              chatOf(message), message["id"]);
  }
  static void stop(Phone& phone, const std::string& chat, const char* action = "Remove") {
    phone.say(R"({"stopConversation":{"conversationUri":"$","action":"$"}})", chat, action);
  }

  // A chat on both sides, with the text "hello" in it.
  struct Chat {
    std::string own, other;
  };
  Chat talk(Phone& phone, Phone& other) {
    const std::string chat = startChat(phone, other);
    reaches(phone, write(phone, chat, "hello"), "Delivered");
    return {chat, chatOf(gets(other, "hello"))};
  }

  static std::string nameOf(const std::string& chat) { return chat.substr(chat.rfind('/') + 1); }
  static std::string chatOf(const Json& message) {
    return "kmxpim://conversation/" + message["conv"].str();
  }
  static std::string externalIdOf(Phone& phone, const std::string& chat) {
    return phone.sql("select ExternalId from Conversations where UriId = '" + nameOf(chat) + "'")
        .at(0);
  }
  static std::string userOf(Phone& phone, const server::Account& account) {
    return phone.element("pinToUser", fill(R"({"pin":"$"})", account.pin))["userUri"];
  }
  // Of all chats, as they were stored.
  static Texts contents(Phone& phone) {
    return phone.sql("select Content from TextMessages order by TextMessageId");
  }
  // The tables in which the words stand.
  static Texts tablesWith(Phone& phone, const std::string& words) {
    std::string everything;
    for (const auto& table : phone.sql("select name from sqlite_master where type = 'table'")) {
      everything += "select '" + table + "', * from " + table + ';';
    }
    std::set<std::string> tables;
    for (const auto& row : phone.sql(everything)) {
      if (row.find(words) != row.npos) tables.insert(row.substr(0, row.find('|')));
    }
    return {tables.begin(), tables.end()};
  }

  // Has a phone take a message as if another had sent it, and waits until it has.
  void inject(Phone& to, const yul::yul_im::MessageTle& message, const server::Account& from) {
    const auto line = "Received YUL_IM " + std::string(message.name()) + " from " + from.pin;
    std::size_t times = 1;
    const std::string log = to.log();
    for (auto at = log.find(line); at != log.npos; at = log.find(line, at + 1)) ++times;
    server.use<server::Messaging>()->send(to.pin, message, from);
    to.awaitLog(line, times);
    to.settle();
  }
  static yul::yul_im::TextMessage wireText(std::int32_t id, const std::string& text,
                                           const std::optional<std::string>& convId) {
    return {id, text, "Somebody", convId, {}, {}, {}, id, {}, {}, nullptr, {}, {}, nullptr};
  }
  server::Packet awaitSent(const Phone& from, Type::type type, std::size_t nth = 1) {
    return server.awaitPacket(
        [&](const server::Packet& p) { return p.from == from.pin && server::carries(p, type); },
        nth);
  }
  // What another component of the handset asks of the core.
  static void tell(const Phone& phone, const std::string& json) {
    const auto core = std::filesystem::directory_iterator(phone.home() / "publish")->path();
    const std::string datagram =
        core.filename().string() + '\0' + "dialler" + '\0' + "internal" + '\0' + json;
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    core.string().copy(address.sun_path, sizeof address.sun_path - 1);
    const yul::io::SocketDescriptor socket(::socket(AF_UNIX, SOCK_DGRAM, 0));
    ASSERT_GT(::sendto(socket.descriptor(), datagram.data(), datagram.size(), 0,
                       reinterpret_cast<sockaddr*>(&address), sizeof address),
              0);
  }
  // Stops a phone, changes its database, and starts it again.
  static void restartWith(Phone& phone, const std::string& statement) {
    phone.stop();
    phone.sql(statement);
    phone.start();
  }
  // From now on, until server.behave().
  void treat(Type::type type, server::Verdict verdict) {
    server.intercept(verdict, server::carrying(type));
  }
};

}  // namespace testing_support
