#include "testing/day/mirror.h"

#include <algorithm>
#include <fstream>
#include <regex>
#include <set>

#include "testing/day/day.h"

namespace testing_support {
namespace {

constexpr const char* pages[][2] = {{"core.md", "channels.md"}, {"groups.md"}, {"ads.md"}};

// Lists that are many, and the list whose keys are their ids.
const std::map<std::string, std::string> owners = {
    {"categoryContents", "category"},
    {"message", "conversation"},
    {"groupMember", "group"},
    {"groupContactInactive", "group"},
    {"groupUpdates", "group"},
    {"groupList", "group"},
    {"groupPicture", "group"},
    {"groupCalendarAppointment", "group"},
    {"groupEventsUpcoming", "group"},
    {"groupMessage", "groupConversation"},
    {"groupListItem", "groupList"},
    {"groupListComment", "groupList"},
    {"groupPictureComment", "groupPicture"},
};

// What isn't announced, by its nature: whole lists, members, and that elements of a list are gone.
const std::set<std::string> unannounced = {
    // What servers are asked for each time, and counters.
    "channelStats",
    "channelSubCategory",
    "featuredPost",
    "flaggedChannelPost",
    "flaggedChannelPostComment",
    "postImage",
    "recentChannelPosts.statsRefreshTimestamp",
    "sharedChannelPostImage",
    "stat",
    // They are only announced.
    "global.authTokenState",
    "global.setupAccount",
    // Announced a second later than it is, so that the screen draws anew.
    "groupConversation.latestTimestamp",
    "groupPicture.timestamp",
    // When it was read.
    "groupCalendarAppointment.syncVersion",
    // That of a picture stays when the picture goes.
    "groupContact.avatarTimestamp",
    // The name of a "groupContact", and the id of a "userKeyExchange", which speak for themselves.
    "groupUpdates.contactName",
    "message.userKeyExchangeId",
    // What a timed message holds goes once it is viewed, while the user still looks at it.
    "message.ephemeral.message",
    "message.ephemeral.pictureTransferId",
    "picture is gone",
    // The chat's messageCount tells; and what belongs to a message goes with it.
    "message is gone",
    "ephemeralMetaData is gone",
    "textMessageContext is gone",
    // The "groupMessage" tells, which is the same by another key.
    "groupChat is gone",
    // Who has offered keys isn't told that the other one's passphrase was wrong.
    "userKeyExchange.attemptsRemaining",
    // The "localChannel" tells.
    "channel is gone",
    "post is gone",
    "comment is gone",
    // One person may have several URIs.
    "groupContact is gone",
};

// Whole lists that also come unasked, besides those that are many.
const std::set<std::string> comesAgain = {"channelCategory", "featuredChannel", "groupUri",
                                          "recentUpdate"};

// Those whose changes come whole, so that what they lack is gone.
const std::set<std::string> changedWhole = {"groupCalendarAppointment", "groupChat",
                                            "groupEventsUpcoming", "groupMessage"};

// Of these only the newest are there: so many of each "type", if they have one, by this member.
struct Newest {
  std::ptrdiff_t count;
  const char* by;
};
const std::map<std::string, Newest> newestOnly = {{"channelNotification", {20, "timestamp"}},
                                                  {"groupUpdates", {50, "updateId"}}};

// An object's members are taken one by one, since a change may have only some.
void merge(std::map<std::string, std::string>& members, const Json& element,
           const std::string& prefix = {}) {
  for (const auto& [name, value] : element.node().asObject()) {
    const std::string path = prefix + std::string(name), text = Json(value).str();
    if (value.isObject()) {
      merge(members, Json(value), path + '.');
    } else {
      members[path] = text == "false" || text == "null" ? "" : text;  // as what is missing
    }
  }
}

std::string valueOf(const std::map<std::string, std::string>& members, const std::string& name) {
  const auto value = members.find(name);
  return value == members.end() ? "" : value->second;
}

}  // namespace

Mirror::Mirror(Screen& screen, int engine) : screen_(screen) {
  for (const char* page : pages[engine]) {
    if (page) prv_readTables(page);
  }
}

void Mirror::prv_readTables(const char* page) {
  const std::regex row(R"(\| `(\w+)` \| (All|Elements)?[^|]*\| (.*))"), key(R"(\*\*(\w+)#?\*\*)"),
      name(R"(`(\w+)`)");
  std::ifstream file(sourceFolder() / "docs/interface" / page);
  std::string section;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with("## ")) section = line.substr(3);
    if (std::smatch parts; section == "Lists" && std::regex_match(line, parts, row)) {
      const std::string type = parts[1], members = parts[3];
      if (!parts[2].matched || unannounced.contains(type)) continue;
      Kind kind{{}, parts[2] == "All" && type != "global"};
      for (std::sregex_iterator each(members.begin(), members.end(), key), end; each != end;
           ++each) {
        kind.keys.push_back(each->str(1));
      }
      if (kind.keys.empty()) kind.keys = {"id"};
      if (kinds_.emplace(type, kind).second) types_.push_back(type);
    } else if (section == "Globals" && line.starts_with("| `")) {
      const std::string names = line.substr(0, line.find('|', 1));
      for (std::sregex_iterator each(names.begin(), names.end(), name), end; each != end; ++each) {
        lists_[{"global", ""}][each->str(1)]["name"] = each->str(1);
      }
    }
  }
}

