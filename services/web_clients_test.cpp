// The clients of the profile, goods and upgrade services against the development server: how each
// request takes each failure, and what no story of a phone can reach.
#include <gmock/gmock.h>

#include "programs/server/server.h"
#include "programs/server/services/avatars.h"
#include "programs/server/services/goods.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "services/goods/virtual_goods_manager.h"
#include "services/partner_apps/partner_app_manager.h"
#include "services/profile_service/bus_client.h"
#include "services/upgrade/version_upgrade_monitor.h"
#include "store/id_generator.h"
#include "store/messages/stickers/sticker_state.h"
#include "store/people/blocking.h"
#include "store/stats.h"
#include "testing/captured_log.h"
#include "testing/local_user.h"
#include "testing/web_client.h"
#include "transfer/avatars/avatar_manager.h"
#include "transfer/images/image_processor.h"

using namespace std::chrono_literals;
using namespace kmx::core;
using namespace kmx::data;
using server::fill;
using server::jsonReply;
using server::Reply;
using server::Server;
using testing::HasSubstr;
using testing::Not;
using testing_support::crypto;
using testing_support::LocalUser;

namespace {

struct Clients : testing_support::WebClient, LocalUser {
  explicit Clients(Server& server, const LocalUser::Options& options = {})
      : LocalUser(options), server(server) {
    yul::log::setThreshold(1);
    db.run("delete from StickerPacksNeeded");  // the pack that everybody has
    settle();
  }

  void hear(const auto&... words) {
    heard += (heard.empty() ? "" : ", ") + yul::string::printed(words...);
  }
  void change(const std::function<void(Profile::Changes&)>& fill) {
    Profile::Changes changes;
    fill(changes);
    ASSERT_TRUE(profile.update(changes));
  }
  // With all that the user interface was shown.
  std::string outcome() {
    for (const std::string& message : std::exchange(shown, {})) {
      const auto [name, body] = *yul::json::parser::Object(message).begin();
      if (name == "listChunk") continue;
      const server::Json json(body);
      hear(json.has("result") ? json["result"].str() : json.has("type") ? json["type"].str() : "");
    }
    return std::exchange(heard, {});
  }

  Server& server;
  std::string heard;
  IdGenerator ids{db};
  kmx::stats::Stats stats{db};
  kmx::img::ImageProcessor images{db.config().autoReceiveDirectory};
  AvatarManager avatars{db, profile, images, false};
  BusClient bus{
      {db, crypto(), profile, ids, dueRequests, stats, http, tokens.kmx(), avatars,
       [this](auto&, auto& image, auto&) { return hear(image.empty() ? "none" : "avatar"), false; },
       [](auto&&...) { return false; }, [this](auto, auto state) { hear(state); },
       [this](auto&) { hear("organisation"); },
       [this](auto error) { error ? hear(*error) : hear("registered"); }},
      {server.url("/profile"), server.url("/directory"), "endpoint", 524288, true}};
  VirtualGoodsManager goods{{loop, db, profile, http, ui, bus, [this](auto& id) { hear(id); }},
                            {server.url("/goods"), 720, 1280, {0644}, true, 1h, 2h, 0s}};
  PartnerAppManager apps{{db, crypto(), profile, http, ui},
                         {server.url("/goods"), {0644}, 524288, 90s, true}};
  std::optional<VersionUpgradeMonitor> upgrades;
};

struct WebClients : testing::Test {
  WebClients() {
    server.use<server::Goods>()->packs["p"] = {};
    server.use<server::Goods>()->apps["app"] = "App";
    server.use<server::Avatars>()->pictures["1002"] = "picture";
  }

  const testing_support::TempDir folder;
  Server server{folder.path()};
};

// ---- Failures

// What is heard, shown and stored after each kind of failure.
struct Outcomes {
  Outcomes(const char* always) : Outcomes(always, always, always) {}
  Outcomes(const char* temporary, const char* notFound, const char* wrongShape,
           const char* unauthorized = nullptr, const char* tooLarge = nullptr,
           const char* page = nullptr)
      : temporary(temporary),
        notFound(notFound),
        wrongShape(wrongShape),
        unauthorized(unauthorized ? unauthorized : temporary),
        tooLarge(tooLarge ? tooLarge : temporary),
        page(page ? page : temporary) {}

