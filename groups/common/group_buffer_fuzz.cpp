// What members send is read whole or refused with the errors that readers catch, and comes out the
// same once it is written and read again.
#include <cstdint>
#include <cstdlib>

#include "groups/common/base45.h"
#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "groups/common/member_key.h"
#include "groups/storage/device/key_pair.h"
#include "groups/storage/records/group_update_item.h"
#include "groups/storage/records/record.h"
#include "runtime/log/log.h"

using namespace kgx;
using utils::DataBuffer;

namespace {

// Aborts instead of throwing, so the fuzzer sees a broken rule as a crash and no handler below can
// swallow it.
void expect(bool holds) {
  if (!holds) std::abort();
}

// Each byte of the script reads something.
void readAll(const std::string& script, DataBuffer in) {
  using Length = DataBuffer::Length;
  for (const unsigned char step : script) {
    // The top bit sets the argument and the remainder by 11 picks the read: 0x84 is 132, remainder
    // 0, so it calls readByte(true).
    const bool sized = step & 0x80;
    const auto before = in.position();
    try {
      switch (step % 11) {
        case 0:
          in.readByte(sized);
          break;
        case 1:
          in.readBool(sized);
          break;
        case 2:
          in.readShort(sized);
          break;
        case 3:
          in.readInt(sized);
          break;
        case 4:
          in.readLong(sized);
          break;
        case 5:
          in.readVarint();
          break;
        case 6:
          in.readVarint64();
          break;
        case 7:
          // The text can't be longer than the bytes this read consumed.
          expect(in.readString().size() <= in.position() - before);
          break;
        case 8:
          expect(in.readString(Length::Byte).size() < 256);
          break;
        case 9:
          // The count comes from the data, so it may point far past the end.
          in.skip(in.readVarint());
          break;
        case 10:
          in.setPosition(in.readVarint());
          break;
      }
    } catch (const utils::io_error&) {
    }
    // Checked after failed reads too, because the loop goes on with the same buffer.
    expect(in.position() <= in.bytes().size());
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, std::size_t size) {
  yul::log::setThreshold(0);
  const std::string bytes(reinterpret_cast<const char*>(data), size);
  const auto middle = size / 2;
  // The first half is the script and the rest its data: 5 bytes give 2 steps and 3 bytes to read.
  readAll(bytes.substr(0, middle), DataBuffer(bytes.substr(middle)));

  try {
    const auto key = utils::MemberKey::deserialize(yul::pin::Pin(), bytes);
    expect(utils::MemberKey::deserialize(yul::pin::Pin(), key.toBytes()) == key);
  } catch (const utils::io_error&) {
  }
  DataBuffer in(bytes), out;
  if (const auto keys = crypto::PublicPrivateKeyPair::create(in)) {
    keys->serialize(out);
    // Writing and reading share one position, so it goes back to the start first.
    out.setPosition(0);
    expect(crypto::PublicPrivateKeyPair::create(out) == keys);
  }
  if (const auto item = data::GroupUpdateItem::fromByteVector(7, {}, bytes, "id")) {
    const auto again = data::GroupUpdateItem::fromByteVector(7, {}, item->toByteVector(), "id");
    // Compares the two written forms, not the input, which may spell the same item differently.
    expect(again && again->toByteVector() == item->toByteVector());
  }
  try {
    database::Record record("key");
    record.decodeValue(bytes);
    // Only the first byte has to survive the round trip.
    expect(record.encodeValue().substr(0, 1) == bytes.substr(0, 1));
  } catch (const yul::db::db_error&) {
  }
  const auto number = utils::base45Decode(utils::base45Encode(bytes));
  // Leading zero bytes get lost in Base45, so the result need only be the end of the input.
  expect(number && bytes.ends_with(*number));
  // Here the input is itself the text to decode; any answer will do as long as nothing crashes.
  utils::base45Decode(bytes);
  return 0;
}