std::string Mirror::prv_keyOf(const std::string& type, const Json& element) const {
  std::string key;
  for (const std::string& member : kinds_.at(type).keys) {
    if (!key.empty()) key += ' ';
    const bool isPrivate = member == "conversationUri" && element.has("privateUri");
    if (isPrivate || element.has(member)) key += element[isPrivate ? "privateUri" : member];
  }
  return key;
}

std::vector<std::string> Mirror::prv_idsOf(const std::string& type) const {
  const auto owner = owners.find(type);
  if (owner == owners.end()) return {""};
  std::vector<std::string> ids;
  for (const auto& [list, elements] : lists_) {
    if (list.first != owner->second) continue;
    for (const auto& element : elements) ids.push_back(element.first);
  }
  return ids;
}

Mirror::Elements Mirror::prv_ask(const std::string& type, const std::string& id) const {
  const Kind& kind = kinds_.at(type);
  std::vector<Json> answer;
  if (kind.hasAll) {
    answer = screen_.list(type, id);
  } else if (const auto known = lists_.find({type, id}); known != lists_.end()) {
    std::string keys;
    for (const auto& [key, members] : known->second) {
      std::string one;
      for (const std::string& name : kind.keys) {
        one += fill(R"($"$":"$")", Raw{one.empty() ? "" : ","}, name, members.at(name));
      }
      keys += (keys.empty() ? "{" : ",{") + one + '}';
    }
    if (!keys.empty()) answer = screen_.elements(type, keys, id);
  }
  Elements elements;
  for (const Json& element : answer) merge(elements[prv_keyOf(type, element)], element);
  return elements;
}

void Mirror::askForAll() {
  hasAsked_ = false;
  const auto ask = [&](const std::string& request) {
    screen_.answersTo(request);
    for (const Json& message : screen_.takeAll()) take(message);
  };
  std::string globals;
  for (const auto& [name, members] : lists_[{"global", ""}]) {
    globals += fill(R"(${"name":"$"})", Raw{globals.empty() ? "" : ","}, name);
  }
  ask(fill(R"({"requestListElements":{"type":"global","elements":[$]}})", Raw{globals}));
  for (const std::string& type : types_) {
    if (!kinds_.at(type).hasAll) continue;
    for (const std::string& id : prv_idsOf(type)) {
      ask(fill(R"({"requestListAll":{"type":"$"$}})", type,
               Raw{id.empty() ? "" : fill(R"(,"id":"$")", id)}));
    }
  }
  hasAsked_ = true;
}

// What belongs to something goes with it.
void Mirror::prv_remove(const std::string& type, Elements& list, const std::string& key) {
  const auto gone = list.find(key);
  if (gone == list.end()) return;
  if (type == "conversation" && valueOf(gone->second, "isChannel") == "true") {
    std::erase_if(lists_[{"fileTransfer", ""}],
                  [&](auto& file) { return valueOf(file.second, "conversationUri") == key; });
  } else if (type == "groupConversation") {
    for (auto& [other, pictures] : lists_) {
      if (other.first != "groupPicture") continue;
      for (auto& [uri, picture] : pictures) {
        if (key.ends_with('/' + picture["conversationUri"])) picture["conversationUri"].clear();
      }
    }
  }
  list.erase(gone);
}

