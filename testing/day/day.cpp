/*
 * Plays a random day of several phones. Deeds are drawn from a text file by weight, and their gaps
 * are filled with things the screens have shown or with things made up. dawn() sets up the
 * contacts, chats and groups; then doSomething() draws on what goOn() has gathered from the
 * screens. After watchScreens(), goOn() feeds mirrors as well, which expectTrueScreens() checks.
 * The seed is printed, so that the same dice can be had again.
 */
#include "testing/day/day.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iostream>

#include "programs/server/services/advertising.h"
#include "programs/server/services/channels/channels.h"
#include "programs/server/services/goods.h"
#include "runtime/text/files.h"
#include "testing/ads.h"
#include "testing/pictures.h"
#include "testing/protected_world.h"

namespace testing_support {
namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t cloudFiles = 0x400;  // a capability
constexpr char nowhere[] = "127.0.0.1:1";

std::vector<Day::Deed> readDeeds() {
  std::vector<Day::Deed> deeds;
  std::ifstream file(sourceFolder() / "testing/day/deeds.txt");
  for (std::string line; std::getline(file, line);) {
    // A line that begins with a space continues the form of the deed before it, so the first deed
    // can't begin with one.
    if (line.starts_with(' ')) {
      deeds.back().form += line;
    } else if (!line.empty() && line[0] != '#') {
      // A line has a number, a single digit and the form: "12 1 {...}" gives 12, 1 and all from
      // the brace on. The digit must stand exactly two places before the brace.
      const auto form = line.find('{');
      deeds.push_back({std::stoi(line), line[form - 2] - '0', line.substr(form)});
    }
  }
  if (deeds.empty()) throw std::runtime_error("No deeds were found");
  return deeds;
}

// There is at least one part, even of an empty text, so callers may take [0] or back() unasked.
// "a||b" gives three parts.
std::vector<std::string> split(std::string_view text, char separator) {
  std::vector<std::string> parts(1);
  for (const char c : text) c == separator ? void(parts.emplace_back()) : parts.back().push_back(c);
  return parts;
}

// Whether it has all that the form wants of an element of its type.
bool serves(const Seen::Element& element, const std::string& type, const std::string& form) {
  const std::string opening = '<' + type + '.';
  // One element fills all the gaps of its type, so it must meet the wishes of each. "<message.id
  // status=Read>" wants an "id" of any value, and a "status" that is "Read".
  for (std::size_t at = 0; (at = form.find(opening, at)) != form.npos;) {
    at += opening.size();
    for (const std::string& wish : split(form.substr(at, form.find('>', at) - at), ' ')) {
      const auto sides = split(wish, '=');
      const auto value = element.values.find(sides[0]);
      // "@" stands for the list's id, which isn't among the values. It has no "=", so the next
      // line never touches the missing value.
      if (wish == "@" ? element.listId.empty() : value == element.values.end()) return false;
      if (sides.size() == 2 && value->second != sides[1]) return false;
    }
  }
  return true;
}

}  // namespace

// When minutes are given, the clock alone decides and the steps don't count. A text that isn't a
// number counts as 0 minutes, which ends the stint at once.
bool Stint::goesOn(int step, int usualSteps) const {
  if (!minutes_) return step < usualSteps;
  return std::chrono::steady_clock::now() < begun_ + std::chrono::minutes(std::atoi(minutes_));
}

unsigned firstSeed() { return std::getenv("KMX_SEED") ? std::atol(std::getenv("KMX_SEED")) : 1; }

// Climbs from the running program to the first folder with a packages.txt. Without one it ends at
// the root, and readDeeds() then throws as it finds no deeds.
fs::path sourceFolder() {
  fs::path folder = fs::read_symlink("/proc/self/exe").parent_path();
  while (!fs::exists(folder / "packages.txt") && folder.has_relative_path())
    folder = folder.parent_path();
  return folder;
}

