/*
 * Runs two phones of one group through the group's shared calendar and checks that both end up
 * with the same appointments. A request on one phone is followed by a wait until the change shows,
 * then the lists of appointments and of upcoming events are compared field by field. The first
 * list holds what was entered, the second what comes next of it, so a series stands there with its
 * next occurrence. Each test sets `team` first, because the helpers take the group from it.
 */
#include <ctime>

#include "testing/group_story.h"

namespace testing_support {
namespace {

using testing::IsEmpty;

constexpr char appointments[] = "groupCalendarAppointment", upcoming[] = "groupEventsUpcoming";
constexpr std::int64_t monday = 4'000'323'600, hour = 3600, day = 24 * hour;  // far ahead

struct Calendars : EitherGroupStory {
  // `members` is the inside of its element.
  void ask(Phone& phone, const char* request, const std::string& members) {
    phone.groups.say(R"({"$":{"type":"$","id":"$","elements":[{$}]}})", request, appointments,
                     uriOf(phone, team), Raw{members});
  }
  static std::string event(const char* subject, std::int64_t start, std::int64_t length = hour) {
    return fill(R"("subject":"$","start":$,"end":$)", subject, start, start + length);
  }
  std::string add(Phone& phone, const char* subject, std::int64_t start,
                  const std::string& more = {}, std::int64_t length = hour) {
    // `more` is glued on behind the end time, so it has to begin with a comma or be empty.
    ask(phone, "requestListAdd", event(subject, start, length) + more);
    return phone.groups.seesIn(appointments, R"({"subject":"$"})", subject)["uri"];
  }
  // But for what is each device's own.
  std::vector<std::string> listOn(Phone& phone, const char* type) {
    std::vector<std::string> elements;
    for (const Json& element : phone.groups.list(type, uriOf(phone, team))) {
      std::string& text = elements.emplace_back();
      // A member that is missing becomes "-", which tells it from one that is there but empty,
      // such as a cleared subject.
      for (const char* key : {"uri", "parentUri", "subject", "start", "end", "recurrence",
                              "recurrenceId", "timezone"})
        text += (element.has(key) ? element[key].str() : "-") + ' ';
    }
    return elements;
  }
  // Compares what the phones list at that moment, order included. Callers first wait with seesIn
  // or seesRemoved for the change to arrive.
  void expectTheSame() {
    for (const char* type : {appointments, upcoming})
      EXPECT_EQ(listOn(ann, type), listOn(bob, type));
  }

  Group team;
};
INSTANTIATE_TEST_SUITE_P(, Calendars, Calendars::kinds(), Calendars::nameOf);

TEST_P(Calendars, AnAppointmentIsAddedChangedAndRemoved) {
  for (Phone* phone : {&ann, &bob}) phone->options.settings.core["logThreshold"] = "8";
  team = meet({ann, bob}, GetParam());
  const std::string uri = add(ann, "dentist", monday, R"(,"location":"town","syncVersion":"7")");
  bob.groups.seesIn(appointments, R"({"uri":"$","location":"town","start":$})", uri, monday);
  // The author's own entry counts as read, the other member's copy as unread.
  ann.groups.seesIn(upcoming, R"({"start":"$","recurring":false,"isUnread":false})", monday);
  bob.groups.seesIn(upcoming, R"({"start":"$","isUnread":true})", monday);
  bob.groups.seesIn("groupUpdates", R"({"updateType":"CalendarEventNew","name":"dentist"})");
  EXPECT_EQ(ann.groups.element(appointments, fill(R"({"uri":"$"})", uri),
                               uriOf(ann, team))["syncVersion"],
            "7");

  // Bob may change what Ann has added. The empty subject has to replace the old one, not be taken
  // for a member left out.
  ask(bob, "requestListChange", fill(R"("uri":"$",)", uri) + event("", monday + day));
  ann.groups.seesIn(appointments, R"({"subject":"","start":$})", monday + day);
  for (Phone* phone : {&ann, &bob})
    phone->groups.seesIn(upcoming, R"({"start":"$"})", monday + day);
  expectTheSame();

  ask(ann, "requestListRemove", fill(R"("uri":"$")", uri));
  for (Phone* phone : {&ann, &bob}) {
    for (const char* type : {appointments, upcoming}) {
      phone->groups.seesRemoved(type, R"({"uri":"$"})", uri);
      EXPECT_THAT(listOn(*phone, type), IsEmpty());
    }
  }
  EXPECT_THAT(ann.log() + bob.log(), testing::Not(testing::HasSubstr("dentist")));
}

TEST_P(Calendars, OneOccurrenceOfASeriesIsMoved) {
  team = meet({ann, bob}, GetParam());
  constexpr char series[] = R"(,"timezone":"America/New_York",
      "recurrence":{"frequency":"daily","interval":2,"numOccurrences":5,"exception":[$]})";
  const std::string parent = add(ann, "training", monday, fill(series, ""));
  bob.groups.seesIn(upcoming, R"({"recurring":true,"recurrenceId":"$"})", monday);
  expectTheSame();

