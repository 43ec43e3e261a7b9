/*
 * Checks that three phones end up with equal chats and task lists after random actions under bad
 * delivery. The story takes the relay's place: act makes a change on one phone, handOver collects
 * the packets sent and delivers some of them shuffled, and viewOf reduces a phone to lines that
 * can be compared. The random choices come from one generator, whose seed is reported on failure.
 */
#include <random>

#include "groups/common/text.h"
#include "testing/group_chat_story.h"

namespace testing_support {
namespace {

// Members write and edit at random, while their messages come late, out of order and twice, and
// one's clock jumps by a year and back. The environment variable KMX_SEED repeats a run's choices.
struct GroupAgreement : GroupChatStory {
  struct Member {
    Phone& phone;
    std::string chat, list;
    Texts ownKeys = {};
  };
  using Letter = std::pair<std::string, platform::relay::Message>;  // with its destination

  // Gives 0 to count - 1; count must not be zero.
  std::size_t draw(std::size_t count) { return random() % count; }

  void act(Member& member, const std::string& text) {
    Phone& phone = member.phone;
    const std::string &chat = member.chat, &list = member.list;
    Texts& keys = member.ownKeys;
    // The list must hold a task by now, which is why the test adds one and waits for it on each
    // phone first.
    const auto tasks = phone.groups.list("groupListItem", list);
    const Json& item = tasks.at(draw(tasks.size()));
    const std::string task = item["itemId"];
    // An edit of what lies ahead is dated right behind it, by whoever makes it: one of them may.
    const bool isAhead = item["lastUpdated"].number() > std::time(nullptr) + 86400;
    // The first phone to draw such a task becomes its editor for good, since try_emplace leaves an
    // existing entry alone.
    const bool mayEdit = !isAhead || editors.try_emplace(task, &phone).first->second == &phone;
    const std::function<void()> choices[] = {
        [&] { keys.push_back(write(phone, chat, text)); },
        [&] {
          keys.push_back(write(phone, chat, text, R"(,"type":"Quote","quote":{"text":"q"})"));
        },
        [&] {
          if (!keys.empty()) recall(phone, chat, keys[draw(keys.size())]);
        },
        [&] { addTask(phone, list, text); },
        [&] { onTask(phone, "Edit", list, task, fill(R"(,"itemName":"$")", text)); },
        [&] { onTask(phone, "Edit", list, task, R"(,"status":"Completed")"); },
        [&] { onTask(phone, "Delete", list, task, R"(,"removeDeletedItem":false)"); },
    };
    // The first four choices touch no existing task, so a member who may not edit draws from
    // those. A new choice that edits one belongs behind them.
    choices[draw(mayEdit ? std::size(choices) : 4)]();
    phone.settle();
    // Of two edits in one millisecond, each member keeps its own.
    for (const auto then = kgx::utils::nowMs(); kgx::utils::nowMs() == then;) continue;
  }

  // The relay loses all; here they are kept, to be handed over by the story.
  void playTheRelay() {
    // What was sent during the setup has arrived already and must not be handed over again.
    taken = server.packets().size();
    server.intercept({server::Fate::Lose},
                     [](const server::Packet& packet) { return packet.contentType == "KGXD"; });
  }
  // Called before a phone is stopped, so that its pending messages are in the server's packets and
  // can travel while it is away.
  void awaitSent(Phone& phone) {
    for (const auto& id :
         rows(phone, "select MessageId from UnsentMessages where MessageType = 'KGXD'")) {
      server.awaitPacket(
          [&](auto& sent) { return sent.from == phone.pin && std::to_string(sent.id) == id; });
    }
  }
  // With most at zero it only collects. Letters not delivered stay in the pile and are shuffled
  // again with the new ones next time.
  void handOver(std::size_t most) {
    for (const auto packets = server.packets(); taken < packets.size(); ++taken) {
      const auto& sent = packets[taken];
      if (sent.contentType != "KGXD") continue;
      for (const auto& to : sent.destinations) {
        // draw(3) gives 0 in one case of three, and then 1 + !0 makes two copies; 1 and 2 make
        // one.
        letters.insert(
            letters.end(), 1 + !draw(3),
            {to, {.from = sent.from, .id = sent.id, .contentType = "KGXD", .data = sent.data}});
      }
    }
    std::ranges::shuffle(letters, random);
    for (; most && !letters.empty(); --most, letters.pop_back())
      server.deliver(letters.back().first, letters.back().second);
  }

  // Sorted, because the phones may list the same elements in different order. A missing key
  // becomes "-", so it differs from an empty value.
  static Texts viewOf(const Member& member) {
    Texts view;
    const auto add = [&](const std::vector<Json>& list, const Texts& keys) {
      for (const Json& element : list) {
        auto& line = view.emplace_back();
        for (const auto& key : keys) line += (element.has(key) ? element[key].str() : "-") + ' ';
      }
    };
    add(member.phone.groups.list("groupMessage", member.chat),
        {"messageId", "message", "type", "state"});
    add(member.phone.groups.list("groupListItem", member.list),
        {"itemId", "itemName", "status", "isDeleted"});
    std::ranges::sort(view);
    return view;
  }

  // Must be declared before random, which is initialized from it.
  const unsigned seed =
      getenv("KMX_SEED") ? std::stoul(getenv("KMX_SEED")) : std::random_device()();
  std::mt19937 random{seed};
  std::map<std::string, const Phone*> editors;  // by task
  std::vector<Letter> letters;
  std::size_t taken = 0;  // of the server's packets
};
INSTANTIATE_TEST_SUITE_P(, GroupAgreement, GroupChatStory::kinds(), GroupChatStory::nameOf);

TEST_P(GroupAgreement, AllEndWithTheSameMessagesAndTasks) try {
  bob.setClock({});
  const Group team = meet({ann, bob, cat}, GetParam());
  Member members[] = {{ann, chatOf(ann, team), startList(ann, team, "Shop")},
                      {bob, chatOf(bob, team), seesList(bob, "Shop")},
                      {cat, chatOf(cat, team), seesList(cat, "Shop")}};
  addTask(ann, members[0].list, "milk");
  for (Phone* phone : {&bob, &cat}) phone->groups.seesIn("groupListItem", R"({"itemName":"milk"})");

  playTheRelay();
  for (int away = 0, step = 0; away < 3; ++away) {
    Phone& absent = members[away].phone;
    awaitSent(absent);
    absent.stop();
    for (int i = 0; i < 14; ++i) {
      // Bob's clock is a year ahead for i from 5 to 9 and right before and after.
      bob.setClock(std::chrono::days(i / 5 == 1 ? 365 : 0));
      // Picks one of the two who are present: with away at 1 that is member 2 or 0.
      act(members[(away + 1 + draw(2)) % 3], "text " + std::to_string(++step));
      handOver(draw(4));
    }
    absent.start();
  }
  eventually("all to agree", [&] {
    // -1 becomes the largest size_t, so all letters go out. It runs at each try, as a delivery can
    // make the phones send more.
    handOver(-1);
    return viewOf(members[0]) == viewOf(members[1]) && viewOf(members[1]) == viewOf(members[2]);
  });
} catch (const std::exception& error) {
  FAIL() << "KMX_SEED=" << seed << ": " << error.what();
}

}  // namespace
}  // namespace testing_support
