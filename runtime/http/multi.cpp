/*
 * Runs many transfers at once on the loop, through libcurl's multi socket interface. add() hands a
 * transfer to libcurl and to the list that owns it; libcurl then says through two static callbacks
 * which sockets and what timer it waits for. Their events lead to prv_act(), which lets libcurl
 * work and passes finished transfers to prv_complete(). Nothing here is locked, so calls belong on
 * the loop's thread.
 */
#include "runtime/http/multi.h"

#include <curl/curl.h>

#include <limits>
#include <sstream>
#include <utility>

#include "runtime/http/easy.h"
#include "runtime/http/errors.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace yul::http {

using io::Event;

namespace {

// Owns and deletes itself.
class SimpleRequest : public FunctionRequest {
  using FunctionRequest::FunctionRequest;
  void completed() override {
    // Takes ownership before the function runs, so the object is deleted even when that throws.
    const std::unique_ptr<SimpleRequest> self(this);
    FunctionRequest::completed();
  }
  void aborted() override { delete this; }
};

// Gives null when libcurl fails or nothing was stored in the handle, so callers have to check.
detail::Easy* transferOf(CURL* handle) {
  detail::Easy* transfer = nullptr;
  const CURLcode code = curl_easy_getinfo(handle, CURLINFO_PRIVATE, &transfer);
  if (code) {
    YUL_LOG(2) << "yul::http::Multi: Can't get private data from easy handle=" << handle << ": "
               << curl_easy_strerror(code);
  }
  return transfer;
}

std::string nameOf(CURL* handle) {
  std::ostringstream name;
  if (const detail::Easy* transfer = transferOf(handle)) name << *transfer;
  return name.str();
}

// T must be the very type that libcurl reads for the option, as the value passes through variable
// arguments: a long for numbers, hence the cast for MAXCONNECTS.
template <class T>
void set(CURLM* handle, CURLMoption option, T value) {
  const CURLMcode code = curl_multi_setopt(handle, option, value);
  if (code) {
    throw init_error("Can't set option=" + std::to_string(option) + ": " +
                     curl_multi_strerror(code));
  }
}

}  // namespace

// What libcurl calls
struct Multi::Callbacks {
  // libcurl takes plain function pointers, so the client comes back as the pointer set with
  // SOCKETDATA. Anything but 0 would tell libcurl that this failed.
  static int socket(CURL* handle, curl_socket_t socket, int what, void* multi, void*) {
    static_cast<Multi*>(multi)->prv_monitor(handle, socket, what);
    return 0;
  }
  static int timer(CURLM*, long milliseconds, void* multi) {
    static_cast<Multi*>(multi)->prv_setTimer(milliseconds);
    return 0;
  }
};

std::ostream& operator<<(std::ostream& out, const Multi&) { return out << "yul::http::Multi"; }

Multi::Multi(Curl& curl, io::AsyncLoop& loop, const Settings& settings)
    : curl_(curl), loop_(loop), settings_(settings), handle_(curl_multi_init()) {
  if (!handle_) throw init_error("Can't create cURL multi");
  YUL_LOG(7) << *this << ": Handle created";
  set(handle_.get(), CURLMOPT_SOCKETFUNCTION, &Callbacks::socket);
  set(handle_.get(), CURLMOPT_SOCKETDATA, this);
  set(handle_.get(), CURLMOPT_TIMERFUNCTION, &Callbacks::timer);
  set(handle_.get(), CURLMOPT_TIMERDATA, this);
  // A long has 32 bits on some platforms: 2147483647 still fits, 2147483648 would turn negative
  // there.
  if (settings.maxConnects > std::numeric_limits<int32_t>::max()) {
    throw init_error("Can't set MAXCONNECTS: too large");
  }
  set(handle_.get(), CURLMOPT_MAXCONNECTS, static_cast<long>(settings.maxConnects));
  YUL_LOG(6) << *this << ": Constructed";
}

Multi::~Multi() {
  // Aborting can run a request's own code, which may try to send another. From here on add()
  // throws, so the list doesn't change under the loop below.
  destroying_ = true;
  YUL_LOG(6) << *this << ": Destroying";
  for (const auto& transfer : transfers_) {
    transfer->abort();
    prv_remove(*transfer);
  }
  transfers_.clear();
  // Left to the order of the members, the handle would go after timer_, and a late callback would
  // use a dead pointer.
  handle_.reset();  // still calls back, perhaps for another timer
  if (timer_) timer_->cancel();
}

void Multi::Cleanup::operator()(void* handle) const {
  const CURLMcode code = curl_multi_cleanup(handle);
  if (code) {
    YUL_LOG(2) << "yul::http::Multi: Can't cleanup multi handle: " << curl_multi_strerror(code);
  } else {
    YUL_LOG(7) << "yul::http::Multi: Handle cleaned up";
  }
}

bool Multi::sendRequest(FunctionRequest::Completion completion, const std::string& url,
                        const RequestOptions& options) {
  try {
    // The pointer isn't kept, as completed() or aborted() deletes the object. If the constructor
    // throws, the language frees the memory.
    new SimpleRequest(*this, std::move(completion), url, options);
    return true;
  } catch (const exception& error) {
    YUL_LOG(3) << *this << ": Can't issue request: " << error.what();
    return false;
  }
}