Day::Day(unsigned seed) : dice(seed), deeds(readDeeds()) {
  std::cout << "KMX_SEED=" << seed << std::endl;
  // A deed is in the lots as often as its weight says: with weights 3 and 1, the first comes up
  // three times in four. The lots point into deeds, which therefore must not change afterwards.
  for (const Deed& deed : deeds) lots_.insert(lots_.end(), deed.weight, &deed);
  for (Phone* phone : {&ann, &bob, &cat, &dan}) {
    phone->options.country = "CA";
    // Whatever URL it is given, it stays on this machine.
    phone->options.environment = {{"http_proxy", nowhere},
                                  {"https_proxy", nowhere},
                                  {"all_proxy", nowhere},
                                  {"no_proxy", "127.0.0.1,localhost"}};
  }
  ann.options.capabilities = plainClient | cloudFiles;
  bob.options.capabilities = manualClient;
  cat.options.capabilities = manualClient | cloudFiles;

  while (contents_["file"].size() < 40000) contents_["file"] += words;
  // The keys are the words that stand in the gaps of a form. Texts must begin with the usual
  // words, since prv_makeUp() tells them from pictures by that.
  contents_["note"] = words;
  contents_["photo"] = makeJpeg(samplePixels(700, 500));
  contents_["icon"] = makeJpeg(samplePixels(40, 40));
  fs::create_directories(files / "room/for/relative/paths");
  fs::current_path(files / "room/for/relative/paths");
}

// The working folder is that of the whole process, so it can't be left inside this day's files.
Day::~Day() {
  server.behave();
  fs::current_path(formerFolder_);
}

// The services get their content before the phones start. The last round of requests makes the
// screens list what has been set up, so that the first deeds find something to refer to.
void Day::dawn() {
  server.use<server::Goods>()->apps["game"] = "Game";
  server.use<server::Advertising>()->publish(adsDocument());
  {
    const auto service = server.use<server::Channels>();
    service->featured = {service->add(ann.ecoId)};
    service->channels.at("C1").subscribers = {{bob.ecoId, true}, {cat.ecoId, false}};
    service->addPost("C1", fill(R"({"content":"$"})", words));
  }
  startAsContacts({ann, bob, cat});
  for (Phone* phone : phones) phone->seesIn("channel", R"({"displayName":"*"})");
  for (Phone* phone : {&bob, &cat}) expectThatATextArrives(ann, *phone);  // she can't protect
  startChat(bob, cat);
  exchangeKeys(bob, cat);
  expectThatATextArrives(bob, cat);
  foundGroup("Team", false);
  foundGroup("Board", true);
  for (Phone* phone : phones) prv_lookAround(*phone);
}

// Ann founds the group and invites Bob and Cat, who accept with the passphrase. Returns the URI of
// the conversation on Ann's phone.
std::string Day::foundGroup(const std::string& name, bool isProtected) {
  eventually("groups to be ready",
             [&] { return ann.groups.global("serviceReady").matches(R"({"uri":true})"); });
  ann.groups.say(R"({"groupCreateNew":{"name":"$","isProtected":$,"passphrase":"$"}})", name,
                 isProtected, passphrase);
  const auto conversationOn = [&](Phone& phone, const Json& group) -> std::string {
    return phone.groups.seesIn("groupConversation", R"({"groupUri":"$"})", group["uri"])["uri"];
  };
  const Json group = ann.groups.seesIn("group", R"({"name":"$"})", name);
  // The other phones find the group by its unique name, and its URI is then taken from what each
  // phone shows.
  const std::string same = fill(R"({"groupUniqueName":"$"})", group["groupUniqueName"]);
  for (Phone* phone : {&bob, &cat}) {
    ann.groups.say(R"({"groupMemberInvite":{"groupUri":"$","invitee":"kmxpim://user/pin/$"}})",
                   group["uri"], phone->pin);
    phone->groups.say(R"({"groupInvitationResponse":
                          {"invitationId":"$","responseType":"Accept","securityResponse":"$"}})",
                      phone->groups.seesIn("groupInvitation", same)["invitationId"], passphrase);
    // Called only to wait until the conversation is there.
    conversationOn(*phone, phone->groups.seesIn("group", same));
  }
  return conversationOn(ann, group);
}