  std::string temporary, notFound, wrongShape, unauthorized, tooLarge, page;
};

struct Case {
  const char* name;
  const char* request;
  void (*send)(Clients&);  // also the second time
  Outcomes outcomes;
  bool renewsToken = true;       // after a 401
  const char* stored = nullptr;  // a query
};

void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

void uploadAvatar(Clients& c) {
  c.avatars.recordLocalSmallAvatar("aa", "picture");
  c.change([](auto& changes) {
    changes.avatarHash = "aa", changes.avatarState = AvatarState::UploadNeeded;
  });
  c.bus.doAvatarRequests();
}

void removeAvatar(Clients& c) {
  c.change([&](auto& changes) {
    changes.avatarState = AvatarState::UploadNeeded;
    changes.avatarDeleteUrl = c.server.url("/avatars/1001");
  });
  c.bus.doAvatarRequests();
}

void fetchAvatar(Clients& c) {
  c.bus.requestAvatar(1002, [&](auto result, auto& avatar) {
    c.hear(std::array{"got ", "later", "never"}[result], avatar.image.size() ? "a picture" : "");
  });
}

void changeOrganisation(Clients& c, OrgInfo::BusState::type state) {
  OrgInfo::update(c.db, {.orgId = "org", .busState = state, .activeSyncEnabled = true});
  c.dueRequests.orgInfo.setDirty(true);
}

void needSticker(Clients& c) { c.goods.findOrRequestSticker("p", "s"); }

constexpr char avatarFields[] =
    "select 'state ' || AvatarState || case when AvatarUploadUrl is null then '' else ' service' "
    "end"
    " || case when AvatarDeleteUrl is null then '' else ' cloud' end from Profile";
constexpr char organisation[] =
    "select OrgId || ' ' || BusState || ' due ' || OrgInfoRequestNeeded"
    " from OrgInfo, ServerRequestsState";

const Case cases[] = {
    {"Registration", "POST /profile/user/registration",
     [](auto& c) { c.bus.registrationRequest(false); }, "TemporaryServerError"},
    {"Pins", "POST */pins",
     [](auto& c) {
       c.bus.requestPin({1}, [&](auto* pins, auto) { c.hear(pins ? "pins" : "none"); });
     },
     "none"},
    {"ServiceToken",
     "POST /profile/token",
     [](auto& c) {
       c.bus.kmxTokenRequest("code", [&](auto status, auto&&...) { c.hear(status); });
     },
     {"TemporaryFailure", "PermanentFailure", "TemporaryFailure", "PermanentFailure"},
     false},
    {"GetDateOfBirth",
     "GET */uda/",
     [](auto& c) {
       c.change([](auto& changes) { changes.busProfileState = BusProfileState::DownloadNeeded; });
       c.bus.doProfileRequests();
     },
     {"DownloadNeeded, DownloadNeeded", "DownloadNeeded, DownloadNeeded", "DownloadNeeded, Synced"},
     false},
    {"PutDateOfBirth",
     "PUT */uda/",
     [](auto& c) {
       c.change([](auto& changes) {
         changes.dateOfBirth = 0, changes.busProfileState = BusProfileState::UploadNeeded;
       });
       c.bus.doProfileRequests();
     },
     {"2", "2", "0"},
     false,
     "select BusProfileState from Profile"},
    {"OwnAvatar",
     "GET /avatars/1001",
     [](auto& c) {
       c.change([&](auto& changes) {
         changes.avatarState = AvatarState::DownloadNeeded,
         changes.avatarUrl = c.server.url("/avatars/1001");
       });
       c.bus.doAvatarRequests();
     },
     {"", "none", "avatar"}},
    {"AvatarService", "GET */serviceproperties", uploadAvatar, "state 2", true, avatarFields},
    {"UploadAvatar",
     "PUT /avatars/*",
     uploadAvatar,
     {"state 2 service", "state 2", "state 0 service cloud"},
     true,
     avatarFields},
    {"UploadAvatarInfo",
     "PUT */avatarinfo",
     uploadAvatar,
     {"state 2 service", "state 2", "state 2 service"},
     true,
     avatarFields},
    {"DeleteAvatar",
     "DELETE /avatars/*",
     removeAvatar,
     {"state 2 service cloud", "state 2", "state 0 service"},
     true,
     avatarFields},
    {"DeleteAvatarInfo",
     "DELETE */avatar",
     removeAvatar,
     {"state 2 service", "state 2", "state 0 service"},
     true,
     avatarFields},
    {"LookUpAvatar",
     "GET */1002/avatar",
     fetchAvatar,
     {"later", "never", "later", "later", "got "}},
    {"DownloadAvatar",
     "GET /avatars/1002",
     fetchAvatar,
     {"later", "never", "got a picture", "never", "got "},
     false},
    {"BlockList", "GET */outercircle",
     [](auto& c) { c.bus.requestBlockedUsers([&](auto&&...) { c.hear("list"); }); }, ""},
    {"AckBlockList", "POST */ack", [](auto& c) { c.bus.ackBlockList(1); }, ""},
    {"Unblock",
     "DELETE */outercircle",
     [](auto& c) {
       c.bus.blockUser({7, 1002, {}, {}, true}, [&](auto id) { c.hear("done ", id); });
     },
     {"", "", "done 7"}},
    {"GroupMembers",
     "GET */groups",
     [](auto& c) { c.bus.getGroupMembers("g", 0, "r", [&](auto&&...) { c.hear("members"); }); },
     {"", "", "members"}},
    {"Search",
     "GET /directory/user/directory",
     [](auto& c) {
       changeOrganisation(c, OrgInfo::BusState::Synced);
       c.bus.searchCloudDirectory("q", false,
                                  [&](bool ok, auto&) { c.hear(ok ? "text" : "failed"); });
     },
     {"failed", "failed", "text"}},
    {"GetVanityPin", "GET */vanitypins",
     [](auto& c) { c.bus.getVanityPin([&](bool ok, auto&) { c.hear(ok ? "ok" : "failed"); }); },
     "failed"},
    {"SetVanityPin",
     "POST */vanitypins",
     [](auto& c) { c.bus.setVanityPin("v", [&](auto result, auto&) { c.hear(result); }); },
     {"TemporaryFailure", "TemporaryFailure", "Success"}},
    {"ResolveVanityPin", "POST */device/info",
     [](auto& c) {
       c.bus.resolveVanityPin("v", [&](bool ok, auto&&...) { c.hear(ok ? "ok" : "failed"); });
     },
     "failed"},
    {"SetOrganisation",
     "POST /directory/*",
     [](auto& c) {
       changeOrganisation(c, OrgInfo::BusState::SetNeeded), c.bus.doOrgInfoRequests();
     },
     {"org 1 due 1", "org 1 due 1", "org 0 due 0"},
     true,
     organisation},
    {"LeaveOrganisation",
     "DELETE /directory/*",
     [](auto& c) {
       changeOrganisation(c, OrgInfo::BusState::RemoveNeeded), c.bus.doOrgInfoRequests();
     },
     {"org 2 due 1", "org 2 due 1", " 0 due 0"},
     true,
     organisation},
    {"GetOrganisation", "GET /directory/*",
     [](auto& c) { changeOrganisation(c, OrgInfo::BusState::Synced), c.bus.getOrgInfo(); }, ""},
    {"OwnedPacks", "GET */stickers", [](auto& c) { c.goods.startTransfers(); }, "due", true,
     "select 'due' from StickerState where BusDirtyCount > 0"},
    {"PackDefinition", "GET /goods/stickerpacks/p", needSticker, "attempts 1", false,
     "select 'attempts ' || DownloadAttemptsCount from StickerPacksNeeded"},
    {"PackIcon",
     "GET /goods/pictures/*",
     [](auto& c) { c.db.run("delete from StickerPacks"), needSticker(c); },
     {"p, stickerPack, 1", "p, stickerPack, 1", "p, stickerPack, stickerPack, NULL"},
     false,
     "select DownloadAttemptsCount from StickerPacks"},
    {"ShopFront",
     "GET /goods/virtualgoods",
     [](auto& c) {
       c.goods.setContentParameters("a=1");
       c.goods.requestContent("", "c", VirtualGoodsUpdates::ContentType::ShopFront);
     },
     {"Failure", "Failure", "Success", {}, {}, "Success"},
     false},
    {"PartnerApp",
     "GET /goods/virtualgoods/app",
     [](auto& c) {
       c.db.run(
           "insert or replace into PartnerApps (AppId, DisplayName, Description, InstallUrl,"
           " InvokeUrl, IsRegistered) values ('app', '', '', '', '', 0)");
       c.apps.partnerAppAdd("app", "", {});
     },
     {"GeneralError, 1", "NoSuchPartnerApp, partnerApp, 0", "GeneralError, 1"},
     false,
     "select count(*) from PartnerApps"},
    {"PartnerIcon",
     "GET /goods/pictures/*",
     [](auto& c) { c.apps.partnerAppAdd("app", "", {}); },
     {"partnerApp, Success, due", "partnerApp, Success, due",
      "partnerApp, Success, partnerApp, ok"},
     false,
     "select case when IconUrl is null then 'ok' else 'due' end from PartnerApps"},
    {"UpdateCheck",
     "GET /goods/contentChange",
     [](auto& c) { c.goods.setContentParameters("a=1"), c.goods.startContentUpdateCheck(); },
     {"3600", "3600", "7200", {}, {}, "7200"},
     false,
     "select MinCheckInterval from VirtualGoodsUpdates"},
    {"Upgrade", "GET /upgrade/*",
     [](Clients& c) {
       UpgradeRequest::update(c.db, {}, {}, now() + 86400);  // by a clock that was ahead
       c.upgrades.emplace(
           VersionUpgradeMonitor::Neighbours{c.loop, c.db, c.profile, c.http, c.ui},
           VersionUpgradeMonitor::Options{c.server.url("/upgrade"), 24h, 240h, 9999});
       c.upgrades->check();
     },
     "0", false, "select ShowNotification from UpgradeNotification"},
};

struct Failures : WebClients, testing::WithParamInterface<Case> {};

TEST_P(Failures, LeaveNothingOutstanding) {
  const Case& c = GetParam();
  using Then = server::HttpServer::Then;
  const std::pair<Reply, std::string> failures[] = {
      {{.status = 401}, c.outcomes.unauthorized},
      {{.status = 404}, c.outcomes.notFound},
      {{.status = 429}, c.outcomes.temporary},
      {{.status = 500, .body = std::string(40000, 'x')}, c.outcomes.temporary},
      {{.raw = "", .then = Then::Close}, c.outcomes.temporary},
      {{.raw = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n{}", .then = Then::Close},
       c.outcomes.temporary},
      {{.raw = "HTTP/1.1 200 OK\r\n\r\n" + std::string(5 << 20, ' '), .then = Then::Close},
       c.outcomes.tooLarge},  // for any of them
      {jsonReply(R"({"unexpected":true})"), c.outcomes.wrongShape},
      {{.body = "\r\n<html>Welcome to our network</html>"}, c.outcomes.page},
  };
  for (const auto& [failure, expected] : failures) {
    SCOPED_TRACE(testing::Message()
                 << failure.status << ' ' << failure.raw.value_or("whole").substr(0, 60));
    Clients clients(server);
    server.script(c.request, failure, Server::always);
    server.forget();
    c.send(clients);
    clients.settle();
    const std::size_t calls = server.calls(c.request).size();
    ASSERT_GT(calls, 0u);
    clients.hear(clients.outcome());
    if (c.stored) clients.hear(clients.db.value(c.stored));
    EXPECT_EQ(clients.outcome(), expected);
    EXPECT_EQ(clients.tokensAsked, failure.status == 401 && c.renewsToken ? 2 : 1);

    if (c.name == std::string("UpdateCheck")) continue;  // only its timer repeats it
    c.send(clients);
    clients.settle();
    EXPECT_GT(server.calls(c.request).size(), calls);
  }
}

INSTANTIATE_TEST_SUITE_P(Of, Failures, testing::ValuesIn(cases), testing::PrintToStringParamName());

// ---- Registration

TEST_F(WebClients, AWhiteLabelEditionRegisters) {
  const auto reply = [](const char* status, const char* key) {
    return jsonReply(fill(R"({"accountStatus":"$","pin":"2A000001","sessionKey":"$",
        "encryptedRegistrationKey":"cmVn","registrationPassword":"cHc=","registrationId":77,
        "displayName":"Ann","personalMessage":"hi"})",
                          status, key));
  };
  const std::tuple<Reply, const char*> cases[] = {
      {reply("Created", "a2V5"), "registered, 77 key reg pw 1, "},
      {reply("Restored", "a2V5"), "registered, 77 key reg pw 2, Ann hi"},
      {reply("SwitchRequired", "?"), "registered, 0    2, Ann "},
      {reply("Created", "?"), "TemporaryServerError, 0    0, "},
      {reply("Created ", "a2V5"), "TemporaryServerError, 0    0, "},
  };
  for (const auto& [answer, expected] : cases) {
    Clients c(server, {.registrationKey = "", .whitelabelId = "brand"});
    const testing_support::CapturedLog log;
    server.forget();
    server.script("POST /profile/domains/brand/user/registration", answer, Server::always);
    c.bus.registrationRequest(true);
    c.bus.registrationRequest(true);  // one is outstanding
    c.settle();
    const auto& p = c.profile;
    c.hear(p->registrationId.value_or(0), ' ', p->keyNegoEncryptionKey, ' ',
           p->encryptedRegistrationKey, ' ', p->registrationPassword, ' ',
           int{Globals::get(c.db, Globals::setupAccount)});
    c.hear(p->displayName == "Ann" ? "Ann " + p->personalMessage : "");
    EXPECT_EQ(c.outcome(), expected);
    const auto call = server.awaitCall("POST *");
    EXPECT_THAT(call.target,
                testing::ContainsRegex(
                    "\\?userId=qZk-NkcGgWq6PiVxeFDCbJzQ2J0&endpointId=endpoint"
                    "&platform=android&osVersion=4.4.2.0&clientVersion=2560&.*switch=true$"));
    EXPECT_EQ(call.headers.get("X-KMX-Token"), "the token");
    EXPECT_THAT(log.text(), Not(HasSubstr("a2V5")));
  }
}