std::shared_ptr<Response> Multi::add(std::weak_ptr<Request> request, const std::string& url,
                                     const RequestOptions& options) {
  if (destroying_) throw init_error("Multi is destroying");
  auto transfer = std::make_unique<detail::Easy>(std::move(request), url, options, settings_);
  // This doesn't send yet: libcurl asks for a timer, and the work starts from there, when the
  // request has its response.
  const CURLMcode code = curl_multi_add_handle(handle_.get(), transfer->handle());
  if (code) {
    YUL_LOG(2) << *this << ": Can't add new " << *transfer
               << " to multi handle: " << curl_multi_strerror(code);
    throw init_error("Can't add easy handle");
  }
  transfers_.push_front(std::move(transfer));
  // A list's iterator stays valid while other transfers come and go, so prv_complete() can erase
  // by it without a search.
  transfers_.front()->position = transfers_.begin();
  return transfers_.front()->response();
}

// Detaches the easy handle but doesn't destroy it; the caller must keep the transfer alive until
// this returns.
void Multi::prv_remove(detail::Easy& transfer) {
  YUL_LOG(7) << *this << ": Removing " << transfer;
  const CURLMcode code = curl_multi_remove_handle(handle_.get(), transfer.handle());
  if (code) {
    YUL_LOG(2) << *this << ": Couldn't remove easy handle for " << transfer << ": "
               << curl_multi_strerror(code);
  }
}

// libcurl says which events of a socket it waits for.
void Multi::prv_monitor(void* handle, int socket, int what) {
  // Indexed by libcurl's CURL_POLL values, from 0 for NONE to 4 for REMOVE, so the order of the
  // rows counts: what=3 finds INOUT and asks for Read | Write.
  static constexpr struct {
    const char* name;
    Event::type events;
  } wishes[] = {{"NONE", Event::None},
                {"IN", Event::Read},
                {"OUT", Event::Write},
                {"INOUT", Event::Read | Event::Write},
                {"REMOVE", Event::None}};
  const bool known = what >= CURL_POLL_NONE && what <= CURL_POLL_REMOVE;
  YUL_LOG(7) << nameOf(handle) << ": Monitoring change: fd=" << socket
             << " what=" << (known ? wishes[what].name : "*unknown*");
  if (what == CURL_POLL_REMOVE) {
    loop_.unmonitor(socket);
  } else {
    loop_.monitor(socket, known ? wishes[what].events : Event::None,
                  [this, socket](Event::type events) { prv_act(socket, events); });
  }
}

// libcurl wants to be called after this time, or not at all when it is negative.
void Multi::prv_setTimer(long milliseconds) {
  YUL_LOG(7) << *this << ": Timeout change: " << milliseconds << " ms";
  // One timer at a time: a new wish replaces the old one, and a negative one just ends it.
  if (timer_) std::exchange(timer_, nullptr)->cancel();
  if (milliseconds < 0) return;
  // A wait of 0 ms goes to the loop too, since calling libcurl right here would re-enter it from
  // its own callback.
  timer_ = loop_.schedule([this] { prv_act(CURL_SOCKET_TIMEOUT, Event::None); }, "http timer",
                          std::chrono::milliseconds(milliseconds));
}

void Multi::prv_act(int socket, Event::type events) {
  // Read with Error, for example, gives 1 | 4 = 5. The timer comes with no events, so 0, and
  // CURL_SOCKET_TIMEOUT instead of a socket.
  const int bits = (events & Event::Read ? CURL_CSELECT_IN : 0) |
                   (events & Event::Write ? CURL_CSELECT_OUT : 0) |
                   (events & (Event::Disconnected | Event::Error) ? CURL_CSELECT_ERR : 0);
  YUL_LOG(7) << *this << ": Calling curl_multi_socket_action() for fd=" << socket
             << " events=" << events << " (" << bits << ")";
  int count;
  const CURLMcode code = curl_multi_socket_action(handle_.get(), socket, bits, &count);
  if (code != CURLM_OK && code != CURLM_CALL_MULTI_PERFORM) {
    YUL_LOG(2) << *this << ": curl_multi_perform() error: " << curl_multi_strerror(code);
    return;
  }
  YUL_LOG(7) << *this << ": Looking for completed requests";
  while (const CURLMsg* message = curl_multi_info_read(handle_.get(), &count)) {
    if (message->msg != CURLMSG_DONE) continue;
    // Copied first, because the message doesn't survive the removal of its handle in
    // prv_complete().
    const CURLcode result = message->data.result;
    if (detail::Easy* transfer = transferOf(message->easy_handle)) {
      prv_complete(*transfer, result);
    }
  }
}

// The transfer ends with this, whatever its request's callback does.
void Multi::prv_complete(detail::Easy& transfer, int result) {
  // Out of the list before the callback runs, so isIdle() no longer counts this transfer there.
  // The local owner keeps it alive until prv_remove() is done with its handle.
  const std::unique_ptr<detail::Easy> owned = std::move(*transfer.position);
  transfers_.erase(transfer.position);
  owned->complete(static_cast<CURLcode>(result));
  prv_remove(*owned);
}

}  // namespace yul::http
