#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>

#include "groups/analytics/kgx_ztl_emitter.h"
#include "groups/common/pin_set.h"
#include "groups/common/profile.h"
#include "platform/ztl.h"
#include "ports/analytics/ztl_emitter.h"
#include "ports/ui/message_sender.h"
#include "runtime/pin/pin.h"
#include "testing/captured_log.h"
#include "testing/platform.h"
#include "testing/temp_dir.h"

using kmx::metrics::Emitter;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using Group = kgx::metrics::Emitter::Event;

struct AnalyticsTest : testing::Test {
  explicit AnalyticsTest(const char* enabled = "1") {
    testing_support::setPlatform(folder.path(), {{"analytics.dir", folder.path()},
                                                 {"analytics.usage", enabled},
                                                 {"analytics.compliance", enabled}});
    library.emplace();
  }

  // What was recorded last, behind its time.
  std::string last(const char* file) const {
    std::ifstream lines(folder / file);
    std::string line, last;
    while (std::getline(lines, line)) last = line;
    return last.empty() ? last : last.substr(last.find("\"user\""));
  }

  const testing_support::TempDir folder;
  std::optional<ZTL::ZTL> library;
};

TEST_F(AnalyticsTest, RecordsWhatTheCoreReports) {
  std::vector<std::string> sent;
  kmx::kmxds::MessageSender sender("kmxds",
                                   [&](const auto& json, const auto&) { sent.push_back(json); });
  kmx::ztl::ZtlEmitter emitter(*library, sender);
  using IdType = Emitter::IdType;
  const struct {
    std::function<void(Emitter&)> report;
    const char *file, *line;
  } cases[] = {
      {[](auto& e) { e.clickPBox(-5, true, "h", IdType::Pin); }, "usage.jsonl",
       R"("user":"","app":"","name":"clickPBox","values":{"pcid":"-5","isInstalled":"1",)"
       R"("hashedId":"h","idType":"Pin"},"personal":{"hashedId":"3"}})"},
      {[](auto& e) { e.clickPBoxItem(5, false, "h", IdType::type{7}, 2); }, "usage.jsonl",
       R"("values":{"pcid":"5","isInstalled":"0","hashedId":"h","idType":"*unknown* [code=7]",)"
       R"("icon":"2"},"personal":{"hashedId":"1"}})"},
      {[](auto& e) { e.tpaRegister(1, {}, "2", "n", "v"); }, "usage.jsonl",
       R"("values":{"pcid":"1","appVersion":"2","appName":"n","appVendor":"v"}})"},
      {[](auto& e) { e.tpaRegister(1, "id", "2", "n", "v"); }, "usage.jsonl",
       R"("values":{"pcid":"1","appID":"id","appVersion":"2","appName":"n","appVendor":"v"}})"},
      {[](auto& e) { e.removePBoxItems(1, 2, "menu"); }, "usage.jsonl",
       R"("values":{"eventPath":"menu","pcid":"1","count":"2"}})"},
      {[](auto& e) { e.pictureSent(1, "small", 2, "jpg", false, "chat"); }, "usage.jsonl",
       R"("values":{"eventPath":"chat","rawSize":"1","sizeCategory":"small","sizeSent":"2",)"
       R"("type":"1:1","fileExtension":"jpg"}})"},
      {[](auto& e) { e.setUserName("Ann", "Lee"), e.wipe({}); }, "usage.jsonl",
       R"("user":"Ann Lee","app":"","name":"wipe","values":{"reason":"SetupFailed"}})"},
      {[](auto& e) { e.message({}, yul::pin::Pin("1"), "2", "\"hi\"", {}, 0); }, "compliance.jsonl",
       R"("app":"kmxmessage","name":"message","values":{"Name.ID":"","Type":"Text",)"
       R"("Sender":"00000001","Receiver":"2","Time":"1970\/01\/01 00:00:00","Text":"\"hi\"",)"
       R"("Description":"","Server Log Date":"","Command":"","UID":"","Log Version":"1.0"}})"},
      {[](auto& e) { e.contactAdded(yul::pin::Pin("1"), "n", "m", "d"); }, "compliance.jsonl",
       R"("app":"kmxcontact","name":"contactAdded","values":{"Name.ID":"","Id":"00000001",)"
       R"("Name":"n","Status Message":"m","Status Description":"d","Server Log Date":"",)"
       R"("Command":"","UID":"","Log Version":"1.0"}})"},
  };
  for (const auto& c : cases) {
    c.report(emitter);
    EXPECT_THAT(last(c.file), EndsWith(c.line));
  }
  struct stat file;
  ASSERT_EQ(::stat((folder / "usage.jsonl").c_str(), &file), 0);
  EXPECT_EQ(file.st_mode & 0777, 0600u);

  emitter.deliveryFailed("5", "Stale");
  EXPECT_THAT(sent, ElementsAre(R"({"eventReport":{"eventType":"deliveryFailure",)"
                                R"("deliveryFailureMessageId":"5",)"
                                R"("deliveryFailureErrorMessage":"Stale"}})"));
}

