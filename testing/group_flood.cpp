/*
 * Measures what single full packets cost a phone that runs in another process. The story gives
 * Ann's phone a large group and long chats, stops Bob's phone and then writes packets in his place
 * or under a stranger's PIN. For each kind of content, flood() fills a packet up to the given
 * size, delivers it and waits until a mark sent after it is on Ann's screen, taking her processor
 * time and her slowest answer meanwhile. The kinds run in turn on the same phone, so each finds
 * what the earlier ones left behind.
 */
#include "testing/group_flood.h"

#include <time.h>

#include "groups/common/member_key.h"
#include "groups/common/record_names.h"
#include "groups/sync/wire/kgxd_message.h"
#include "security/kp_crypto.h"
#include "testing/group_story.h"
#include "testing/hex.h"
#include "testing/master_db.h"
#include "testing/pictures.h"

namespace testing_support {
namespace {

using namespace kgx;
using namespace kgx::msg::kgxd;
using database::Record;
using Datums = std::vector<Datum>;

struct Flooded : GroupStory {
  explicit Flooded(Kind kind) : kind(kind) {
    meet({ann, bob}, kind);
    bob.stop();
    now = utils::nowMs();
    server.beForgetful();
    // A packet that is not for the server is reported to its sender for all destinations and then
    // lost, since no phone runs for the other members.
    server.intercept([this](const server::Packet& packet) -> std::optional<server::Verdict> {
      if (packet.isForServer()) return {};
      server.report(packet.from, {.id = packet.id,
                                  .contentType = packet.contentType,
                                  .status = 2,
                                  .destinations = packet.destinations});
      return server::Verdict{server::Fate::Lose};
    });
    // Read before the other groups are created, so the first row is the team; the same goes for
    // its chat below.
    team = rows(ann, "select UniqueName from Groups").at(0);
    if (kind == Protected) takeKeys();
    chat = rows(ann, "select Name from Conversations").at(0);
    for (int i = 0; i < 5; ++i) createGroup(ann, Plain, "Other " + std::to_string(i));
    Datums datums;
    for (int i = 0; i < 38; ++i) {
      datums.push_back(keysOf(member(i)));
      datums.push_back(record(tables::memberInfo, {keys::name(member(i)), "Somebody"}));
      datums.push_back(record(tables::memberInfo, Record::ofBytes(keys::registrationId(member(i)),
                                                                  utils::fromUint64(2000 + i))));
    }
    for (int i = 0; i < 300; ++i) datums.push_back(task(i % 20));
    for (int i = 0; i < 40; ++i) datums.push_back(halfPicture(i));
    // The key of the last picture. Later pictures change shared, while comments and file ids go on
    // naming this one.
    picture = shared;
    send(datums, bob.pin);
    awaitApplied();
    ann.stop();
    // Written straight into her database, hence while her phone is stopped. The division by
    // ConversationId is in whole numbers and gives the chats different lengths: 9,999 texts for id
    // 1, 4,999 for id 2. Texts are 60,000 ms apart, so 10,000 of them span 600,000,000 ms, and a
    // start 700,000,000 ms back keeps them all in the past.
    rows(ann, fill(R"(delete from KGXRecords where Key = '.Sort';
                      with recursive N(i) as (select 1 union all select i + 1 from N where i < 10000)
                      insert into Chats
                        select ConversationId, printf('%x/2b000002', $ + i * 60000), i, 1,
                          'Shall we meet at the usual place tonight?', $ + i * 60000, 1,
                          '2b000002', '2b000002', 1002, 0, 0, $, 0
                        from N, Conversations where i < 10000 / ConversationId)",
                   now - 700000000, now - 700000000, now + 2000000000));
    ann.start();
    awaitReady(ann);
  }
  ~Flooded() { server.behave(); }

  // Bob's, of which the other members have the public halves.
  void takeKeys() {
    // Hex carries binary names and values through rows of text and contains no space, so the first
    // space parts the two.
    for (const auto& row : bob.sql("select hex(Name) || ' ' || hex(Value) from DbKeyStore")) {
      const auto gap = row.find(' ');
      keyStore.store(fromHex(row.substr(0, gap)), fromHex(row.substr(gap + 1)));
    }
  }

  static Pin member(int i) { return Pin(utils::toString(0x2f000010 + i)); }