// ---- Servers that can't be trusted

TEST_F(WebClients, TheTokenGoesToTheProfileServiceOnly) {
  std::atomic<int> visits = 0;
  const server::HttpServer elsewhere([&](const auto& request) {
    ++visits;
    EXPECT_EQ(request.headers.get("X-QAID-Token") + request.headers.get("Authorization"), "");
    EXPECT_NE(request.headers.get("User-Agent"), "");
    return Reply{.body = "picture"};
  });
  const auto redirect = [](const std::string& url) {
    return Reply{.status = 302, .headers = {"Location: " + url}};
  };
  Clients c(server);
  server.script("GET */1002/avatar", redirect("/profile/moved"));
  server.script("GET /profile/moved", redirect(elsewhere.url("/")));
  fetchAvatar(c), c.settle();
  EXPECT_EQ(visits, 1);
  fetchAvatar(c), uploadAvatar(c), needSticker(c), c.apps.partnerAppAdd("app", "", {}), c.settle();
  removeAvatar(c), c.settle();

  EXPECT_GT(server.calls().size(), 10u);
  for (const auto& call : server.calls()) {
    EXPECT_EQ(call.headers.get("X-QAID-Token"), call.matches("* /profile/*") ? "the token" : "")
        << call.target;
  }
  EXPECT_EQ(server.awaitCall("PUT /avatars/*").headers.get("X-Avatar-Ticket"), "add");
}