TEST_F(AnalyticsTest, RecordsWhatGroupsReport) {
  const testing_support::CapturedLog log;
  const kgx::core::Profile profile{.pin = yul::pin::Pin("a"), .displayName = "Ann"};
  int lookups = 0;
  kmx::ztl::KgxZtlEmitter emitter(
      *library, "kgxgroups", profile,
      [&](std::uint32_t id) {
        ++lookups;
        return "group " + std::to_string(id);
      },
      [](std::uint32_t, kgx::utils::PinSet& members) {
        for (const char* pin : {"b", "A", "b", "x"}) members.add(std::string(pin));
        members.add(yul::pin::Pin());
      });

  emitter.listEvent(Group::ListCreate, "0000000a", 7, true, "hush", {}, "secret");
  EXPECT_THAT(
      last("compliance.jsonl"),
      HasSubstr(R"("app":"kgxgroups","name":"kgxEvent","values":{"Name.ID":"",)"
                R"("Event Name":"ListCreate","Name":"Ann","PIN":"0000000a","Sender":"0000000a",)"
                R"-("Receiver":"Pins(0000000a,0000000b)","GroupName":"group 7",)-"
                R"("EventType":"Protected","EventKey":"","GroupConversation":"","Message":"",)"
                R"("Caption":"","Filename":"","Summary":"","Description":"","Location":"",)"
                R"("Notes":"","ListTitle":"hush","ListItem":"","Title":"","Assigned":"",)"
                R"("Comment":"secret","Send\/Received":")"));
  emitter.conversationEvent(Group{40}, "0000000b", 7, false, "g", "c", "k", "hush");
  EXPECT_THAT(last("compliance.jsonl"),
              HasSubstr(R"("Event Name":"*unknown* [code=40]","Name":"Ann","PIN":"0000000a",)"
                        R"("Sender":"0000000b","Receiver":"","GroupName":"g",)"
                        R"("EventType":"Unprotected","EventKey":"k","GroupConversation":"c",)"
                        R"("Message":"hush",)"));
  emitter.memberEvent(Group::GroupContactAdd, "0000000b", "hush", {});
  EXPECT_THAT(last("compliance.jsonl"),
              HasSubstr(R"("GroupName":"","EventType":"","EventKey":"")"));
  EXPECT_EQ(lookups, 1);
  EXPECT_THAT(log.text(), Not(HasSubstr("hush")));
}

struct AnalyticsOff : AnalyticsTest {
  AnalyticsOff() : AnalyticsTest("0") {}
};

TEST_F(AnalyticsOff, RecordsNothing) {
  kmx::ztl::KmxZtlEmitter(*library).wipe({});
  kmx::ztl::KmxZtlEmitter(*library).contactAdded(yul::pin::Pin("1"), "n", "m", "d");
  const kgx::core::Profile profile;
  kmx::ztl::KgxZtlEmitter(*library, "kgxgroups", profile, {}, {})
      .calendarEvent({}, profile.pin.text(), 7, true, "", "", "", "");
  EXPECT_FALSE(std::filesystem::exists(folder / "usage.jsonl"));
  EXPECT_FALSE(std::filesystem::exists(folder / "compliance.jsonl"));
}

TEST_F(AnalyticsOff, KeepsWhetherToArchive) {
  const struct {
    const char* notification;
    bool readable, archiving;
  } cases[] = {
      {R"({"services":[{"serviceName":"x"},{"serviceName":"archiving","status":"active"}]})", true,
       true},
      {R"({"services":[]})", true, true},
      {R"({"services":3)", false, true},
      {R"({"services":[{"serviceName":"archiving","status":"inactive"}]})", true, false},
  };
  EXPECT_FALSE(library->IsArchivingEnabled());
  for (const auto& c : cases) {
    EXPECT_EQ(library->SetCorpLiableEntitlement(c.notification), c.readable);
    EXPECT_EQ(ZTL::ZTL().IsArchivingEnabled(), c.archiving) << c.notification;
  }
}