  // Each record is a millisecond newer than the one before, however fast they are made, so now can
  // run ahead of the clock. Arguments are evaluated before this body: a key built from now + 1 has
  // the record's own time.
  Datum record(std::string table, Record record) {
    record.time = ++now;
    record.pinAuthor = record.pinCreator = self;
    return RecordMessage{std::move(table), std::move(record)};
  }
  Datum keysOf(const Pin& pin) {
    const utils::MemberKey key{pin, false, "e", "s"};
    return record(tables::groupMembers, Record::ofBytes(pin.text(), key.toBytes()));
  }
  // Of a message or a comment that follows all others.
  Record text() { return {keys::message(now + 1, self), "x"}; }
  Datum task(int list) {
    // The length is given because the value begins with a zero byte, where a C string would end.
    // The key is new each time, as record() moves now on.
    return record(tables::lists + std::to_string(list),
                  Record::ofBytes(std::to_string(now) + "/2b000002", {"\0\4milk\1\1\2", 9}));
  }
  // The caption, then the picture, or any more of it.
  Datum halfPicture(int i) {
    // An even i picks a new key and an odd one uses it again, so calls must come in pairs, the
    // even one first. To get a picture without its caption, make both and drop the first.
    if (i % 2 == 0) shared = std::to_string(now);
    return i % 2 ? record(tables::pictures, Record::ofBytes(shared, jpeg))
                 : record(tables::pictureCaptions, {shared, "x"});
  }
  // A message that is more than text.
  Datum context(int kind, const std::string& first, const std::string& second) {
    utils::DataBuffer entries, out(std::string("\1\4\1\2Hi", 6));
    for (const auto& [marker, value] : {std::pair(1, first), {2, second}}) {
      entries.writeByte(marker);
      entries.writeString(value);
    }
    // Moves behind the six bytes from the start, so that the rest is appended to them.
    out.setPosition(out.available());
    out.writeByte(kind);
    out.writeBuffer(entries, true);
    return record(tables::contextsOf(chat), Record::ofBytes(text().key, out.bytes()));
  }
  Datum event(int i) {  // on each 29th of February
    const std::string day = utils::fromUint64(now / 1000 + 86400).substr(4);
    return record(tables::calendar,
                  Record::ofBytes(utils::toString(i + 1),
                                  "\x16\x10\1\1\1\2\4" + utils::fromUint64(i + 1).substr(4) +
                                      "\x0b\4" + day + "\x0c\4" + day +
                                      std::string("\x8d\1\0\x10\1\4\x12\1\2\x13\1\x1d\0\0", 14)));
  }

  std::string seal(const Datums& datums) {
    utils::DataBuffer out;
    const auto fill = [&](OutgoingKgxdMessage&& message) {
      for (const auto& datum : datums) message.addInnerMessage(datum);
      message.serialize(out);
    };
    // Whoever is named as the sender on delivery, the contents are made as Bob's: a protected
    // packet has the team's key and his signature even when it comes from the stranger.
    if (kind == Plain) {
      fill(OutgoingUnprotectedKgxdMessage(team, [](auto) { return ""; }));
      return out.bytes();
    }
    std::string groupKey;
    keyStore.load(keyLabelPrefix + ("symmetric_" + team), groupKey);
    fill(OutgoingProtectedKgxdMessage(team, {.crypto = crypto(),
                                             .localPin = self,
                                             .counter = counter,
                                             .groupKey = groupKey,
                                             .signer = [&](auto prefix, auto data) {
                                               std::string s, r;
                                               keyStore.sign(prefix, data, s, r);
                                               return r + s;
                                             }}));
    return out.bytes();
  }
  void send(const Datums& datums, const std::string& from) {
    server.deliver(ann.pin,
                   {.from = from, .id = ++lastId, .contentType = "KGXD", .data = seal(datums)});
  }
  // What was sent before is applied when this is shown; until then her screen goes on asking.
  void awaitApplied() {
    // The later of the two times keeps the mark newer than all records sent before, and its text
    // unlike that of earlier marks.
    now = std::max(now, utils::nowMs());
    const std::string mark = "mark " + std::to_string(now);
    send({record(tables::admin, {keys::groupDescription, mark})}, bob.pin);
    eventually(mark, [&] {
      // Each try also times Ann's answer to a request; the slowest one is the wait that flood()
      // reports.
      const auto begun = std::chrono::steady_clock::now();
      ann.groups.global("serviceReady");
      const std::chrono::duration<double> wait = std::chrono::steady_clock::now() - begun;
      longest = std::max(longest, wait.count());
      return !ann.groups
                  .shown(R"({"listChange":{"type":"group","elements":[{"description":"$"}]}})",
                         mark)
                  .empty();
    });
  }
  // The total of Ann's process so far, so only the difference of two readings tells a cost.
  // Sealing happens in this process and is not counted.
  double processorTime() const {
    clockid_t clock;
    timespec time;
    clock_getcpuclockid(ann.pid(), &clock);
    clock_gettime(clock, &time);
    return time.tv_sec + time.tv_nsec / 1e9;
  }

