#pragma once

#include <random>

#include "testing/channel_story.h"
#include "testing/pictures.h"

namespace testing_support {

// What users do. A <word> stands for something that the phone has at that moment.
struct Deed {
  int engine;
  const char* form;
};

inline constexpr Deed deeds[] = {
    {0, R"({"textMessage":{"to":["<chat>"],"text":"<text>"}})"},
    {0, R"({"textMessage":{"to":["<chat>"],"text":"<text>","ephemeral":{"viewTime":5}}})"},
    {0, R"({"textMessageWithContext":{"to":"<chat>","text":"<text>","type":"Quote",
            "Quote":{"text":"<text>"}}})"},
    {0, R"({"pingMessage":{"to":["<chat>"]}})"},
    {0, R"({"typingNotification":{"conversationUri":"<chat>","typing":true}})"},
    {0, R"({"messageStatus":{"conversationUri":"<chat>","id":"<message>","status":"Read"}})"},
    {0, R"({"recallMessage":{"conversationUri":"<chat>","id":"<message>"}})"},
    {0, R"({"deleteMessage":{"conversationUri":"<chat>","id":"<message>"}})"},
    {0, R"({"resendTextMessage":{"conversationUri":"<chat>","id":"<message>"}})"},
    {0, R"({"clearMessageHistory":{"conversationUris":["<chat>"]}})"},
    {0, R"({"muteConversation":{"conversationUri":"<chat>","expiryTime":77}})"},
    {0, R"({"stopConversation":{"conversationUri":"<chat>","action":"Remove"}})"},
    {0, R"({"startChat":{"conversationUri":"<newChat>","invitee":{"pin":"<pin>"}}})"},
    {0, R"({"startChat":{"conversationUri":"<newChat>","invitee":{"pin":"<pin>"},
            "requestPrivate":true}})"},
    {0, R"({"conversationAccept":{"conversationUri":"<privateChat>"}})"},
    {0, R"({"startConference":{"conversationUri":"<newChat>","subject":"plans",
            "invitees":[{"pin":"2a000001"},{"pin":"2b000002"},{"pin":"2c000003"}]}})"},
    {0, R"({"inviteToConference":{"conversationUri":"<chat>","invitees":[{"pin":"<pin>"}]}})"},
    {0, R"({"requestListAdd":{"type":"location","elements":[
            {"uiId":"here","latitude":"43.5","longitude":"-80.5","name":"Home"}]}})"},
    {0, R"({"locationSend":{"uiId":"here","to":["<chat>"]}})"},
    {0, R"({"requestListAdd":{"type":"userKeyExchange","elements":[
            {"userUri":"<user>","password":"<passphrase>","address":"","isAutoPassphrase":false}]}})"},
    {0, R"({"fileTransferSend":{"path":"<file>","description":"","to":["<chat>"]}})"},
    {0, R"({"fileTransferSend":{"path":"<photo>","description":"","to":["<chat>"]}})"},
    {0, R"({"fileTransferAccept":{"id":"<transfer>","path":"<newFile>"}})"},
    {0, R"({"fileTransferCancel":{"id":"<transfer>"}})"},
    {0, R"({"profileChange":{"personalMessage":"<text>"}})"},
    {0, R"({"nowPlayingUpdate":{"artist":"Band","track":"Song","duration":100}})"},
    {0, R"({"requestChangeAvatar":{"file":"<icon>","type":"image/jpeg"}})"},
    {0, R"({"requestListChange":{"type":"user","elements":[{"uri":"<user>","nickname":"Kit"}]}})"},
    {0, R"({"requestListChange":{"type":"global","elements":[
            {"name":"dataBackup","value":{"backupFile":"day.bak"}}]}})"},
    {0, R"({"dataBackupNow":{}})"},
    {0, R"({"windowState":{"state":"Visible"}})"},

    {0, R"({"requestListAdd":{"type":"pendingPost","elements":[
            {"channelUri":"<channel>","content":"<text>"}]}})"},
    {0, R"({"requestSparseElements":{"type":"channelPost","id":"<channel>","limit":5}})"},
    {0,
     R"({"postChannelComment":{"channelUri":"<channel>","postId":"<post>","content":"<text>"}})"},
    {0, R"({"channelMarkAsRead":{"channelUri":"<channel>"}})"},
    {0, R"({"channelSubscribe":{"channelUri":"<channel>","reason":"search"}})"},
    {0, R"({"channelUnsubscribe":{"channelUri":"<channel>"}})"},

    {1, R"({"groupMessageSend":{"conversationMessagesUri":"<conversation>","message":"<text>"}})"},
    {1, R"({"groupMessageRecall":{"conversationUri":"<conversation>","messageKey":"<groupMessage>",
            "alternateText":"gone"}})"},
    {1,
     R"({"groupMessageDelete":{"conversationUri":"<conversation>","messageKey":"<groupMessage>"}})"},
    {1, R"({"groupListStartNew":{"groupUri":"<group>","name":"List <number>"}})"},
    {1, R"({"groupListItemCreateNew":{"groupListUri":"<list>","itemName":"<text>",
            "status":"Pending","priority":"Normal"}})"},
    {1,
     R"({"groupListItemEdit":{"groupListUri":"<list>","itemId":"<item>","status":"Completed"}})"},
    {1, R"({"groupListItemDelete":{"groupListUri":"<list>","itemId":"<item>",
            "removeDeletedItem":true}})"},
    {1, R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"<group>","elements":[
            {"start":2000000000,"end":2000003600,"subject":"<text>"}]}})"},
    {1,
     R"({"groupPictureShare":{"groupUri":"<group>","picturePath":"<photo>","caption":"<text>"}})"},
    {1,
     R"({"groupCreateNew":{"name":"Team <number>","isProtected":true,"passphrase":"<passphrase>"}})"},
    {1, R"({"groupMemberInvite":{"groupUri":"<group>","invitee":"kmxpim://user/pin/<pin>"}})"},
    {1, R"({"groupInvitationResponse":{"invitationId":"<invitation>","responseType":"Accept"}})"},

    {2, R"({"requestPostAd":{"prefetch":false}})"},
    {2, R"({"requestChatListAd":{"prefetch":true}})"},
    {2, R"({"clearExpiredAds":{}})"},
};