  // recurrenceId is the start of the occurrence that the child stands in for, while its own start
  // is an hour later.
  const std::string child = add(ann, "late training", monday + hour,
                                fill(R"(,"parentUri":"$","recurrenceId":$)", parent, monday));
  // The series is sent again whole, now with its first occurrence as an exception. The request
  // doesn't name the child, so childUris below has to come from the child's parentUri.
  ask(ann, "requestListChange",
      fill(R"("uri":"$",)", parent) + event("training", monday) + fill(series, monday));
  bob.groups.seesIn(appointments, R"({"recurrence":{"exception":[$],"childUris":["$"]}})", monday,
                    child);
  // The series runs every second day, so without its first occurrence it is next due at monday
  // plus two days.
  bob.groups.seesIn(upcoming, R"({"uri":"$","start":"$"})", parent, monday + 2 * day);
  bob.groups.seesIn(upcoming, R"({"uri":"$","parentUri":"$","start":"$","recurrenceId":"$"})",
                    child, parent, monday + hour, monday);
  expectTheSame();

  ask(bob, "requestListRemove", fill(R"("uri":"$")", parent));
  ann.groups.seesRemoved(upcoming, R"({"uri":"$"})", parent);
  expectTheSame();
}

TEST_F(Calendars, WhatHasEndedMakesRoomForWhatComesNext) {
  team = meet({ann, bob});
  // The hour began 59 minutes and 56 seconds ago, so what starts here ends about four seconds from
  // now, while the test runs.
  const std::int64_t start = std::time(nullptr) + 4 - hour;
  add(ann, "daily", start, R"(,"recurrence":{"frequency":"daily"})");
  const std::string once = add(ann, "once", start);
  add(ann, "long ago", start - 367 * day);
  for (Phone* phone : {&ann, &bob}) {
    phone->groups.seesIn(upcoming, R"({"subject":"daily","start":"$"})", start + day);
    phone->settle();
    // If the four seconds were over before the one-off was listed, it was never upcoming and there
    // is no removal to wait for.
    if (!phone->groups.shown(R"({"listAdd":{"type":"$","elements":[{"uri":"$"}]}})", upcoming, once)
             .empty())
      phone->groups.seesRemoved(upcoming, R"({"uri":"$"})", once);
  }
  bob.groups.seesRemoved(appointments, R"({"subject":"long ago"})");
  // Having ended takes "once" off the upcoming events but not out of the calendar. Only the one
  // from over a year ago has left both.
  EXPECT_EQ(listOn(ann, appointments).size(), 2u);
  expectTheSame();
}

TEST_F(Calendars, WhatIsNoAppointmentIsRefusedAndAWholeDayBeginsAtMidnight) {
  team = meet({ann});
  // Refused in turn: no times, an unknown time zone, a uri that nothing has, and a change without
  // a uri.
  ask(ann, "requestListAdd", R"("subject":"no times")");
  ask(ann, "requestListAdd", event("x", monday) + R"(,"timezone":"Atlantis")");
  ask(ann, "requestListChange", R"("uri":"1f",)" + event("unknown", monday));
  ask(ann, "requestListChange", event("nameless", monday));
  EXPECT_THAT(listOn(ann, appointments), IsEmpty());

  // `monday` is 4000323600, an hour past midnight UTC. The whole-number division drops that hour,
  // which leaves 4000320000.
  add(ann, "holiday", monday, R"(,"allDayEvent":true)", day);
  EXPECT_EQ(ann.groups.seesIn(upcoming, R"({"allDayEvent":true})")["start"].number(),
            monday / day * day);
}

}  // namespace
}  // namespace testing_support
