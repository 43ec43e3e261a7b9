#include <fstream>
#include <regex>

#include "testing/day_story.h"

using namespace testing_support;

// Nonsense for a running core that has contacts, chats, a group and a channel. It must go on
// answering, and end well under the sanitizers.
namespace {

namespace fs = std::filesystem;

const fs::path sources = fs::read_symlink("/proc/self/exe").parent_path() / "../..";

constexpr const char* oddValues[] = {"null",
                                     "true",
                                     "0",
                                     "-1",
                                     "1",
                                     "4294967296",
                                     "1e400",
                                     "0.5",
                                     "[]",
                                     "[{}]",
                                     "[null]",
                                     "{}",
                                     R"("")",
                                     R"("0")",
                                     R"("1")",
                                     R"("-1")",
                                     R"("99999999999999999999")",
                                     R"("../../x")",
                                     R"("\u0000%'\ud800")",
                                     R"("kmxpim://user/id/0")",
                                     R"("kgxpim://group/0")",
                                     R"(["x",""])"};

struct HostileInput : Day {
  struct Request {
    int engine;
    std::string name;
    std::vector<std::string> members;
  };

  // All that the documentation knows, but what begins the account anew.
  void readDocumentation() {
    const std::regex row(R"(\| `(\w+)` \|([^|]*)\|.*)"), word(R"([a-z]\w+)");
    for (const auto& [engine, page] :
         {std::pair(0, "core"), {0, "channels"}, {1, "groups"}, {2, "ads"}}) {
      std::ifstream file(sources / "docs/interface" / (page + std::string(".md")));
      std::string section;
      for (std::string line; std::getline(file, line);) {
        std::smatch cells;
        if (line.starts_with("## ")) section = line;
        if (!std::regex_match(line, cells, row)) continue;
        if (section == "## Lists") listTypes[engine].push_back(cells[1]);
        if (section != "## Requests" || cells.str(1).starts_with("setup")) continue;
        if (cells[1] == "qaidCredentials") continue;
        requests.push_back(
            {engine,
             cells[1],
             {std::sregex_token_iterator(cells[2].first, cells[2].second, word), {}}});
      }
    }
  }

  // Often one that fits the member, so that a request gets beyond its first check.
  std::string valueFor(const std::string& member, int engine) {
    static const std::map<std::string, std::string> fitting = {
        {"conversationUri", R"("<chat>")"},   {"to", R"(["<chat>"])"},
        {"userUri", R"("<user>")"},           {"pin", R"("<pin>")"},
        {"channelUri", R"("<channel>")"},     {"postId", R"("<post>")"},
        {"groupUri", R"("<group>")"},         {"conversationMessagesUri", R"("<conversation>")"},
        {"groupListUri", R"("<list>")"},      {"itemId", R"("<item>")"},
        {"messageKey", R"("<groupMessage>")"}};
    if (member == "type" && !listTypes[engine].empty()) return '"' + oneOf(listTypes[engine]) + '"';
    if (member == "elements" && below(4)) {
      return fill(R"([{"uri":$,"id":$}])", Raw{valueFor("", engine)}, Raw{valueFor("", engine)});
    }
    if (engine == 1 && member == "conversationUri") return R"("<conversation>")";
    if (fitting.contains(member) && below(8)) return fitting.at(member);
    if (below(3)) return below(2) ? oneOf(oddValues) : below(2) ? R"("1")" : "true";
    return std::next(fitting.begin(), below(fitting.size()))->second;
  }

  void askAtRandom() {
    const Request& request = oneOf(requests);
    std::string body = R"("cookie":"c")";
    for (const auto& member : request.members) {
      if (below(10)) body += ",\"" + member + "\":" + valueFor(member, request.engine);
    }
    screenOf(ann, request.engine).say(filledIn(ann, "{\"" + request.name + "\":{" + body + "}}"));
  }

