#pragma once

#include <gmock/gmock.h>

#include <algorithm>

#include "testing/story.h"

namespace testing_support {

// A story with groups in it. Each phone has URIs of its own for a group, its chat and its members:
//
//   const Group team = meet({ann, bob, cat}, Protected);
//   ann.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"hello"}})",
//                  chatOf(ann, team));
//   cat.groups.seesIn("groupMessage", R"({"message":"hello"})");
struct GroupStory : Story {
  enum Kind { Plain, Protected };
  struct Group {
    std::string uniqueName;
    Kind kind;
  };
  static constexpr char passphrase[] = "APPLE GRAPE";  // of every protected group

  // Starts the phones as strangers. The first creates a group and lets the others in.
  Group meet(Phones phones, Kind kind = Plain) {
    startAsStrangers(phones);
    return gather(phones, kind);
  }
  // The same with phones that run. Afterwards all know each other, and their screens are empty.
  static Group gather(Phones phones, Kind kind = Plain, const std::string& name = "Team") {
    Phone& founder = *phones.begin();
    const Group group = createGroup(founder, kind, name);
    for (Phone& phone : phones) {
      if (&phone != &founder) join(founder, group, phone);
    }
    awaitAcquainted(group, phones);
    for (Phone& phone : phones) phone.settle(), phone.groups.forget();
    return group;
  }

  static void awaitReady(Phone& phone) {  // until then, requests are dropped
    eventually("groups to be ready",
               [&] { return phone.groups.global("serviceReady").matches(R"({"uri":true})"); });
  }
  // `more` is further members of the request.
  static Group createGroup(Phone& phone, Kind kind = Plain, const std::string& name = "Team",
                           const std::string& more = {}) {
    awaitReady(phone);
    phone.groups.say(R"({"groupCreateNew":{"name":"$","isProtected":$,"passphrase":"$"$}})", name,
                     kind == Protected, passphrase, further(more));
    return {phone.groups.seesIn("group", R"({"name":"$"})", name)["groupUniqueName"], kind};
  }
  // Answers the invitation as the invitee sees it.
  static Json invite(Phone& inviter, const Group& group, Phone& invitee,
                     const std::string& more = {}) {
    inviter.groups.say(R"({"groupMemberInvite":{"groupUri":"$","invitee":"kmxpim://user/pin/$"$}})",
                       uriOf(inviter, group), invitee.pin, further(more));
    return invitee.groups.seesIn("groupInvitation", R"({"groupUniqueName":"$","state":"New"})",
                                 group.uniqueName);
  }
  static void accept(Phone& phone, const Json& invitation, const std::string& answer = passphrase) {
    phone.groups.say(R"({"groupInvitationResponse":
                         {"invitationId":"$","responseType":"Accept","securityResponse":"$"}})",
                     invitation["invitationId"], answer);
  }
  // Until the two know each other; other members may take longer.
  static void join(Phone& inviter, const Group& group, Phone& joiner) {
    accept(joiner, invite(inviter, group, joiner));
    awaitJoin(inviter, group, joiner);
  }
  static void awaitJoin(Phone& inviter, const Group& group, Phone& joiner) {
    const Json joined =
        joiner.groups.seesIn("group", R"({"groupUniqueName":"$"})", group.uniqueName);
    joiner.groups.seesIn("groupConversation", R"({"groupUri":"$"})", joined["uri"]);
    awaitAcquainted(group, {inviter, joiner});
  }
  // Until each has heard the name and the registration of all others from themselves.
  static void awaitAcquainted(const Group& group, Phones phones) {
    for (Phone& phone : phones) {
      eventually(phone.displayName + " to know the members", [&] {
        const auto keys = rows(phone,
                               "select Key from KGXRecords where TableId = 1 and GroupId in"
                               " (select Id from Groups where UniqueName = '" +
                                   group.uniqueName + "')");
        return std::ranges::all_of(phones, [&](const Phone& other) {
          return std::ranges::count(keys, other.pin + "/N") &&
                 std::ranges::count(keys, other.pin + "/R");
        });
      });
    }
  }

  static Json groupOn(Phone& phone, const Group& group) {
    return theOne(phone.groups.list("group"), fill(R"({"groupUniqueName":"$"})", group.uniqueName));
  }
  static std::string uriOf(Phone& phone, const Group& group) {
    return groupOn(phone, group)["uri"];
  }
  // The conversation that every group has.
  static std::string chatOf(Phone& phone, const Group& group) {
    return theOne(phone.groups.list("groupConversation", uriOf(phone, group)),
                  R"({"generalDiscussion":true})")["uri"];
  }
  // The elements of the list "groupMember", by PIN.
  static std::map<std::string, Json> membersOn(Phone& phone, const Group& group) {
    std::map<std::string, Json> members;
    for (const Json& member : phone.groups.list("groupMember", uriOf(phone, group))) {
      const auto key = fill(R"({"uri":"$"})", member["uri"]);
      members.emplace(phone.groups.element("groupContact", key)["pin"], member);
    }
    return members;
  }
  static std::string memberOf(Phone& phone, const Group& group, const server::Account& member) {
    return membersOn(phone, group).at(member.pin)["uri"];
  }
  static std::vector<std::string> rows(Phone& phone, const std::string& statement) {
    return phone.sql(statement, "kgxgroups/kgxgroups.db");
  }

 private:
  static Raw further(const std::string& members) { return {members.empty() ? "" : ',' + members}; }
  static Json theOne(const std::vector<Json>& list, const std::string& pattern) {
    const auto found = std::ranges::find_if(list, [&](auto& one) { return one.matches(pattern); });
    if (found == list.end()) throw std::runtime_error("Nothing in the list is " + pattern);
    return *found;
  }
};

// A story that is told of a plain and of a protected group:
//
//   using Tasks = EitherGroupStory;
//   INSTANTIATE_TEST_SUITE_P(, Tasks, Tasks::kinds(), Tasks::nameOf);
//   TEST_P(Tasks, AreShared) { const Group team = meet({ann, bob}, GetParam()); … }
struct EitherGroupStory : GroupStory, testing::WithParamInterface<GroupStory::Kind> {
  static auto kinds() { return testing::Values(Plain, Protected); }
  static std::string nameOf(const testing::TestParamInfo<Kind>& kind) {
    return kind.param == Plain ? "Plain" : "Protected";
  }
};

}  // namespace testing_support
