/*
 * Connects one named subscriber to the platform's publish library and ties its descriptor to the
 * event loop. Outgoing messages are copied into a C record, which write() gives up to the library;
 * incoming records are read when the loop reports the descriptor readable, wrapped in a Message
 * and passed to the receiver. The descriptor doubles as the state: once it is -1, after a fatal
 * read, writes are refused and the object stays usable but silent.
 */
#include "ports/device/platform_publisher.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <ostream>
#include <utility>

#include "platform/publish.h"
#include "ports/device/init_error.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace kmx::marlow {

PlatformPublisher::Message::Message(const PlatformPublisher& from, const std::string& to,
                                    const std::string& type, std::string_view data)
    : record_(static_cast<platform_publish_msg*>(std::calloc(1, sizeof(platform_publish_msg)))) {
  // The zeroed record keeps its pointers null until they are filled, so that a half-built one can
  // be told from a whole one below.
  if (!record_) throw std::bad_alloc();
  record_->to = ::strdup(to.c_str());
  record_->from = ::strdup(from.subscriberId().c_str());
  record_->type = ::strdup(type.c_str());
  record_->size = static_cast<std::uint32_t>(data.size());
  // Empty data leaves a null pointer with size 0, which the check below doesn't take for a failed
  // allocation.
  if (!data.empty()) record_->data = std::malloc(data.size());
  if (!record_->to || !record_->from || !record_->type || (record_->size && !record_->data)) {
    // The destructor doesn't run when a constructor throws, so the record must be freed here.
    platform_publish_free_msg(&record_);
    throw std::bad_alloc();
  }
  if (!data.empty()) std::memcpy(record_->data, data.data(), data.size());
}

PlatformPublisher::Message::~Message() {
  if (record_) platform_publish_free_msg(&record_);
}

const char* PlatformPublisher::Message::from() const { return record_->from; }
const char* PlatformPublisher::Message::type() const { return record_->type; }
std::string_view PlatformPublisher::Message::data() const {
  // The view points into the record: it ends with this object, or with the record's next owner
  // after release().
  return {static_cast<const char*>(record_->data), record_->size};
}
platform_publish_msg* PlatformPublisher::Message::release() {
  return std::exchange(record_, nullptr);
}

PlatformPublisher::PlatformPublisher(yul::io::AsyncLoop& loop, std::string subscriberId,
                                     Receive receive)
    : loop_(loop),
      subscriberId_(std::move(subscriberId)),
      receive_(std::move(receive)),
      descriptor_(platform_publish_open(subscriberId_.c_str())) {
  // Nothing is registered with the loop yet, so throwing here leaves nothing to undo.
  if (descriptor_ == -1) {
    YUL_LOG(2) << *this << ": Can't open platform publish API";
    throw core::init_error("Can't open platform publish API with subscriberId=" + subscriberId_);
  }
  // The callback holds this object's address, so prv_close() has to unmonitor the descriptor
  // before the object goes.
  loop_.monitor(descriptor_, yul::io::Event::Read, [this](auto) { prv_onReadable(); });
  YUL_LOG(5) << *this << ": Connected to platform publish API";
}

PlatformPublisher::~PlatformPublisher() {
  if (descriptor_ != -1) prv_close();
}

bool PlatformPublisher::write(const std::unique_ptr<Message>& message) {
  if (descriptor_ == -1) {
    // Here the message keeps its record, and its destructor frees it.
    YUL_LOG(3) << *this << ": Can't send " << *message << " when API not open; dropped";
    return false;
  }
  YUL_LOG(7) << *this << ": Sending " << *message;
  // The record leaves the message before the result is known, so the message is empty even after
  // an error and can't be printed or sent again. That is why it is logged first.
  const int result = platform_publish_write(message->release());
  if (result) YUL_LOG(2) << *this << ": Error sending message; result=" << result;
  return !result;
}

// A flood of messages leaves the loop time for others.
void PlatformPublisher::prv_onReadable() {
  // With nine records queued, one call hands over seven and leaves two for a later turn.
  constexpr int batch = 7;
  for (int i = 0; i < batch; ++i) {
    platform_publish_msg* record = nullptr;
    const int result = platform_publish_read(subscriberId_.c_str(), &record);
    if (result == PLATFORM_PUBLISH_EMPTY) return;
    if (result == PLATFORM_PUBLISH_FATAL) {
      YUL_LOG(2) << *this << ": API-fatal error receiving message; result=" << result
                 << "; disconnecting from API and no longer participating in messaging";
      return prv_close();
    }
    if (result != PLATFORM_PUBLISH_MESSAGE) {
      YUL_LOG(2) << *this << ": Error receiving message; result=" << result;
      return;
    }
    Message message(record);
    YUL_LOG(7) << *this << ": Received " << message;
    // An exception from the receiver must not end the batch. The record is freed at the end of
    // each round unless the receiver has released it.
    yul::guarded(*this, [&] { receive_(message); });
  }
}

void PlatformPublisher::prv_close() {
  // The loop has to let go of the descriptor while it is still open; its number may be reused
  // after closing.
  loop_.unmonitor(descriptor_);
  YUL_LOG(5) << *this << ": Disconnecting from platform publish API";
  if (platform_publish_close(subscriberId_.c_str()) == -1) {
    YUL_LOG(2) << *this << ": Ignoring error while closing platform publish API";
  }
  descriptor_ = -1;
}

std::ostream& operator<<(std::ostream& out, const PlatformPublisher& publisher) {
  return out << "kmx::marlow::PlatformPublisher[" << publisher.subscriberId() << ']';
}

std::ostream& operator<<(std::ostream& out, const PlatformPublisher::Message& message) {
  const platform_publish_msg& record = *message.record_;
  return out << "kmx::marlow::PlatformPublisher::Message[from=" << record.from
             << " to=" << record.to << " type=" << record.type << " size=" << record.size << ']';
}

}  // namespace kmx::marlow