void Mirror::prv_change(const std::string& type, const std::string& key, Members& known,
                        const Json& element) {
  const auto placesBefore = valueOf(known, "latestChatId");
  if (changedWhole.contains(type)) known.clear();
  merge(known, element);
  if (type != "groupConversation") return;
  if (std::stoll(valueOf(known, "latestChatId")) >= std::stoll(placesBefore)) return;
  const std::string tag = key.substr(key.rfind('/') + 1) + ' ';  // it was cleared
  std::erase_if(lists_[{"groupChat", ""}],
                [&](const auto& message) { return message.first.starts_with(tag); });
}

void Mirror::take(const Json& message) {
  const auto [key, node] = *message.node().asObject().begin();
  const std::string name(key);
  const Json body(node);
  if (!body.node().isObject() || !body.has("type") || !kinds_.contains(body["type"])) return;
  const std::string type = body["type"];
  // Others ask again and again, which this screen doesn't; but some lists come once more unasked.
  if (name != "listChunk") {
    isForOthers_ =
        hasAsked_ && name == "listAll" && !owners.contains(type) && !comesAgain.contains(type);
  }
  if (isForOthers_) return;
  Elements& list = lists_[{type, owners.contains(type) && body.has("id") ? body["id"].str() : ""}];
  if (name == "listAll") list.clear();
  if (!body.has("elements")) return;
  for (const Json& element : body["elements"].items()) {
    const std::string key = prv_keyOf(type, element);
    if (name == "listRemove") {
      prv_remove(type, list, key);
    } else if (name != "listChange") {
      merge(list[key] = {}, element);
    } else if (const auto known = list.find(key); known != list.end()) {
      prv_change(type, key, known->second, element);
    }
  }
}

// Members of groups by their PINs: one person may have several URIs.
Mirror::Elements Mirror::prv_withPins(const Elements& elements) {
  const auto pinOf = [&](const std::string& text) {
    if (!text.starts_with("kgxpim://groupContact/")) return text;
    const Elements& contacts = lists_[{"groupContact", ""}];
    const auto contact = contacts.find(text);
    return contact == contacts.end() ? text : contact->second.at("pin");
  };
  Elements all;
  for (const auto& [key, members] : elements) {
    Members& known = all[pinOf(key)];
    for (const auto& [name, value] : members) known[name] = pinOf(value);
  }
  return all;
}

std::string Mirror::differences() {
  std::string all;
  for (const std::string& type : types_) {
    for (const std::string& id : prv_idsOf(type)) {
      Elements answered = prv_ask(type, id);
      for (const Json& message : screen_.takeAll()) take(message);
      Elements shown = lists_[{type, id}];
      if (type != "groupContact") answered = prv_withPins(answered), shown = prv_withPins(shown);

      const auto note = [&](const std::string& what) {
        all += type + ' ' + id + ' ' + what + '\n';
      };
      const auto isSurplus = [&](const Members& old) {
        const auto newest = newestOnly.find(type);
        if (newest == newestOnly.end()) return false;
        const auto& [count, by] = newest->second;
        return std::ranges::count_if(answered, [&, by = by](const auto& element) {
                 const Members& one = element.second;
                 return valueOf(one, "type") == valueOf(old, "type") && one.at(by) >= old.at(by);
               }) >= count;
      };
      for (const auto& [key, members] : shown) {
        const bool goesWithItsChat =
            type == "participant" &&
            !lists_[{"conversation", ""}].contains(members.at("conversationUri"));
        if (!answered.contains(key) && !goesWithItsChat && !isSurplus(members) &&
            !unannounced.contains(type + " is gone") && !unannounced.contains(type + '.' + key)) {
          note(key + " isn't there any more");
        }
      }
      for (auto& [key, now] : answered) {
        const auto known = shown.find(key);
        if (known == shown.end()) {
          note(key + " wasn't shown");
          continue;
        }
        // One that isn't the user's is asked for whenever it is shown.
        if (type == "channel" && valueOf(now, "status") == "Remote" &&
            valueOf(known->second, "status") == "Remote") {
          continue;
        }
        for (const auto& [name, value] : now) known->second.try_emplace(name);
        for (const auto& [name, value] : known->second) {
          if (value == now[name] || unannounced.contains(type + '.' + name)) continue;
          note(key + ' ' + name + " is \"" + now[name] + "\", shown as \"" + value + '"');
        }
      }
    }
  }
  return all;
}

}  // namespace testing_support