  GroupFlood flood(const std::string& kind, const std::string& from, std::size_t packetSize,
                   const std::function<Datum(int)>& make) {
    Datums datums;
    // Adds up the records alone. The sealed packet can be larger, so records are then dropped from
    // the end, about 2 percent at a time, until it fits. The product is rounded down, so at least
    // one goes: 10 become 9.
    for (std::size_t size = 0; size < packetSize; size += serializedSize(datums.back())) {
      datums.push_back(make(datums.size()));
    }
    while (seal(datums).size() > packetSize) datums.resize(datums.size() * 0.98);
    ann.groups.forget();
    longest = 0;
    // The cost includes the mark and the requests made while waiting for it.
    const double before = processorTime();
    send(datums, from);
    awaitApplied();
    return {kind, processorTime() - before, longest};
  }
  std::vector<GroupFlood> floodAll(std::size_t packetSize) {
    // One key for all edits, so that each record is a newer version of the same text.
    const std::string first = keys::message(now, self);
    const std::string stranger = "2e000005";
    const std::pair<const char*, std::function<Datum(int)>> ofMembers[] = {
        {"comments on a picture",
         [&](int) { return record(tables::pictureComments + picture, text()); }},
        {"texts", [&](int) { return record(tables::messagesOf(chat), text()); }},
        {"edits of a text",
         [&](int) {
           return record(tables::messagesOf(chat), {first, "x"});
         }},
        {"old texts",
         [&](int i) {
           // These keys count from 1 ms after the epoch, so the texts are older than all others
           // although their records are new.
           return record(tables::messagesOf(chat), {keys::message(i + 1, self), "x"});
         }},
        {"texts in new chats",
         [&](int i) { return record(tables::messagesOf("new " + std::to_string(i)), text()); }},
        {"quotes", [&](int) { return context(5, "s", "q"); }},
        {"stickers", [&](int i) { return context(2, std::to_string(i), "s"); }},
        {"pictures in a chat", [&](int) { return context(10, "c", jpeg); }},
        {"lifetimes",
         [&](int i) {
           // Alternates between one day and two, 86,400,000 and 172,800,000 ms, so each record
           // changes the value.
           return record(tables::metadataOf(tables::messagesOf(chat)),
                         {keys::ttl, utils::toString(std::uint64_t{86400000} * (i % 2 + 1))});
         }},
        {"tasks", [&](int i) { return task(i % 20); }},
        {"comments on tasks", [&](int) { return record("ListC:1", text()); }},
        {"new lists", [&](int i) { return task(1000 + i); }},
        {"deleted lists",
         [&](int i) {
           // The numbers are those of the new lists above, so this kind has to run after them.
           return record(tables::listsMetadata + std::to_string(1000 + i), {".Epoch", "1"});
         }},
        {"file ids",
         [&](int i) {
           return record(tables::pictureFiles, i % 2 ? Record(picture) : Record(picture, "f"));
         }},
        {"pictures", [&](int i) { return halfPicture(i); }},
        {"pictures without captions", [&](int) { return halfPicture(0), halfPicture(1); }},
        {"events", [&](int i) { return event(i); }},
        {"names",
         [&](int i) {
           return record(tables::memberInfo, {keys::name(member(i % 38)), "x"});
         }},
        {"registrations",
         [&](int i) {
           return record(tables::memberInfo,
                         Record::ofBytes(keys::registrationId(Pin(utils::toString(0x2e000000 + i))),
                                         utils::fromUint64(9000 + i)));
         }},
        {"icons",
         [&](int i) { return record(tables::admin, Record::ofBytes(keys::icon, {char(i % 9)})); }},
        {"the server's ids",
         [&](int i) {
           return record(tables::server,
                         i % 2 ? Record(keys::serverGroupId) : Record(keys::serverGroupId, "7"));
         }},
        {"tables",
         [&](int i) {
           return CreateTableMessage{std::to_string(i), ++now};
         }},
        {"hellos", [&](int) { return HelloMessage{""}; }},
        {"requests for members",
         [&](int i) {
           // Pairs that match the members set up at the start: 2000 + i belongs to member(i).
           return MembersRequest{{{2000 + i % 38, member(i % 38)}}};
         }},
        {"comings and goings",
         [&](int i) {
           return i % 2 ? keysOf(member(1))
                        : record(tables::groupMembers, Record(member(1).text()));
         }},
        {"members", [&](int i) { return keysOf(member(100 + i)); }},
    };
    std::vector<GroupFlood> all;
    for (const auto& [kind, make] : ofMembers)
      all.push_back(flood(kind, bob.pin, packetSize, make));
    all.push_back(
        flood("hellos of a stranger", stranger, packetSize, [&](int) { return HelloMessage{""}; }));
    all.push_back(flood("texts of a stranger", stranger, packetSize,
                        [&](int) { return record(tables::messagesOf(chat), text()); }));
    return all;
  }
  void TestBody() override {}  // it is part of others

  const Kind kind;
  const Pin self{bob.pin};
  // Declared before keyStore, which works on it and so has to be destroyed first.
  TestDb master;
  kmx::crypto::DbKeyStore keyStore{crypto(), *master};
  std::uint32_t counter = 1;
  const std::string jpeg = makeJpeg(samplePixels(8, 8), {.quality = 1});
  std::string team, chat, picture, shared;
  std::uint64_t now = 0;
  std::uint32_t lastId = 1'000'000;
  double longest = 0;
};

}  // namespace

std::vector<GroupFlood> floodGroups(std::size_t packetSize, bool areProtected) {
  return Flooded(areProtected ? GroupStory::Protected : GroupStory::Plain).floodAll(packetSize);
}

}  // namespace testing_support
