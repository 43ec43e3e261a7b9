#pragma once

namespace kmx::metrics {

// Counts traffic for platforms that want to know. The base counts nothing.
class Counter {
 public:
  virtual ~Counter() = default;
  virtual void messageReceived() const {}
  virtual void messageSent() const {}
  virtual void nowPlayingReceived() const {}
  virtual void nowPlayingSent() const {}
  virtual void typingNotificationReceived() const {}
  virtual void typingNotificationSent() const {}
  virtual void messageDelivered() const {}
  virtual void messageProcessed() const {}
  virtual void readReceiptReceived() const {}
  virtual void readReceiptSent() const {}
  virtual void notificationReceived() const {}
  virtual void notificationSent() const {}
};

}  // namespace kmx::metrics
