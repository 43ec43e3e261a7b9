#pragma once

#include <gmock/gmock.h>

#include <algorithm>

#include "programs/server/services/messaging/messaging.h"
#include "testing/story.h"

namespace testing_support {

// A story in which the messaging server plays a part.
struct AccountStory : Story {
  using Lines = std::vector<std::string>;

  auto messaging() { return server.use<server::Messaging>(); }

  static void isSetUp(Phone& phone) { phone.seesGlobal("setupState", R"({"state":"Success"})"); }

  // The nth message of a type that anybody has sent.
  server::Packet awaitSent(yul::yul_im::Message::type type, std::size_t nth = 1) {
    return server.awaitPacket(server::carrying(type), nth);
  }
  std::size_t countSent(yul::yul_im::Message::type type) {
    return std::ranges::count_if(server.packets(), server::carrying(type));
  }

  // Categories and contacts, a line for each.
  static Lines listOn(Phone& phone) {
    return phone.sql(
        "select CategoryId || ' ' || Name from Categories union all"
        " select Pin || ' in ' || CategoryId || ' ' || Nickname from Contacts join Users using "
        "(UserId)"
        " order by 1");
  }
  Lines listOnServer(const Phone& phone) {
    const auto service = messaging();
    const auto& book = service->records.at(phone.registrationId).book;
    Lines lines;
    for (const auto& [id, category] : book.categories) {
      lines.push_back(std::to_string(id) + ' ' + category.name);
    }
    for (const auto& contact : book.contacts) {
      lines.push_back(contact.pin + " in " + std::to_string(contact.category) + ' ' +
                      contact.nickname);
    }
    std::ranges::sort(lines);
    return lines;
  }
  // Waits until the phone has nothing more to tell or ask, and has what the server has.
  Lines inStep(Phone& phone) {
    eventually("the lists to agree", [&] {
      return phone.sql("select * from ContactListRequests").empty() &&
             listOn(phone) == listOnServer(phone);
    });
    return listOnServer(phone);
  }
};

// So many people who have no phone.
inline std::vector<server::Account> crowd(unsigned size) {
  std::vector<server::Account> people;
  for (unsigned i = 0; i < size; ++i) {
    people.push_back({std::to_string(30000000 + i), 5000 + i, {}, "Person " + std::to_string(i)});
  }
  return people;
}

}  // namespace testing_support