TEST_F(WebClients, AStickerComesThoughOthersDont) {
  Clients c(server);
  server.use<server::Goods>()->packs["cats"] = {"purr"};
  for (int i = 10; i < 30; ++i) c.goods.findOrRequestSticker("none" + std::to_string(i), "s");
  c.goods.findOrRequestSticker("cats", "purr");
  c.settle();
  EXPECT_TRUE(c.goods.findOrRequestSticker("cats", "purr", false));
  EXPECT_EQ(server.calls("GET /goods/stickerpacks/none*").size(), 20u);
}

TEST_F(WebClients, NamesLeadNeitherFilesNorRequestsAstray) {
  Clients c(server);
  const std::string outside = (folder / "out").string(), climbing = "../../../../../.." + outside;
  for (const std::string& id : {climbing, outside, std::string(".."), std::string("a?b#c")}) {
    server.use<server::Goods>()->packs[id] = {id};
    server.use<server::Goods>()->apps[id] = id;
    c.goods.findOrRequestSticker(id, id);
    c.apps.partnerAppAdd(id, "", {});
    c.settle();
    EXPECT_TRUE(c.goods.findOrRequestSticker(id, id)) << id;
  }
  EXPECT_FALSE(std::filesystem::exists(outside));
  int pictures = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(c.db.folder())) {
    const std::string path = entry.path().lexically_relative(c.db.folder());
    if (!entry.is_regular_file() || path.starts_with("data/")) continue;
    EXPECT_THAT(path,
                testing::MatchesRegex("(stickers|apps)/[0-9]+/(icon|(icons|thumbnails)/[0-9]+)"));
    ++pictures;
  }
  EXPECT_EQ(pictures, 4 * 4);

  server.script("GET */1002/avatar", jsonReply(R"([{"imageSize":1,"url":"file:///etc/passwd"}])"));
  c.outcome();
  fetchAvatar(c), c.settle();
  EXPECT_EQ(c.outcome(), "later");
}

// ---- Choices

TEST_F(WebClients, TheLargestAvatarOfEachSizeIsChosen) {
  Clients c(server);
  std::vector<std::string> sizes;
  for (const int size : {0, 100, 32768, 40000, 131072, 131073}) {
    server.use<server::Avatars>()->pictures[std::to_string(size)] = std::to_string(size);
    sizes.push_back(fill(R"({"imageSize":$,"url":"$$"})", size, server.url("/avatars/"), size));
  }
  server.script("GET */1002/avatar", jsonReply(server::arrayOf(sizes).json));
  c.bus.requestAvatar(1002,
                      [&](auto, auto& avatar) { c.hear(avatar.image, ' ', *avatar.largeUrl); });
  c.settle();
  EXPECT_EQ(c.outcome(), "32768 " + server.url("/avatars/131072"));
}

TEST_F(WebClients, APackBecomesOwnedAlthoughAMessageAskedFirst) {
  Clients c(server);
  StickerPackNeeded(c.db, StickerPackNeeded::New{"p", "s"});
  StickerPackNeeded(c.db, {"p", {}, {}, StickerPackNeeded::Reason::OwnedElsewhere, 5});
  c.goods.startTransfers();
  c.settle();
  EXPECT_EQ(c.db.value("select TimeOwned from StickerPacks"), "5");
  EXPECT_EQ(server.awaitCall("GET /goods/stickerpacks/*").target,
            "/goods/stickerpacks/p?lang=en_US&resolution=720x1280&platform=android");
}

TEST_F(WebClients, AnOldAvatarMovesToTheCloudWithoutNoticeToContacts) {
  Clients c(server);
  c.avatars.recordLocalSmallAvatar("aa", "picture");
  c.change(
      [](auto& changes) { changes.avatarHash = "aa", changes.avatarState = AvatarState::InSync; });
  for (int pass = 0; pass < 2; ++pass) c.bus.doAvatarRequests(), c.settle();
  EXPECT_EQ(c.db.value(avatarFields), "state 0 service cloud");
  EXPECT_EQ(server.calls("PUT /avatars/*").size(), 1u);
  EXPECT_THAT(server.awaitCall("PUT */avatarinfo").body, Not(HasSubstr("PinList")));
}

TEST_F(WebClients, ServiceTokenAndGroupMembersAreHandedOn) {
  Clients c(server);
  server.script("POST /profile/token",
                jsonReply(R"({"expirationTime":1,"kmxToken":"t","secret":"s"})"));
  c.bus.kmxTokenRequest("code", [&](auto status, auto token, auto secret, auto validity) {
    c.hear(status, ' ', *token, ' ', *secret, ' ', validity->count());
  });
  c.settle();
  server.script("GET */groups", jsonReply(R"({"name":"n"})"), Server::always);
  c.bus.getGroupMembers("a&b", 5, "why", [&](auto& id, auto* members) {
    c.hear(id, ' ', members->get("name").asString());
  });
  c.settle();
  EXPECT_EQ(c.outcome(), "Ok t s 0, a&b n");
  EXPECT_THAT(server.awaitCall("GET */groups").target,
              testing::EndsWith("?groupId=a%26b&timeOfLastRequest=5&reasonForRequest=why"));
}

TEST_F(WebClients, AnUnchangedDocumentIsGoodForLonger) {
  Clients c(server);
  server.script("GET /goods/attachment",
                {.headers = {"ETag: \"1\"", "X-KMX-Goods-CntUpTs: 1"}, .body = "menu"});
  c.goods.setContentParameters("a=1");
  for (int i = 0; i < 3; ++i) {  // it comes expired, is confirmed, and is fresh
    c.goods.requestContent("", "c", VirtualGoodsUpdates::ContentType::Attachments);
    c.settle();
  }
  EXPECT_EQ(c.outcome(), "Success, Success, Success");
  const auto calls = server.calls("GET /goods/attachment");
  ASSERT_EQ(calls.size(), 2u);
  EXPECT_EQ(calls[1].target, "/goods/attachment?a=1&timestamp=1");
  EXPECT_EQ(std::filesystem::file_size(c.db.config().vgoodsDirectory + "/attachments"), 4u);
}

TEST_F(WebClients, TheGoodsServiceSaysWithinBoundsHowOftenItIsAsked) {
  const std::pair<std::string, const char*> cases[] = {
      {"90", "5400"}, {"-1", "3600"}, {"999", "7200"}, {"soon", "3600"}};
  for (const auto& [minutes, seconds] : cases) {
    Clients c(server);
    server.script("GET /goods/contentChange",
                  {.headers = {"X-KMX-Goods-Refresh: " + minutes}, .body = "{}"});
    c.goods.setContentParameters("a=1"), c.goods.startContentUpdateCheck(), c.settle();
    EXPECT_EQ(c.db.value("select MinCheckInterval from VirtualGoodsUpdates"), seconds) << minutes;
  }
}

TEST_F(WebClients, WhatIsDueWaitsForAToken) {
  Clients c(server);
  c.tokens.kmx().reset(false);
  EXPECT_FALSE(c.bus.requestPin({1}, {}));
  uploadAvatar(c), c.bus.doRequests(), c.bus.doRequests(), c.settle();
  EXPECT_EQ(c.db.value(avatarFields), "state 0 service cloud");
  EXPECT_EQ(server.calls("PUT /avatars/*").size(), 1u);
}

TEST_F(WebClients, AFailingGoodsServiceIsLeftAlone) {
  Clients c(server);
  for (int i = 0; i < 11; ++i) c.apps.partnerAppAdd("none", "", {}), c.settle();
  EXPECT_EQ(server.calls("GET /goods/*").size(), 10u);
  EXPECT_THAT(c.outcome(), testing::EndsWith("NoSuchPartnerApp, GeneralError"));
}

TEST_F(WebClients, ContentParametersMustBeAQuery) {
  Clients c(server);
  for (const char* const good : {"a=1&b", "a_1==%20", ""})
    EXPECT_TRUE(c.goods.setContentParameters(good));
  for (const char* const bad : {"a=1&&b", "a b", "=1", "a&", "a=\n", "a/b"}) {
    EXPECT_FALSE(c.goods.setContentParameters(bad)) << bad;
  }
}

}  // namespace
