#pragma once

#include "testing/group_story.h"

namespace testing_support {

// The steps of stories in which the members of a group write to each other and share tasks.
struct GroupChatStory : EitherGroupStory {
  using Texts = std::vector<std::string>;

  // Answers the message's key. `more` is further members of the request, each after a comma.
  static std::string write(Phone& phone, const std::string& chat, const std::string& text,
                           const std::string& more = {}) {
    phone.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"$"$}})", chat,
                     text, Raw{more});
    return phone.groups.seesIn("groupMessage", R"({"incoming":false,"message":"$"})",
                               text)["messageId"];
  }
  static Json gets(Phone& phone, const std::string& text) {
    return phone.groups.seesIn("groupMessage", R"({"incoming":true,"message":"$"})", text);
  }
  static void converse(const Group& group, Phone& from, Phone& to, const std::string& text) {
    write(from, chatOf(from, group), text);
    gets(to, text);
  }
  static void recall(Phone& phone, const std::string& chat, const std::string& key) {
    phone.groups.say(R"({"groupMessageRecall":
                         {"conversationUri":"$","messageKey":"$","alternateText":"gone"}})",
                     chat, key);
  }

  static std::string startList(Phone& phone, const Group& group, const std::string& name) {
    phone.groups.say(R"({"groupListStartNew":{"groupUri":"$","name":"$"}})", uriOf(phone, group),
                     name);
    return seesList(phone, name);
  }
  static std::string seesList(Phone& phone, const std::string& name) {
    return phone.groups.seesIn("groupList", R"({"name":"$"})", name)["uri"];
  }
  static std::string addTask(Phone& phone, const std::string& list, const std::string& name,
                             const std::string& more = R"("status":"Pending","priority":"Low")") {
    phone.groups.say(R"({"groupListItemCreateNew":{"groupListUri":"$","itemName":"$",$}})", list,
                     name, Raw{more});
    return phone.groups.seesIn("groupListItem", R"({"itemName":"$"})", name)["itemId"];
  }
  // A request about a task, such as "Edit".
  static void onTask(Phone& phone, const std::string& action, const std::string& list,
                     const std::string& id, const std::string& more = {}) {
    phone.groups.say(R"({"groupListItem$":{"groupListUri":"$","itemId":"$"$}})", action, list, id,
                     Raw{more});
  }

  // One member of each element of a list.
  static Texts each(const std::string& key, const std::vector<Json>& list) {
    Texts values;
    for (const Json& element : list) values.push_back(element[key]);
    return values;
  }
  static Texts textsOn(Phone& phone, const std::string& chat) {
    return each("message", phone.groups.list("groupMessage", chat));
  }

  // In no log; and not on the relay, when the group is protected.
  void expectKeptSecret(const std::string& text, Phones phones) {
    for (Phone& phone : phones) EXPECT_EQ(phone.log().find(text), std::string::npos) << text;
    const auto holdsIt = [&](auto& packet) { return packet.data.find(text) != text.npos; };
    EXPECT_EQ(std::ranges::any_of(server.packets(), holdsIt), GetParam() == Plain) << text;
  }
};

}  // namespace testing_support
