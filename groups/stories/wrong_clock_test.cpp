/*
 * Stories about phones whose clock is wrong for a while. Members, texts, running appointments and
 * invitations have to survive that, and appointments that have ended have to go. The stories work
 * out their times from the real clock with std::time, while setClock moves a phone away from it by
 * an offset. Most begin with meetUnderClocks, then move a clock directly or through restartAt, and
 * stop the relay where a phone must not learn the right time too early.
 */
#include <ctime>

#include "runtime/text/files.h"
#include "testing/group_chat_story.h"

namespace testing_support {
namespace {

using namespace std::chrono_literals;
using std::chrono::days;
using testing::ElementsAre;
using testing::SizeIs;

// A phone's clock of the day is wrong for a while: an empty battery, or its user's hand.
struct WrongClock : GroupChatStory {
  static constexpr days year{365};

  Group meetUnderClocks(Phones phones, Kind kind) {
    for (Phone& phone : phones) phone.setClock(0s);
    return meet(phones, kind);
  }
  // The clock is changed while the phone is off, so the phone meets the new time as it starts.
  static void restartAt(Phone& phone, std::chrono::seconds ahead) {
    phone.stop();
    phone.setClock(ahead);
    phone.start();
  }
  // Both end at that time, and one comes again each day.
  static void addAppointments(Phone& phone, const Group& group, std::int64_t end) {
    phone.groups.say(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"$","elements":[
        {"subject":"once","start":$,"end":$},
        {"subject":"daily","start":$,"end":$,"recurrence":{"frequency":"daily"}}]}})",
                     uriOf(phone, group), end - 60, end, end - 60, end);
    phone.groups.seesIn("groupEventsUpcoming", R"({"subject":"daily"})");
  }
  // The daily appointment moves on by 86400 seconds, one day, while the single one is removed.
  static void seesTheirEnd(Phone& phone, std::int64_t end) {
    phone.groups.seesIn("groupEventsUpcoming", R"({"subject":"daily","end":"$"})", end + 86400);
    phone.groups.seesRemoved("groupEventsUpcoming", "{}");
  }
};
INSTANTIATE_TEST_SUITE_P(, WrongClock, WrongClock::kinds(), WrongClock::nameOf);

TEST_P(WrongClock, RemovesNobodyWhoIsAway) {
  const Group team = meetUnderClocks({ann, bob, cat}, GetParam());
  bob.stop();
  // Sixteen years behind, right, one year ahead and right again. The texts carry the offset in
  // days, from "ahead by -5840" to "ahead by 365".
  for (const days ahead : {-16 * year, days(0), year, days(0)}) {
    restartAt(ann, ahead);
    converse(team, ann, cat, "ahead by " + std::to_string(ahead.count()));
    // Without this wait, Ann's clock could move on before Bob's absence was noticed under it, and
    // the story would prove nothing.
    eventually("Bob to be missed",
               [&] { return !rows(ann, "select 1 from OutofCoverage").empty(); });
  }
  EXPECT_THAT(membersOn(ann, team), SizeIs(3));
  bob.start();
  gets(bob, "ahead by 365");
}

TEST_P(WrongClock, KeepsAndSendsAllTexts) {
  const Group team = meetUnderClocks({ann, bob}, GetParam());
  converse(team, ann, bob, "hello");
  addAppointments(ann, team, std::time(nullptr) + 86400);
  // With the relay stopped, the text is written under the old clock and can be sent only after the
  // clock has been put right.
  server.stopRelay();
  restartAt(ann, -16 * year);
  write(ann, chatOf(ann, team), "offline");
  restartAt(ann, 0s);
  server.startRelay();
  gets(bob, "offline");

  restartAt(ann, 2 * year);
  // By this clock both appointments ended almost two years ago, yet they have to stay.
  EXPECT_THAT(ann.groups.list("groupCalendarAppointment", uriOf(ann, team)), SizeIs(2));
  for (Phone* phone : {&ann, &bob}) {
    EXPECT_THAT(textsOn(*phone, chatOf(*phone, team)),
                testing::UnorderedElementsAre("hello", "offline"));
  }
}

