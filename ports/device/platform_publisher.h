#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>

struct platform_publish_msg;

namespace yul::io {
class AsyncLoop;
}

namespace kmx::marlow {

// Exchanges short typed messages with the other components of the device.
class PlatformPublisher {
 public:
  // Owns a record of the platform's library.
  class Message {
   public:
    Message(const PlatformPublisher& from, const std::string& to, const std::string& type,
            std::string_view data);
    explicit Message(platform_publish_msg* record) : record_(record) {}
    ~Message();
    Message(const Message&) = delete;
    Message& operator=(const Message&) = delete;

    // Only for a message that hasn't been sent.
    const char* from() const;
    const char* type() const;
    std::string_view data() const;

    platform_publish_msg* release();  // to its next owner

   private:
    friend std::ostream& operator<<(std::ostream& out, const Message& message);

    platform_publish_msg* record_;
  };
  using Receive = std::function<void(Message&)>;

  // Throws kmx::core::init_error when the channel can't be opened.
  PlatformPublisher(yul::io::AsyncLoop& loop, std::string subscriberId, Receive receive);
  ~PlatformPublisher();
  PlatformPublisher(const PlatformPublisher&) = delete;
  PlatformPublisher& operator=(const PlatformPublisher&) = delete;

  const std::string& subscriberId() const { return subscriberId_; }

  // Whether the channel took the message, which is empty then.
  bool write(const std::unique_ptr<Message>& message);

 private:
  void prv_onReadable();
  void prv_close();

  yul::io::AsyncLoop& loop_;
  const std::string subscriberId_;
  const Receive receive_;
  int descriptor_;
};

std::ostream& operator<<(std::ostream& out, const PlatformPublisher& publisher);
std::ostream& operator<<(std::ostream& out, const PlatformPublisher::Message& message);

}  // namespace kmx::marlow
