// Nonsense for running cores that have contacts, chats, groups and a channel, in the middle of a
// busy day. They must go on answering, and end well under the sanitizers.
//
// By hand: KMX_MINUTES=20 KMX_SEED=1000 hostile_input_test --gtest_filter='*Relay'
#include <gmock/gmock.h>

#include <fstream>
#include <regex>
#include <thread>

#include "programs/server/services/messaging/key_nego_server.h"
#include "protocol/packet.h"
#include "runtime/text/files.h"
#include "testing/day/day.h"
#include "testing/day/secrets.h"
#include "testing/day/stranger.h"
#include "testing/day/vandal.h"

using namespace testing_support;

namespace {

namespace fs = std::filesystem;
using platform::relay::Message;

// The names in the tables of the documentation, which are those that the dispatchers take.
struct Interface {
  Interface() {
    const std::regex name(R"(`(\w+)`)");
    for (const auto& [engine, page] :
         {std::pair(0, "core.md"), {0, "channels.md"}, {1, "groups.md"}, {2, "ads.md"}}) {
      std::ifstream file(sourceFolder() / "docs/interface" / page);
      std::string section;
      for (std::string line; std::getline(file, line);) {
        if (line.starts_with("## ")) section = line.substr(3);
        if (!line.starts_with("| `")) continue;
        const auto cellEnd = line.begin() + line.find('|', 1);
        for (std::sregex_iterator each(line.begin(), cellEnd, name), end; each != end; ++each) {
          names[section].emplace_back(engine, each->str(1));
        }
      }
    }
  }

  std::map<std::string, std::vector<std::pair<int, std::string>>> names;  // by section
};

// A day on which Ann, who has ads and a channel, and Bob, who protects his chats, are attacked.
struct BadDay : Day {
  explicit BadDay(unsigned seed) : Day(seed) {
    if (seed % 2 == 0) bob.options.settings.core["logThreshold"] = "8";  // prints what he is sent
  }

  Phone& victim() { return dice.onceIn(3) ? bob : ann; }
  bool hasWiped() {
    return std::ranges::any_of(
        phones, [](Phone* phone) { return phone->log().find("Wiping all data") != npos; });
  }

  using Request = std::pair<int, std::string>;  // to an engine

  Request aDeed(Phone& phone) {
    for (;;) {
      const Deed& deed = dice.oneOf(deeds);
      if (const auto message = word(phone, deed)) return {deed.engine, *message};
    }
  }
  // Another identity ends the day.
  static bool changesIdentity(const Request& request) {
    return request.second.starts_with(R"({"qaidCredentials")");
  }

  static constexpr auto npos = std::string::npos;
  Vandal vandal{dice, {words, passphrase}};
  int inputs = 0;
};

// Phones wear out, so a long run takes new ones now and then; and when one is told to wipe itself.
template <class Attack>
void suffer(int usualSteps) {
  constexpr int stepsOfADay = 2000;
  const Stint stint;
  int step = 0, inputs = 0, days = 0;
  while (stint.goesOn(step, usualSteps) && !testing::Test::HasFailure()) {
    Attack day(firstSeed() + days++);
    try {
      for (const int last = step + stepsOfADay; step < last && stint.goesOn(step, usualSteps);) {
        ++step;
        day.strike();
        if (day.dice.onceIn(3)) day.doSomething(day.anybody());
        day.goOn();
      }
      for (Phone* phone : day.phones) {
        phone->settle();
        phone->restart();  // with all that it has stored
        phone->settle();
      }
    } catch (const std::runtime_error&) {
      if (!day.hasWiped()) throw;
      std::cout << "A phone has wiped itself" << std::endl;
    }
    inputs += day.inputs;
  }
  std::cout << inputs << " hostile inputs on " << days << " days" << std::endl;
}

class FromTheScreens : public BadDay {
 public:
  explicit FromTheScreens(unsigned seed) : BadDay(seed) {
    if (seed % 2) ann.options.settings.core["logThreshold"] = "8";
    dawn();
  }
  // A complaint about a request doesn't quote the words in it.
  ~FromTheScreens() {
    for (Phone* phone : phones) EXPECT_EQ(Secrets(*this).linesWithOne(*phone), "");
  }

  void strike() {
    Phone& phone = victim();
    const Request request = dice.onceIn(3) ? aboutAList(phone) : aDeed(phone);
    if (changesIdentity(request) && !dice.onceIn(20)) return;
    const auto& [engine, proper] = request;
    Screen& screen = screenOf(phone, dice.onceIn(100) ? dice.below(3) : engine);
    for (auto times = 1 + dice.below(3); times--; ++inputs) {
      screen.say("$", Raw{vandal.json(proper)});
    }
    if (dice.onceIn(2)) screen.say("$", Raw{proper});
  }