// By an organisation's policy, texts live a day; the phone was off for five.
TEST_P(WrongClock, KeepsWhatIsWrittenAfterDaysAway) {
  const Group team = meetUnderClocks({ann, bob}, GetParam());
  server.stopRelay();
  ann.stop();
  ann.sql("update Profile set MessageExpiry = 86400");
  // Five days are 432000 seconds, well over the expiry of 86400 set above. A phone that counted
  // the gap against new texts would drop them.
  const auto lastSeen = std::to_string(std::time(nullptr) - 5 * 86400);
  yul::string::writeFile(ann.home() / "kmxcore/clock", lastSeen, 0600);
  ann.start();
  write(ann, chatOf(ann, team), "offline");
  server.startRelay();
  gets(bob, "offline");
  converse(team, bob, ann, "hello");
  ann.settle();
  EXPECT_THAT(textsOn(ann, chatOf(ann, team)), testing::UnorderedElementsAre("hello", "offline"));
}

TEST_F(WrongClock, KeepsNoAppointmentThatHasEnded) {
  const Group team = meetUnderClocks({ann, bob}, Plain);
  const std::int64_t end = std::time(nullptr) + 3600;
  ann.setClock(10min);
  addAppointments(ann, team, end);
  ann.setClock(0s);  // while it is awaited
  // Twice 55 minutes make 110, past the end at 60; after the first sleep the end is still 5
  // minutes away.
  for (int i = 0; i < 2; ++i) ann.sleep(55min), ann.settle();
  seesTheirEnd(ann, end);

  // The battery was empty, and the relay can't be reached yet.
  const std::int64_t past = std::time(nullptr) - 3600;
  server.stopRelay();
  bob.stop();
  // Without this file the phone has no earlier time to go by when it starts 16 years behind.
  std::filesystem::remove(bob.home() / "kmxcore/clock");
  bob.setClock(-16 * year);
  bob.start();
  // They ended an hour ago, but by Bob's clock they lie far ahead, so they are taken as upcoming
  // until the relay is back.
  addAppointments(bob, team, past);
  server.startRelay();
  write(ann, chatOf(ann, team), "hello");
  gets(bob, "hello");
  seesTheirEnd(bob, past);
}

TEST_F(WrongClock, OfTheRelayTakesNoAppointmentForLong) {
  const Group team = meetUnderClocks({ann, bob}, Plain);
  const auto now = std::time(nullptr);
  const auto comeAt = [&](std::int64_t time) {
    server.deliver(ann.pin, {.from = bob.pin, .timestamp = static_cast<std::int32_t>(time)});
  };
  addAppointments(ann, team, now + 3600);
  // The relay's time is now an hour past the end, so Ann's phone lets the appointments end.
  comeAt(now + 7200);
  seesTheirEnd(ann, now + 3600);
  ann.groups.forget();
  for (int i = 0; i < 20; ++i) comeAt(now);  // so many outvote it
  for (const char* subject : {"once", "daily"}) {
    // Both are back with their first end; the daily one is no longer a day further on.
    ann.groups.seesIn("groupEventsUpcoming", R"({"subject":"$","end":"$"})", subject, now + 3600);
  }
}

TEST_P(WrongClock, HidesNeitherInvitationsNorNews) {
  // The two clocks are 16 days apart while the invitation is made and taken.
  ann.setClock(-days(8));
  bob.setClock(days(8));
  const Group team = meet({ann, bob}, GetParam());
  bob.setClock(0s);
  converse(team, ann, bob, "hello");
  bob.groups.seesIn("groupConversation", R"({"latestMessage":"hello","isUpdated":true})");

  bob.setClock(10min);
  converse(team, bob, ann, "question");
  // By the phones' clocks the answer is older than the question, as Bob's runs ten minutes ahead,
  // but it still has to count as the latest message.
  converse(team, ann, bob, "answer");
  bob.groups.seesIn("groupConversation", R"({"latestMessage":"answer"})");
}

}  // namespace
}  // namespace testing_support