  // One of its values becomes odd.
  std::string withOddValue(std::string json) {
    static const std::regex value(R"(:("[^"]*"|\w+))");
    const std::vector<std::smatch> values{std::sregex_iterator(json.begin(), json.end(), value),
                                          {}};
    if (values.empty()) return json;
    const auto& chosen = oneOf(values);
    return json.replace(chosen.position(1), chosen.length(1), oneOf(oddValues));
  }

  std::string damaged(std::string bytes) {
    for (auto changes = below(4); changes-- && !bytes.empty();) {
      const std::size_t at = below(bytes.size());
      switch (below(6)) {
        case 0:
          bytes.resize(at);
          break;
        case 1:
          bytes.insert(at, bytes.substr(below(bytes.size()), below(40)));
          break;
        case 2:
          bytes[at] = oneOf("\x7f\x80\xff\x01");
          break;
        default:
          bytes[at] ^= 1 << below(8);
      }
    }
    return bytes;
  }

  std::vector<Request> requests;
  std::vector<std::string> listTypes[3];
};

TEST_F(HostileInput, FromTheUserInterface) {
  dawn();
  readDocumentation();
  ASSERT_FALSE(requests.empty());
  for (int step = 0; goesOn(step, 1000); ++step) {
    const Deed& deed = oneOf(deeds);
    const std::string proper = filledIn(ann, deed.form);
    Screen& screen = screenOf(ann, deed.engine);
    below(3) ? screen.say(withOddValue(proper)) : screen.say(damaged(proper));
    if (!below(4)) screen.say(proper);
    askAtRandom();
    for (Phone* phone : phones) {
      if (step % 100 == 99) phone->settle(), phone->forget();
    }
  }
  ann.settle();
}

TEST_F(HostileInput, FromTheRelay) {
  dawn();
  for (int i = 0; i < 250; ++i) doSomething(anybody());
  std::map<std::string, std::vector<std::string>> samples = {
      {"CH_DATA",
       {R"({"Channel":{"id":"C1","blocked":false,"displayName":"n","lastModifiedTime":9}})",
        R"({"Comment":{"channelId":"C1","id":"m","feedId":"p1","content":"c","timePosted":3,"feedTimePosted":2}})"}},
      {"AD_DATA", {R"({"adTermination":{"id":"p1"}})"}},
      {"A2P", {R"({"content":{"systemMessage":{"source":"s","message":{"text":"t"}}},"id":"1"})"}},
      {"OUTERCIRCLE", {R"({"content":{"outerCircleNotification":{}}})"}},
      {"ZDRS", {R"({"content":{"intersectNotification":{"transactionId":"t","services":[]}}})"}},
      {"KEYNEGO", {"", std::string("SERX\0\2\x12\1x\0", 10)}}};
  for (const auto& packet : server.packets()) samples[packet.contentType].push_back(packet.data);
  for (const auto& file : fs::directory_iterator(sources / "protocol/packet_fuzz.corpus")) {
    yul::string::readFile(file.path(), samples["YUL_IM"].emplace_back());
  }
  server.beForgetful();
  std::vector<std::string> types(8, "YUL_IM");
  types.insert(types.end(), 4, "KGXD");
  for (const auto& [type, data] : samples) types.push_back(type);

  // A contact and member, another, a stranger, and the server, whose word alone may end an account.
  const char* const senders[] = {"2b000002", "2c000003", "2d000004", "KMX_P2P"};
  for (int step = 0; goesOn(step, 4000); ++step) {
    const std::string& type = oneOf(types);
    const std::string& sample = oneOf(samples[type]);
    server.deliver(ann.pin,
                   {.from = oneOf(senders),
                    .qualifier = below(2) ? "srv1" : "",
                    .id = static_cast<std::uint32_t>(random()),
                    .contentType = type,
                    .data = sample.starts_with('{') ? withOddValue(sample) : damaged(sample)});
    if (step % 100 != 99) continue;
    server.awaitSettled(ann.pin);
    for (Phone* phone : phones) phone->settle(), phone->forget();
  }
}

}  // namespace
