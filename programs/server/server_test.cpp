/*
 * Starts two phones as contacts, bob's with a database key, and checks rows in both databases,
 * also after a kill, restart and stop.
 */
#include "testing/story.h"

using namespace testing_support;

TEST_F(Story, PhonesKeepTheirHomesAcrossStopsAndKills) {
  bob.options.databaseKey = "secret";
  startAsContacts({ann, bob});
  for (Phone* phone : {&ann, &bob}) {
    EXPECT_EQ(phone->sql("select count(*) from Contacts"), std::vector<std::string>{"1"});
    phone->kill();
    phone->start();
    phone->stop();
    EXPECT_EQ(phone->sql("select Pin from Users where UserId = 0"), std::vector{phone->pin});
  }
}