 private:
  // Any operation on any list, with an element that was shown as its key, criteria or new value.
  Request aboutAList(Phone& phone) {
    const bool isGlobal = dice.onceIn(8);
    const auto& [engine, name] = dice.oneOf(interface_.names.at(isGlobal ? "Globals" : "Lists"));
    const std::string type = isGlobal ? "global" : name;
    const auto& shown = seenOn(phone, engine).byType[type];
    std::string id = engine == 1 ? *word(phone, {0, 1, "kgxpim://group/<1|2>"}) : "";
    std::string element = R"({"id":"1","uri":"kmxpim://user/id/1"})";
    if (isGlobal && dice.onceIn(2)) {
      element = fill(R"({"name":"$","value":true})", name);
    } else if (!shown.empty()) {
      const auto& one = dice.oneOf(shown);
      id = one.listId, element = one.json();
    }
    constexpr const char* operations[] = {"ListAll",      "ListElements", "ListElements",
                                          "ListMatching", "ListAdd",      "ListChange",
                                          "ListChange",   "ListRemove",   "SparseElements"};
    const std::string operation = dice.oneOf(operations);
    const char* const form = operation == "ListMatching" ? R"("criteria":$)" : R"("elements":[$])";
    return {engine,
            fill(R"({"request$":{"type":"$",$$}})", operation, type,
                 Raw{id.empty() ? "" : fill(R"("id":"$",)", id)}, Raw{fill(form, Raw{element})})};
  }

  const Interface interface_;
};

// Stands in the relay: spoilt copies of what is on its way arrive before it or after it, and old
// messages come again, from anybody.
class FromTheRelay : public BadDay {
 public:
  explicit FromTheRelay(unsigned seed) : BadDay(seed) {
    ann.options.policies = true;
    server.intercept([this](const server::Packet& packet) { return onPacket(packet); });
    server.divert([this](const auto& to, const auto& message) { return onAnswer(to, message); });
    dawn();
    server.beForgetful();
    learnWhatNoDayBrings();
    const std::lock_guard lock(mutex_);
    withholds_ = true;
  }
  ~FromTheRelay() { server.behave(); }

  void strike() {
    for (const auto& [to, message, isWithheld] : takeTraffic()) {
      auto& kept = samples_[kindOf(message)];
      kept.push_front({to, message});
      if (kept.size() > 8) kept.pop_back();
      if (to != cat.pin && (isWithheld || dice.onceIn(to == dan.pin ? 3 : 8))) forge(to, message);
      if (isWithheld) server.deliver(to, message);
    }
    // Groups have one content type for all their records.
    const bool isOfGroups = dice.onceIn(5) && samples_.contains("KGXD");
    const Letter& sample = dice.oneOf(isOfGroups ? samples_["KGXD"] : dice.oneOf(samples_).second);
    forge(sample.to.empty() || sample.to == cat.pin ? victim().pin : sample.to, sample.message);
    if (dice.onceIn(3)) doSomething(anybody());
    if (dice.onceIn(25)) catchUp(ann), catchUp(bob);
    if (dice.onceIn(10)) setUpDan();
  }

 private:
  struct Letter {
    std::string to;
    Message message;
    bool isWithheld = false;
  };

  static std::string kindOf(const Message& message) {
    const std::string& type = message.contentType;
    if (message.data.starts_with('{')) return type + message.data.substr(0, 14);
    if (type != "YUL_IM") return type;
    return type + char(*yul::yul_im::Deserializer(message.data).begin);
  }

  std::optional<server::Verdict> onPacket(const server::Packet& packet) {
    if (packet.isForServer()) return {};
    const std::lock_guard lock(mutex_);
    const bool isWithheld = withholds_ && packet.serial % 4 == 0;
    for (const auto& to :
         packet.destinations.empty() ? std::vector{packet.to} : packet.destinations) {
      traffic_.push_back(
          {to, {0, packet.from, "", packet.id, packet.contentType, packet.data}, isWithheld});
    }
    return isWithheld ? std::optional(server::Verdict{server::Fate::Lose}) : std::nullopt;
  }

  bool onAnswer(const std::string& to, const Message& message) {
    if (std::this_thread::get_id() == own_) return false;
    const std::lock_guard lock(mutex_);
    return traffic_.emplace_back(Letter{to, message, withholds_ && message.id % 2}).isWithheld;
  }

  std::vector<Letter> takeTraffic() {
    const std::lock_guard lock(mutex_);
    return std::exchange(traffic_, {});
  }

