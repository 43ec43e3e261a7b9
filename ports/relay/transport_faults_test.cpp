// The transport over a library that breaks its word. The functions here stand before the real ones.
#include <gmock/gmock.h>
#include <sys/eventfd.h>

#include <thread>

#include "platform/transport.h"
#include "ports/device/init_error.h"
#include "runtime/guarded.h"
#include "testing/captured_log.h"
#include "testing/relay_device.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::CapturedLog;
using testing_support::RelayDevice;
using yul::hvx::DeliveryResult;

namespace {

// What the false library was given and how it shall behave. The defaults are those of a library
// that works, so a test sets only what it wants broken. It is global because the C functions below
// have no other way to reach it.
struct Library {
  void* context;
  marlow_transport_receive_cb receive;
  marlow_transport_delivery_cb deliver;
  marlow_transport_fd_cb watch;
  marlow_transport_status_cb status;
  // Must be set before the loop watches a descriptor: calling an empty std::function throws.
  std::function<void()> onEvent;  // called from inside fd_event

  bool hasHandle = true;
  int initialized = 1, sendResult = 0, queuedResult = 1, configured = 0, shutdowns = 0;
  marlow_transport_queued_message_list queued{};
  // One line for each answer: receipt, result, id and content type.
  std::vector<std::string> answers;
} library;

}  // namespace

marlow_transport_handle marlow_transport_get_transport_handle(void* ctx,
                                                              marlow_transport_receive_cb receive,
                                                              marlow_transport_delivery_cb deliver,
                                                              marlow_transport_fd_cb watch,
                                                              marlow_transport_status_cb status) {
  // Kept so that a test can call the transport back just as the library would, with or without the
  // loop.
  library.context = ctx;
  library.receive = receive;
  library.deliver = deliver;
  library.watch = watch;
  library.status = status;
  // Any address that isn't null will do as the handle, since the functions here don't look at it.
  return library.hasHandle ? &library : nullptr;
}
int marlow_transport_initialize(marlow_transport_handle) { return library.initialized; }
int marlow_transport_send(marlow_transport_handle, const marlow_transport_message_out*) {
  return library.sendResult;
}
void marlow_transport_send_delivery_result(marlow_transport_handle, uint32_t receipt_id, int result,
                                           uint32_t id, const char* content_type) {
  std::ostringstream line;
  line << receipt_id << ' ' << result << ' ' << id << ' ' << content_type;
  library.answers.push_back(line.str());
}
void marlow_transport_fd_event(marlow_transport_handle, int, unsigned) { library.onEvent(); }
int marlow_transport_get_queued_messages(marlow_transport_handle,
                                         marlow_transport_queued_message_list* list) {
  *list = library.queued;
  return library.queuedResult;
}
// Nothing to free: the lists point to arrays of the tests.
void marlow_transport_free_queued_message_list(marlow_transport_queued_message_list*) {}
int marlow_transport_set_remote_configuration(marlow_transport_handle, const void*, uint32_t) {
  return library.configured;
}
void marlow_transport_shutdown(marlow_transport_handle) { ++library.shutdowns; }

struct TransportFaults : testing::Test {
  // The library outlives each test, so what the last one broke is put right before the next one
  // builds its device.
  TransportFaults() { library = {}; }

  RelayDevice::Transport::Consumers consumers() {
    return {.yulIm = {.receive =
                          [this](const auto&) {
                            // Runs while the message is still being received, so a test can throw
                            // from here or answer the message itself.
                            if (onMessage) onMessage();
                            return DeliveryResult::Delivered;
                          },
                      .report =
                          [this](const auto& info) {
                            std::ostringstream line;
                            // The count of times comes last, after the printed report.
                            line << info << ' ' << info.lastConnectedTimes.size();
                            reports.push_back(line.str());
                          }},
            .doServerRequests = [] {},
            .connectivity = [](bool) {},
            .timeJumped = [] {}};
  }
  void receive(const marlow_transport_message_in& message) {
    library.receive(library.context, &message);
  }