// The text has a fresh number in it, so an earlier message can't be taken for it.
void Day::expectThatATextArrives(Phone& from, Phone& to) {
  const std::string text = prv_makeUp(from, "text");
  from.say(R"({"textMessage":{"to":["$"],"text":"$"}})", startChat(from, to), text);
  to.seesIn("message", R"({"incoming":true,"message":"$"})", text);
}

// A deed that needs something this phone hasn't seen is dropped and another drawn. This ends only
// if some deed in the lots can be filled.
void Day::doSomething(Phone& phone) {
  for (;;) {
    const Deed& deed = *dice.oneOf(lots_);
    if (const auto message = word(phone, deed)) {
      return screenOf(phone, deed.engine).say("$", Raw{*message});
    }
  }
}

// Fills the gaps of a form from left to right. A gap whose first word has a dot, such as
// "<message.id>", takes a value of a seen element; others are made up. Gives nothing when no
// element fits.
std::optional<std::string> Day::word(Phone& phone, const Deed& deed) {
  std::map<std::string, const Seen::Element*> chosen;
  std::string message = deed.form;
  for (std::size_t at = 0; (at = message.find('<', at)) != message.npos;) {
    const std::string word = message.substr(at + 1, message.find('>', at) - at - 1);
    std::string value;
    if (const auto path = split(split(word, ' ')[0], '.'); path.size() == 2) {
      // One element for each type, so that "<message.conv>" and "<message.id>" in one form speak
      // of the same message.
      auto& element = chosen[path[0]];
      if (!element) element = prv_choose(phone, path[0], deed.form);
      if (!element) return {};
      value = path[1] == "@" ? element->listId : element->values.at(path[1]);
    } else {
      value = prv_makeUp(phone, word);
    }
    value = fill("$", value);
    message.replace(at, word.size() + 2, value);
    // Goes on behind the value, so that a "<" within it isn't taken for a gap.
    at += value.size();
  }
  return message;
}

// Mostly something that has just happened. Codes and invitations are handed around.
const Seen::Element* Day::prv_choose(Phone& phone, const std::string& type,
                                     const std::string& form) {
  // For these the element comes from the screens of a phone drawn at random, which may be this one
  // too.
  const bool isHandedOver = form.find("Scanned") != form.npos || form.find("Received") != form.npos;
  std::vector<const Seen::Element*> fitting;
  for (Seen& seen : seen_[isHandedOver ? &anybody() : &phone]) {
    for (const auto& element : seen.byType[type]) {
      if (serves(element, type, form)) fitting.push_back(&element);
    }
  }
  // In half of the draws only the first two are left to choose from.
  if (fitting.size() > 2 && dice.onceIn(2)) fitting.resize(2);
  return fitting.empty() ? nullptr : dice.oneOf(fitting);
}

