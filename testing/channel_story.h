#pragma once

#include <gmock/gmock.h>

#include <algorithm>

#include "programs/server/services/channels/channel_files.h"
#include "programs/server/services/channels/channels.h"
#include "runtime/text/files.h"
#include "testing/chat_story.h"

namespace testing_support {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Stories about channels, in a country that allows them. Most are about Ann's channel C1.
struct ChannelStory : ChatStory {
  ChannelStory() {
    for (Phone* phone : {&ann, &bob, &cat, &dan}) phone->options.country = "CA";
  }

  auto service() { return server.use<server::Channels>(); }
  static std::string uriOf(const std::string& id) { return "kmxpim://channel/ex/" + id; }

  // As contacts, and until they have the tokens that the services want.
  void begin(Phones phones) {
    startAsContacts(phones);
    for (Phone& phone : phones) {
      eventually("the first resync", [&] {
        return std::ranges::count(server.calls("GET /kmxchannels/subscribers/*"), phone.ecoId,
                                  &server::Call::ecoId);
      });
    }
  }

  // The service has C1, with the others as its subscribers, and all phones know it whole.
  void beginWithChannel(Phones phones, std::string_view members = "{}") {
    service()->add(ann.ecoId, members);
    for (Phone& phone : phones) {
      if (&phone != &ann) service()->channels.at("C1").subscribers[phone.ecoId] = false;
    }
    begin(phones);
    for (Phone& phone : phones) phone.seesIn("channel", R"({"uri":"$","displayName":"*"})", news);
  }

  // Ann's; gives its id on the screens.
  std::string post(const std::string& content, const std::string& more = {}) {
    ann.say(R"({"requestListAdd":{"type":"pendingPost","elements":[
                  {"channelUri":"$","content":"$"$}]}})",
            news, content, Raw{more});
    return ann.seesIn("channelPost", R"({"content":"$"})", content)["id"];
  }

  std::string comment(Phone& phone, const std::string& postId, const std::string& content,
                      const std::string& parentId = {}) {
    phone.say(R"({"postChannelComment":{"channelUri":"$","postId":"$","content":"$"$}})", news,
              postId, content, Raw{parentId.empty() ? "" : fill(R"(,"parentId":"$")", parentId)});
    return phone.seesIn("channelPostComment", R"({"content":"$"})", content)["id"];
  }

  void subscribe(Phone& phone, const std::string& uri, const char* reason = "search") {
    phone.say(R"({"channelSubscribe":{"channelUri":"$","reason":"$"}})", uri, reason);
  }

  // The elements of the service's answer, which has the cookie, to a request for a part of a list.
  std::vector<Json> page(Phone& phone, const char* type, const std::string& id,
                         const std::string& more = {}) {
    const auto cookie = "page" + std::to_string(++pages_);
    phone.say(R"({"requestSparseElements":{"type":"$","id":"$","cookie":"$"$}})", type, id, cookie,
              Raw{more});
    const auto answer = phone.sees(R"({"sparseElements":{"cookie":"$"}})", cookie);
    EXPECT_FALSE(answer.has("temporaryError")) << answer;
    phone.settle();
    // The elements follow in a chunk without a cookie, as do those of all earlier messages.
    std::size_t earlier = 0;
    for (const auto& head : phone.shown(R"({"sparseElements":{"type":"$"}})", type)) {
      if (head.matches(fill(R"({"cookie":"$"})", cookie))) break;
      earlier += !head.has("temporaryError");
    }
    return phone.shown(R"({"sparseChunk":{"type":"$"}})", type).at(earlier)["elements"].items();
  }

  static std::vector<std::string> each(const char* key, const std::vector<Json>& elements) {
    std::vector<std::string> values;
    for (const auto& element : elements) values.push_back(element[key]);
    return values;
  }

  // A file of the user's, and what a file holds that a screen was shown.
  static std::filesystem::path picture(Phone& phone, const std::string& bytes) {
    const auto path = phone.home() / ("picture of " + std::to_string(bytes.size()));
    EXPECT_TRUE(yul::string::writeFile(path, bytes, 0600));
    return path;
  }
  static std::string contentsOf(const std::string& url) {
    std::string bytes;
    EXPECT_TRUE(url.starts_with("file://") && yul::string::readFile(url.substr(7), bytes)) << url;
    return bytes;
  }

  static void expectNothingLeft(Phone& phone) {
    phone.settle();
    for (const char* table :
         {"Channels", "ChannelData", "ChannelPosts", "PostImages", "ChannelStats",
          "ChannelOfficeHours", "ChannelNotifications", "ChannelNotificationComments",
          "ChannelConversation", "FlaggedChannelPost", "FlaggedChannelComment",
          "Conversations where ChannelId is not null", "Users where ChannelIdIdent is not null"}) {
      EXPECT_THAT(phone.sql(std::string("select * from ") + table), IsEmpty()) << table;
    }
    EXPECT_TRUE(std::filesystem::is_empty(phone.home() / "kmxcore/channels"));
  }

  const std::string news = uriOf("C1");

 private:
  unsigned pages_ = 0;
};

}  // namespace testing_support
