#include <fstream>

#include "programs/server/services/messaging/keys.h"
#include "programs/server/services/messaging/messaging.h"
#include "testing/story.h"

namespace {

using namespace testing_support;
using namespace yul::yul_im;
using server::Messaging;

struct Registering : Story {
  static void isSetUp(Phone& phone) { phone.seesGlobal("setupState", R"({"state":"Success"})"); }
};

TEST_F(Registering, ANewAccount) {
  ann.start();
  ann.logIn();
  ann.say(R"({"setupSkip":null})");
  isSetUp(ann);
}

}  // namespace