  void learnWhatNoDayBrings() {
    const auto learn = [&](const char* from, const char* type, const std::string& data) {
      const Message message{.from = from, .contentType = type, .data = data};
      samples_[kindOf(message)].push_back({"", message});
    };
    for (const char* corpus :
         {"protocol/packet_fuzz.corpus", "channels/stories/channels_fuzz.corpus"}) {
      for (const auto& file : fs::directory_iterator(sourceFolder() / corpus)) {
        std::string bytes;
        yul::string::readFile(file.path(), bytes);
        if (bytes.starts_with("push\n")) learn(service, "CH_DATA", bytes.substr(5));
        if (!bytes.starts_with('\x10')) continue;
        for (const char* from : {service, cat.pin.c_str()}) learn(from, "YUL_IM", bytes);
      }
    }
    static const server::KeyNegoServer negotiator;
    learn(service, "KEYNEGO", negotiator.serx(std::time(nullptr)));
    learn(service, "AD_DATA", R"({"adTermination":{"id":"p1"}})");
    learn(service, "A2P", server::fill(systemMessage, "news", "1"));
    learn(service, "OUTERCIRCLE", R"({"content":{"outerCircleNotification":{}}})");
    learn(service, "ZDRS", R"({"content":{"intersectNotification":{"transactionId":"t","services":[
            {"serviceName":"protected.policy.invalid","serviceId":"1001","status":"inactive",
             "attributes":{"ENTITLEMENT_ATTRIBUTES":"{\"messageexpiry.policy.invalid\":\"60\"}"}}]}}})");
    learn(service, "UNKNOWN", "x");
  }

  // Mostly in the name of its true sender; else of a contact and member, a stranger, the victim
  // itself or the server.
  void forge(const std::string& to, Message message) {
    if (dice.onceIn(5)) message.from = dice.oneOf(senders);
    message.qualifier = message.from == service && !dice.onceIn(10) ? "srv1" : "";
    message.id = ++lastId_;
    if (dice.onceIn(20)) message.timestamp = dice.oneOf(std::array{1, -1, INT32_MAX});
    for (auto times = dice.oneOf(std::array{0, 1, 1, 1, 1, 2, 3}); times--;) {
      message.data = message.contentType == "YUL_IM" ? vandal.packet(message.data)
                                                     : vandal.bytes(message.data);
    }
    server.deliver(to, std::move(message));
    ++inputs;
  }

  // Some answers of the server count only on a new phone. Dan's is new again and again.
  void setUpDan() {
    if (attempts_++ % 25 == 0) {
      dan.stop();
      dan.wipe();
      dan.start();
    }
    dan.say(R"({"qaidCredentials":{"ecoId":"$","pin":"$"}})", dan.ecoId, dan.pin);
    dan.say(R"({"setupSkip":{}})");
    dan.pass();
  }

  // Until it has dealt with all that came before.
  void catchUp(Phone& phone) {
    const std::string id = std::to_string(++lastId_);
    server.push(phone.pin, "A2P", server::fill(systemMessage, "mark", id));
    phone.seesIn("systemMessage", R"({"body":"$"})", id);
  }

  static constexpr char service[] = "KMX_P2P";
  static constexpr const char* senders[] = {"2a000001", "2b000002", "2c000003", "2d000004",
                                            service};
  static constexpr char systemMessage[] =
      R"({"content":{"systemMessage":{"source":"$","message":{"title":"t","body":"$"}}},"id":"1"})";

  const std::thread::id own_ = std::this_thread::get_id();
  std::map<std::string, std::deque<Letter>> samples_;  // the newest of each kind
  std::uint32_t lastId_ = 1 << 30, attempts_ = 0;
  std::mutex mutex_;  // over these, which the server's threads fill
  std::vector<Letter> traffic_;
  bool withholds_ = false;
};

// Stands in the web services: their answers come changed, cut, without an end, as something else,
// or lead to a stranger, who must get no token.
class FromTheServices : public BadDay {
 public:
  explicit FromTheServices(unsigned seed) : BadDay(seed), spoilersDice_(seed) {
    ann.options.policies = true;
    dawn();
    server.beForgetful();
    server.spoil([this](const auto&, server::Reply& reply) {
      if (spoilersDice_.onceIn(2)) spoil(reply);
    });
  }
  ~FromTheServices() { server.behave(); }

  void strike() {
    static const std::regex online(
        "hannel|Ad|vatar|VanityPin|Goods|artnerApp|StickerPacks|Directory|OrgInfo|requestPin|"
        "fileTransferSend|groupPicture");
    Phone& phone = anybody();
    for (int asked = 0; asked < 3;) {
      const Request request = aDeed(phone);
      if (!std::regex_search(request.second, online) || changesIdentity(request)) continue;
      screenOf(phone, request.first).say("$", Raw{request.second});
      ++asked;
    }
    if (dice.onceIn(4)) phone.pass();
    if (dice.onceIn(10)) {
      server.push(phone.pin, "OUTERCIRCLE", R"({"content":{"outerCircleNotification":{}}})");
    }
    inputs = spoilt_;
  }