  const testing_support::TempDir folder;
  std::function<void()> onMessage;
  std::vector<std::string> reports;
};

TEST_F(TransportFaults, EndTheStartWhenItCantBeUsed) {
  library.hasHandle = false;
  EXPECT_THROW(RelayDevice(folder.path(), "1", consumers()), kmx::core::init_error);
  // There was no handle, so there is nothing to shut down.
  EXPECT_EQ(library.shutdowns, 0);
  library.hasHandle = true;
  library.initialized = 0;
  EXPECT_THROW(RelayDevice(folder.path(), "1", consumers()), kmx::core::init_error);
  // The constructor threw, yet the handle that it had got was given back.
  EXPECT_EQ(library.shutdowns, 1);
}

TEST_F(TransportFaults, AreLoggedAndPassedOver) {
  RelayDevice device(folder.path(), "1", consumers());
  const CapturedLog log;

  receive({nullptr, "", 1, "YUL_IM", "", 0, 0, 1});
  receive({"a", nullptr, 2, "YUL_IM", "", 0, 0, 2});
  receive({"a", "", 3, "YUL_IM", nullptr, 1, 0, 3});
  EXPECT_THAT(library.answers, IsEmpty());
  // No data is fine when the length is 0. Receipt 5 and id 4 differ, so that the answer shows if
  // they were swapped.
  receive({"a", "", 4, "YUL_IM", nullptr, 0, 0, 5});
  EXPECT_THAT(library.answers, ElementsAre("5 0 4 YUL_IM"));

  const char* names[] = {"a", nullptr};
  const std::int64_t times[] = {1, 2};
  // Each breaks in another place: no content type, no names, a null as the second name, no times,
  // and a type without a route. Error 16 is Stale, the one for which the times are read.
  const marlow_transport_delivery_info infos[] = {{1, nullptr, 1, 0, names, 1, times},
                                                  {2, "YUL_IM", 0, 16, nullptr, 2, times},
                                                  {3, "YUL_IM", 0, 16, names, 2, times},
                                                  {4, "YUL_IM", 0, 16, names, 1, nullptr},
                                                  {5, "OTHER", 0, 16, names, 1, times}};
  for (const auto& info : infos) library.deliver(library.context, &info);
  // The first and the last reach no consumer. The third loses its good name "a" along with the
  // null one, while the fourth keeps its name and lacks only the times.
  EXPECT_THAT(reports, ElementsAre("yul::hvx::DeliveryInfo[2 Error Stale[code=0x10]] 0",
                                   "yul::hvx::DeliveryInfo[3 Error Stale[code=0x10]] 0",
                                   "yul::hvx::DeliveryInfo[4 Error Stale[code=0x10] [a]] 0"));

  reports.clear();
  // A count without a list.
  library.queued = {1, nullptr};
  device.transport.ackQueuedMsgsAsNotSent();
  // The entry without a type is passed over, and the one after it is still reported.
  marlow_transport_queued_message queued[] = {{1, nullptr}, {2, "YUL_IM"}};
  library.queued = {2, queued};
  device.transport.ackQueuedMsgsAsNotSent();
  // The list is still full, but a result of 0 means that it isn't read, so no further report
  // comes.
  library.queuedResult = 0;
  device.transport.ackQueuedMsgsAsNotSent();
  EXPECT_THAT(reports, ElementsAre("yul::hvx::DeliveryInfo[2 Error NotSent] 0"));

  // Lies above all the results that the transport knows.
  library.sendResult = 7;
  EXPECT_EQ(device.transport.sendKeyNego({.id = 1, .data = "", .to = "a"}),
            yul::hvx::SendResult::PermanentFailure);
  library.configured = 3;
  device.transport.setRemoteConfiguration("{}");
  // Comes from another thread, which is logged but doesn't stop the callback. The join makes sure
  // that its lines are in the log before it is read.
  std::thread([] { library.status(library.context, 128); }).join();
  EXPECT_FALSE(device.transport.setUserInfo());

  const std::string text = log.text();
  for (const char* line :
       {"in message->addr detected by static void kmx::marlow::Transport::prv_receiveCallback(",
        "in message->qual detected by", "in message->data detected by",
        "in info->content_type detected by", "in info.destinations detected by",
        "in info.destinations[i] detected by", "in info.last_active_timestamps detected by",
        "Ignoring unexpected yul::hvx::DeliveryInfo[5 ", "in msgs.queued_messages detected by",
        "in msgs.queued_messages[i].content_type detected by",
        "Failed to get the list of queued messages",
        "[2] kmx::marlow::Transport: Unknown transport send result=7; treating as "
        "PermanentFailure\n",
        "send() result=PermanentFailure (*unknown* [code=7]) for yul::hvx::MessageOut[id=1 ",
        "Failed to update platform config; error=3",
        "[1] kmx::marlow::Transport: Callback called from unexpected threadId=",
        "Ignoring unexpected Status: state=*unknown* [code=128]",
        "cannot set user info with no profile PIN set; ignoring"}) {
    EXPECT_THAT(text, HasSubstr(line));
  }
}

