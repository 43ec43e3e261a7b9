#pragma once

#include <gmock/gmock.h>

#include <set>

#include "programs/server/services/advertising.h"
#include "testing/ads.h"
#include "testing/story.h"

namespace testing_support {

// A story with ads in it.
struct AdStory : Story {
  // Ads are refused until the tokens of this run have come.
  static void awaitTokens(Phone& phone) {
    eventually("the tokens for ads", [&] {
      const std::string all = phone.log(), run = all.substr(all.rfind("marlow::Ads: Constructed"));
      return std::ranges::all_of(std::array{"ad", "tag", "channels"}, [&](const std::string& name) {
        return run.find("Token[" + name + "]: Refreshed") != run.npos;
      });
    });
  }
  void startWithAds(Phones phones) {
    startAsContacts(phones);
    for (Phone& phone : phones) awaitTokens(phone);
  }
  // From a new phone on: only then are the document and invitations asked for at once.
  static void signUp(Phone& phone) {
    phone.start();
    phone.logIn();
    awaitTokens(phone);
    phone.say(R"({"setupSkip":{}})");
    phone.seesGlobal("setupState", R"({"state":"Success"})");
  }
  static void killAndStart(Phone& phone) {
    phone.kill();
    phone.start();
    awaitTokens(phone);
  }

  std::string image(const std::string& name) { return server.url("/advertising/images/" + name); }
  void place(const AdText& ad) { server.use<server::Advertising>()->place(ad.json()); }
  // A post with two panels, three images and all actions, each tracked by a URL of its name.
  AdText richAd(const std::string& placement, const std::string& members = {}) {
    return {
        .type = "DPAU",
        .placement = placement,
        .members = fill(R"("logoUrl":"$")", image("logo")) + (members.empty() ? "" : ',' + members),
        .panels = fill(R"({"id":"m","imageUrl":"$","actions":[{"id":"open","panel":"f"},
              {"id":"render","trackingUrls":["render"]},{"id":"view","trackingUrls":["view"]},
              {"id":"hide","trackingUrls":["hide"]},{"id":"block","trackingUrls":["block"]},
              {"id":"share","trackingUrls":["share"]},{"id":"browse","url":"http://shop"}]},
              {"id":"f","imageUrl":"$","actions":[{"id":"view","trackingUrls":["open"]},
              {"id":"browse","url":"http://shop/more","trackingUrls":["browse"]}]})",
                       image("small"), image("large"))};
  }

  // The element of a post that Ann has asked for.
  Json fetch(const AdText& ad) {
    place(ad);
    askForPost();
    ann.ads.sees(R"({"requestPostAdSuccess":{}})");
    return ann.ads.sees(R"({"listAdd":{"elements":[{"type":"Post"}]}})")["elements"].at(0);
  }
  void askForPost() { ann.ads.say(R"({"requestPostAd":{"prefetch":false}})"); }
  void track(const std::string& id, const char* action, const char* context = "Banner") {
    ann.ads.say(R"({"trackAd":{"id":"$","action":"$","context":"$"}})", id, action, context);
  }
  // The list ids of the ads that match.
  static std::vector<std::string> listed(Phone& phone, const std::string& criteria = "{}") {
    phone.settle();
    phone.ads.forget();
    phone.ads.say(R"({"requestListMatching":{"type":"ad","criteria":$}})", Raw{criteria});
    std::vector<std::string> ids;
    for (const Json& ad : phone.ads.sees(R"({"listChunk":{"last":true}})")["elements"].items()) {
      ids.push_back(ad["id"]);
    }
    return ids;
  }

  // How many of the tags that the service has accepted match.
  std::size_t tags(const std::string& pattern) {
    return std::ranges::count_if(
        server.use<server::Advertising>()->tags,
        [&](const std::string& tag) { return Json(tag).matches(pattern); });
  }
  void awaitTag(const std::string& pattern) {
    eventually("the tag " + pattern, [&] { return tags(pattern) > 0; });
  }

  // All below the folder of images: "P_1", "P_1/sponsor".
  static std::set<std::string> imageFiles(const Phone& phone) {
    const auto folder = phone.home() / "kmxcore/adsImages";
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      files.insert(entry.path().lexically_relative(folder));
    }
    return files;
  }
  static std::vector<std::string> adsSql(Phone& phone, const std::string& statement) {
    return phone.sql(statement, "kmxcore/ads.db");
  }
};

}  // namespace testing_support