 private:
  using Then = server::HttpServer::Then;

  // On the server's threads, under its lock.
  void spoil(server::Reply& reply) {
    ++spoilt_;
    const std::string length = std::to_string(reply.body.size());
    switch (spoilersDice_.below(16)) {
      case 0:
        reply.status = spoilersDice_.oneOf(std::array{200, 201, 204, 206, 302, 304, 400, 401, 403,
                                                      404, 409, 410, 429, 500, 503, 999});
        break;
      case 1:
        reply.headers = {"Content-Type: text/html"};
        reply.body = "<html><body>Please log in to this network</body></html>";
        break;
      case 2:
        reply.status = spoilersDice_.oneOf(std::array{301, 302, 303, 307, 308});
        reply.headers.push_back(
            "Location: " +
            spoilersDice_.oneOf(std::array{stranger_.url("/"), server.url("/profile/"),
                                           std::string("/"), std::string("file:///etc/passwd"),
                                           std::string("http://"), std::string("ftp://a")}));
        break;
      case 3:
        reply.raw = "HTTP/1.1 200 OK\r\nContent-Length: " + length + "\r\n\r\n" +
                    reply.body.substr(0, reply.body.size() / 2);
        reply.then = Then::Close;
        break;
      case 4:
        reply.raw = "HTTP/1.1 200 OK\r\n\r\n" + endless(reply.body);
        reply.then = Then::Close;
        break;
      case 5:
        reply.raw = spoilersVandal_.bytes("HTTP/1.1 200 OK\r\nContent-Length: " + length +
                                          "\r\n\r\n" + reply.body);
        reply.then = Then::Close;
        break;
      case 6:
        for (std::string& header : reply.headers) {
          header = header.substr(0, header.find(':') + 1) + spoilersVandal_.bytes(header);
          std::erase_if(header, [](unsigned char c) { return c < ' '; });
        }
        break;
      default:
        reply.body = spoilersVandal_.bytes(reply.body);
    }
  }

  // More than any client takes: what the answer begins with, again and again.
  std::string endless(const std::string& body) {
    constexpr std::size_t size = 8 << 20;
    const std::string piece = body.empty() ? "[" : body.substr(0, 1 + spoilersDice_.below(100));
    std::string text;
    text.reserve(size + piece.size());
    while (text.size() < size) text += piece;
    return text;
  }

  Dice spoilersDice_;
  Vandal spoilersVandal_{spoilersDice_, {words, passphrase}};
  std::atomic<int> spoilt_ = 0;
  // The service of channels may move to another host, and its token goes along.
  const server::HttpServer stranger_{[](const server::HttpServer::Request& request) {
    const std::regex secret("auth|token|urn:qaid|digest", std::regex::icase);
    const bool isOfChannels = request.headers.get("X-QAID-Token").find(":kmxchannels-") != npos;
    for (const auto& [name, value] : request.headers) {
      EXPECT_TRUE(isOfChannels || !std::regex_search(name + value, secret)) << name << value;
    }
    return server::Reply{.body = "{}"};
  }};
};

TEST(HostileInput, KnowsEveryRequest) {
  Day day(1);
  std::set<std::pair<int, std::string>> known;
  for (const auto& [weight, engine, form] : day.deeds) {
    const Day::Deed name{weight, engine, form.substr(2, form.find('"', 2) - 2)};
    for (int i = 0; i < (name.form.find('<') == name.form.npos ? 1 : 60); ++i) {
      known.emplace(engine, *day.word(day.ann, name));
    }
  }
  const Interface interface;
  for (const auto& request : interface.names.at("Requests")) {
    EXPECT_TRUE(request.second.starts_with("requestList") || known.contains(request))
        << request.second << " is missing in deeds.txt";
  }
}

TEST(HostileInput, FromAStranger) {
  const Stint stint;
  Stranger world(firstSeed());
  double longest = 0;
  for (std::size_t step = 0; stint.goesOn(step, 3 * world.kinds()); ++step) {
    constexpr std::size_t counts[] = {1, 16, 60000};
    SCOPED_TRACE(step);
    longest =
        std::max(longest, world.strike(world.packet(step / 3 % world.kinds(), counts[step % 3])));
  }
  world.end();
  std::cout << "At most " << longest << " s without an answer" << std::endl;
}

TEST(HostileInput, FromTheUserInterface) { suffer<FromTheScreens>(400); }

TEST(HostileInput, FromTheRelay) { suffer<FromTheRelay>(400); }

TEST(HostileInput, FromTheServices) { suffer<FromTheServices>(100); }

}  // namespace