// What a consumer throws never meets the library's frames.
TEST_F(TransportFaults, OfConsumersStayOutside) {
  RelayDevice device(folder.path(), "1", consumers());
  const CapturedLog log;
  // The counter starts at 1 and nobody reads it, so the descriptor stays readable and the loop
  // reports it again and again.
  const int fd = ::eventfd(1, 0);
  library.watch(library.context, fd, MARLOW_TRANSPORT_READ);
  int calls = 0;
  library.onEvent = [&] {
    receive({"a", "", 1, "YUL_IM", "", 0, 0, 1});
    // Reached only if the exception hasn't come through receive, so this count shows that the
    // library's frames were spared.
    ++calls;
  };

  onMessage = [&] {
    // The first message throws an ordinary error, and the loop goes on to a second event. That one
    // throws the fatal error.
    if (calls) throw yul::fatal_error("no rollback");
    throw std::runtime_error("a bad day");
  };
  // 127 is what the run returns after a fatal error.
  EXPECT_EQ(device.loop.run(std::chrono::seconds(10)), 127);
  // Even the fatal error came back through the library first and was thrown again only behind it.
  EXPECT_EQ(calls, 2);
  // A message whose consumer throws gets no answer, neither good nor bad.
  EXPECT_THAT(library.answers, IsEmpty());
  EXPECT_THAT(log.text(), HasSubstr("[2] kmx::marlow::Transport: a bad day"));

  onMessage = [&] {
    EXPECT_TRUE(device.transport.ackCurrentMessage(DeliveryResult::NotDelivered));
    // The first call has already answered the message, so nothing is left for the second.
    EXPECT_FALSE(device.transport.ackCurrentMessage(DeliveryResult::NotDelivered));
  };
  receive({"a", "", 1, "YUL_IM", "", 0, 0, 1});
  // One answer, with the 1 of NotDelivered. The Delivered that the consumer returns afterwards
  // isn't sent.
  EXPECT_THAT(library.answers, ElementsAre("1 1 1 YUL_IM"));

  library.watch(library.context, fd, MARLOW_TRANSPORT_READ);
  // This state stops the loop from inside the event; the run then ends with 0 and not as after a
  // fatal error.
  library.onEvent = [] { library.status(library.context, MARLOW_TRANSPORT_NOT_INITIALIZED); };
  EXPECT_EQ(device.loop.run(std::chrono::seconds(10)), 0);
  EXPECT_THAT(log.text(), HasSubstr("stopping loop to shutdown and try again"));
  // Read is set as well, but Ignore wins and the descriptor is no longer watched.
  library.watch(library.context, fd, MARLOW_TRANSPORT_READ | MARLOW_TRANSPORT_IGNORE);
  EXPECT_FALSE(device.loop.monitoredEvents(fd));
  ::close(fd);
}
