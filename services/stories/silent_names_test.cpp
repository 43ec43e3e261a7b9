#include <algorithm>

#include "testing/story.h"

namespace testing_support {
namespace {

using namespace std::chrono_literals;

auto durationOf(const auto& act) {
  const auto start = std::chrono::steady_clock::now();
  act();
  return std::chrono::steady_clock::now() - start;
}

// A Wi-Fi without Internet behind it. A busy machine holds up some of the tries, but not all.
TEST_F(Story, WhereNoNameIsFoundTheScreenIsAnsweredAndTheCoreStops) {
  ann.options.settings.core = {{"bus.baseUrl", "http://profile.invalid/"},
                               {"vgoods.urlPrefix", "http://goods.invalid/"},
                               {"partnerApp.responseTimeout", "1"}};
  ann.loseNames();
  ann.setUp();
  auto answer = 1h + 0ns, end = answer;
  for (int tries = 0; tries < 5 && (answer > 1s || end > 2s); ++tries) {
    ann.start();
    ann.awaitLog("Token[kmx]: Refreshed", tries + 1);
    ann.pass();  // the profile service is looked for until the end
    ann.say(R"({"partnerAppAdd":{"appId":"chess"}})");
    ann.sees(R"({"partnerAppAddResponse":{"result":"GeneralError"}})");  // given up
    answer = std::min(answer, durationOf([&] { ann.settle(); }));
    end = std::min(end, durationOf([&] { ann.stop(); }));
  }
  EXPECT_LT(answer, 1s);
  EXPECT_LT(end, 2s);
}

}  // namespace
}  // namespace testing_support
