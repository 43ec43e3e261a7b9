#pragma once

#include "groups/storage/records/group.h"
#include "groups/sync/wire/kgxd_message.h"
#include "runtime/io/async_loop.h"
#include "testing/groups_engine.h"

namespace testing_support {

// Three engines in one process, with a group whose members are stored as if they had joined. Ann
// is its admin.
struct Circle {
  using Datums = std::vector<kgx::msg::kgxd::Datum>;
  using Packet = TestEngine::Packet;
  static constexpr char name[] = "Team~Ab3_x9Q";
  static constexpr std::uint32_t groupId = 1;  // on each

  explicit Circle(bool isProtected, const std::string& settings = {});
  virtual ~Circle() = default;

  // A group with nobody else in it.
  static kgx::data::Group found(TestEngine& engine, const std::string& uniqueName,
                                bool isProtected);
  static kgx::data::Group group(TestEngine& engine) { return *engine->db.getGroup(name); }
  // As this engine would send them; it stores nothing.
  static Packet pack(TestEngine& from, const Datums& datums);
  Datums open(const TestEngine& from, const Packet& packet);

  void tell(TestEngine& from, TestEngine& to, const Datums& datums);  // until all is applied
  void carry();  // all that was sent, with the relay's reports, until nothing more is
  void apply(TestEngine& engine, std::uint32_t packetId);
  // What carry() brings in its place.
  virtual Packet underway(TestEngine& /*from*/, const Packet& packet) { return packet; }

  yul::io::AsyncLoop loop;
  TestEngine ann, bob, cat;
};

}  // namespace testing_support