std::string Day::prv_makeUp(Phone& phone, const std::string& word) {
  // Counted up at every call, used or not, so texts and file names don't repeat within a day.
  const std::string number = std::to_string(++numbers_);
  // Drawn again until it is another phone. One draw in twenty gives Dan, whom dawn() doesn't make
  // a contact.
  const Phone* other = &phone;
  while (other == &phone) other = dice.onceIn(20) ? &dan : &anybody();

  if (word.find('|') != word.npos) return dice.oneOf(split(word, '|'));
  if (word == "text") return words + (' ' + number);
  if (word == "passphrase") return passphrase;
  if (word == "number") return number;
  if (word == "pin") return other->pin;
  if (word == "regId") return std::to_string(other->registrationId);
  if (word == "ecoId") return phone.ecoId;
  if (word == "folder") return files.path();
  if (word == "newFile") return files / number;
  // With no conversation seen yet this is empty, and the deed is done all the same.
  if (word == "groupTag") {
    const auto* conversation = prv_choose(phone, "groupConversation", "");
    return conversation ? split(conversation->key, '/').back() : "";
  }
  if (word == "groupLink") {
    const auto* code = prv_choose(anybody(), "GroupQRCode", "");
    return "group/" + (code ? split(code->values.at("inviteUrl"), '/').back() : "");
  }
  // Any other word must be a key of the contents; at() throws for an unknown one. "photo" with the
  // number 12 gives the file photo12.jpg.
  const std::string& contents = contents_.at(word);
  const fs::path file = files / (word + number + (contents.starts_with(words) ? ".txt" : ".jpg"));
  yul::string::writeFile(file, contents, 0600);
  return file;
}

// Waits for the phones only at every eighth step, so deeds in between can overlap. Each message
// goes to the seen elements and, if there is one, to the screen's mirror.
void Day::goOn() {
  ++steps_;
  for (Phone* phone : phones) {
    if (steps_ % 100 == 0) prv_lookAround(*phone);
    if (steps_ % 8 == 0) phone->settle();
    for (const int engine : {0, 1, 2}) {
      for (const Json& message : screenOf(*phone, engine).takeAll()) {
        seenOn(*phone, engine).take(message);
        const auto mirror = mirrors_.find({phone, engine});
        if (mirror != mirrors_.end()) mirror->second.take(message);
      }
    }
  }
}

void Day::watchScreens() {
  for (Phone* phone : phones) {
    for (const int engine : {0, 1, 2}) {
      mirrors_.try_emplace({phone, engine}, screenOf(*phone, engine), engine);
    }
  }
  // Takes what the screens still hold before the mirrors ask for everything.
  goOn();
  for (auto& [screen, mirror] : mirrors_) mirror.askForAll();
}

void Day::expectTrueScreens() {
  // Kept outside the check, so that the failure can tell what the last try found. Running out of
  // time is a test failure here and not an exception, and the test goes on.
  std::string differences;
  const auto areTrue = [&] {
    differences.clear();
    for (auto& [screen, mirror] : mirrors_) {
      const std::string found = mirror.differences();
      if (!found.empty()) differences += screen.first->displayName + "'s screen:\n" + found;
    }
    return differences.empty();
  };
  try {
    eventually("the screens to be true", areTrue);
  } catch (const std::runtime_error& error) {
    ADD_FAILURE() << error.what() << '\n' << differences;
  }
}

// What lasts is listed again now and then; and the ad server has something new.
void Day::prv_lookAround(Phone& phone) {
  for (const char* type : {"contact", "conversation", "category", "status", "localChannel",
                           "localStickerPack", "userBlockedItem"}) {
    phone.say(R"({"requestListAll":{"type":"$"}})", type);
  }
  phone.say(R"({"requestAllLocalChannels":{}})");
  for (const char* type : {"group", "groupConversation", "groupInvitation"}) {
    phone.groups.say(R"({"requestListAll":{"type":"$"}})", type);
  }
  phone.settle();
  // Only Ann's round places an ad, so there is one for each round of all phones, each with a
  // placement not used before.
  if (&phone != &ann) return;
  const std::string placement = "p" + prv_makeUp(phone, "number");
  const AdText ad =
      dice.onceIn(2) ? AdText::sponsored("SPAU", placement) : AdText{.placement = placement};
  server.use<server::Advertising>()->place(ad.json());
}

// The digit of a deed picks the screen: 0 is the phone itself, 1 its groups, and anything else its
// ads.
Screen& Day::screenOf(Phone& phone, int engine) {
  return engine == 0 ? phone : engine == 1 ? phone.groups : phone.ads;
}

}  // namespace testing_support