// Ann, Bob and Cat are contacts, with chats, a group and a channel, and do things at random.
// KMX_SEED repeats the choices of a day; KMX_MINUTES makes it that long.
struct Day : ChannelStory {
  static constexpr char words[] = "confidential", passphrase[] = "OPEN SESAME";

  void SetUp() override { std::cout << "KMX_SEED=" << seed << std::endl; }

  void dawn() {
    beginWithChannel({ann, bob, cat});
    talk(ann, bob);
    talk(cat, ann);
    post(words);
    ann.groups.say(R"({"groupCreateNew":{"name":"Team"}})");
    const std::string group = ann.groups.seesIn("group", "{}")["uri"];
    for (Phone* phone : {&bob, &cat}) {
      ann.groups.say(R"({"groupMemberInvite":{"groupUri":"$","invitee":"kmxpim://user/pin/$"}})",
                     group, phone->pin);
      phone->groups.say(
          R"({"groupInvitationResponse":{"invitationId":"$","responseType":"Accept"}})",
          phone->groups.seesIn("groupInvitation", "{}")["invitationId"]);
      phone->groups.seesIn("groupConversation", "{}");
    }
    yul::string::writeFile(files / "file", std::string(40000, 'f'), 0600);
    yul::string::writeFile(files / "photo.jpg", makeJpeg(samplePixels(700, 500)), 0600);
    yul::string::writeFile(files / "icon.jpg", makeJpeg(samplePixels(40, 40)), 0600);
  }

  // Whether there is time for another step, after so many.
  bool goesOn(int step, int usualSteps) const {
    const char* const minutes = std::getenv("KMX_MINUTES");
    return minutes ? Clock::now() < begun + std::chrono::minutes(std::atoi(minutes))
                   : step < usualSteps;
  }

  std::size_t below(std::size_t bound) { return random() % bound; }
  template <class Items>
  const auto& oneOf(const Items& items) {
    return items[below(std::size(items))];
  }
  Phone& anybody() { return *oneOf(phones); }
  static Screen& screenOf(Phone& phone, int engine) {
    return engine == 0 ? phone : engine == 1 ? phone.groups : phone.ads;
  }

  void doSomething(Phone& phone) {
    const Deed& deed = oneOf(deeds);
    screenOf(phone, deed.engine).say(filledIn(phone, deed.form));
  }

  std::string filledIn(Phone& phone, std::string form) {
    std::map<std::string, std::string> chosen;
    for (std::size_t at = 0; (at = form.find('<', at)) != form.npos;) {
      const std::string word = form.substr(at + 1, form.find('>', at) - at - 1);
      const std::string value = fill("$", choose(phone, word, chosen));
      form.replace(at, word.size() + 2, value);
      at += value.size();
    }
    return form;
  }

  using Clock = std::chrono::steady_clock;
  const Clock::time_point begun = Clock::now();
  const unsigned seed = std::getenv("KMX_SEED") ? std::atol(std::getenv("KMX_SEED")) : 1;
  std::mt19937 random{seed};
  const std::array<Phone*, 3> phones{&ann, &bob, &cat};
  const TempDir files;

 private:
  // Empty when the phone has no such thing.
  std::string choose(Phone& phone, const std::string& word,
                     std::map<std::string, std::string>& chosen) {
    struct Listed {
      int engine;
      const char *type, *key, *within = nullptr;
    };
    static const std::map<std::string, Listed> listed = {
        {"chat", {0, "conversation", "conversationUri"}},
        {"privateChat", {0, "conversation", "privateUri"}},
        {"user", {0, "contact", "uri"}},
        {"group", {1, "group", "uri"}},
        {"invitation", {1, "groupInvitation", "invitationId"}},
        {"conversation", {1, "groupConversation", "uri", "group"}},
        {"groupMessage", {1, "groupMessage", "messageId", "conversation"}},
        {"list", {1, "groupList", "uri", "group"}},
        {"item", {1, "groupListItem", "itemId", "list"}},
    };
    const std::string number = std::to_string(++made_);
    const std::map<std::string, std::string> madeUp = {
        {"text", words + (' ' + number)},
        {"passphrase", passphrase},
        {"number", number},
        {"pin", anybody().pin},
        {"channel", news},
        {"newChat", "kmxpim://conversation/day" + number},
        {"file", files / "file"},
        {"newFile", files / number},
        {"photo", files / "photo.jpg"},
        {"icon", files / "icon.jpg"}};
    if (madeUp.contains(word)) return madeUp.at(word);
    if (chosen.contains(word)) return chosen[word];

    std::vector<std::string> values;
    if (word == "transfer") {
      values = phone.sql("select FileTransferId from FileTransfers order by 1 desc limit 2");
    } else if (word == "message") {
      values = phone.sql("select Ordinal from TextMessages order by TextMessageId desc limit 3");
    } else if (word == "post") {
      for (const Json& head : phone.shown(R"({"sparseChunk":{"type":"channelPost"}})")) {
        for (const Json& element : head["elements"].items()) values.push_back(element["id"]);
      }
    } else {
      const auto& [engine, type, key, within] = listed.at(word);
      const std::string id = within ? choose(phone, within, chosen) : "";
      if (within && id.empty()) return {};
      for (const Json& element : screenOf(phone, engine).list(type, id)) {
        if (element.has(key)) values.push_back(element[key]);
      }
    }
    return chosen[word] = values.empty() ? "" : oneOf(values);
  }

  unsigned made_ = 0;
};

}  // namespace testing_support
