#include "services/identity/qaid_client.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <mutex>
#include <utility>

#include "platform/ids.h"
#include "ports/device/init_error.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/os/system_error.h"

namespace kmx::marlow {
namespace {

using yul::qaid::Status;

constexpr char logName[] = "kmx::marlow::QaidClient";

// The library's threads find the client here. Recursive, since a callback may ask for another token
// while answers are handed out, and the library may answer inside the request.
std::recursive_mutex mutex;
QaidClient* client = nullptr;

Status::type statusOf(int code) {
  switch (code) {
    case 0:
      return Status::Ok;
    case 50003:
    case 50010:
    case 50011:
    case 50012:
    case 50150:
      return Status::TemporaryFailure;
    default:
      return Status::PermanentFailure;
  }
}

// Seconds as decimal text; absent when it is none, negative ones too.
void readLifetime(std::string_view text, std::optional<std::chrono::milliseconds>& lifetime) {
  if (text.starts_with('+')) text.remove_prefix(1);
  std::int64_t seconds;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), seconds);
  if (error != std::errc() || end != text.data() + text.size()) return;
  lifetime.reset();
  constexpr std::int64_t most = std::chrono::milliseconds::max().count() / 1000;
  if (seconds >= 0) lifetime = std::chrono::seconds(std::min(seconds, most));
}

}  // namespace

QaidClient::Pipe::Pipe() {
  int ends[2];
  if (::pipe(ends)) {
    YUL_LOG(2) << logName << "::Pipe: Can't open pipe: " << yul::os::errorText(errno);
    throw core::init_error("can't open thread pipe");
  }
  readEnd = yul::io::SocketDescriptor(ends[0]);
  writeEnd = yul::io::SocketDescriptor(ends[1]);
}

QaidClient::QaidClient(yul::io::AsyncLoop& loop, GetToken getToken)
    : loop_(loop), getToken_(std::move(getToken)) {
  const std::lock_guard lock(mutex);
  if (client) throw core::init_error("singleton constraint violated");
  const int fd = pipe_.readEnd.descriptor();
  if (!yul::io::setNonBlock(fd)) throw core::init_error("can't make thread pipe non-blocking");
  YUL_LOG(6) << logName << ": Created thread pipe fds=[" << fd << ", "
             << pipe_.writeEnd.descriptor() << ']';
  loop_.monitor(fd, yul::io::Event::Read, [this](auto events) { prv_onReadable(events); });
  client = this;
}

QaidClient::~QaidClient() {
  {
    const std::lock_guard lock(mutex);
    client = nullptr;
  }
  if (pipe_.readEnd.descriptor() != -1) loop_.unmonitor(pipe_.readEnd.descriptor());
}

bool QaidClient::requestKmxToken(TokenCallback callback) {
  return prv_requestToken("urn:qaid:v1:kmxmarlow", std::move(callback));
}
bool QaidClient::requestChannelsToken(TokenCallback callback) {
  return prv_requestToken("urn:qaid:v1:kmxchannels-marlow", std::move(callback));
}
bool QaidClient::requestTagToken(TokenCallback callback) {
  return prv_requestToken("urn:qaid:v1:pavane-tag-marlow", std::move(callback));
}
bool QaidClient::requestAdToken(TokenCallback callback) {
  return prv_requestToken("urn:qaid:v1:pavane-ad-marlow", std::move(callback));
}
bool QaidClient::requestZdrsToken(TokenCallback callback) {
  return prv_requestToken("urn:qaid:v1:zdrs-xplatform", std::move(callback));
}

bool QaidClient::prv_requestToken(const char* scope, TokenCallback callback) {
  if (pipe_.readEnd.descriptor() == -1) {
    YUL_LOG(2) << logName << ": Can't request QAID token " << scope
               << "; QAID API connectivity pipe broken";
    return false;
  }
  const std::lock_guard lock(mutex);
  unsigned id = 0;
  if (const int result =
          getToken_(nullptr, "QAIDAuthN_1", scope, prv_onToken, prv_onFailure, this, &id)) {
    YUL_LOG(2) << logName << ": Can't request QAID token " << scope << "; result=" << result;
    return false;
  }
  YUL_LOG(5) << logName << ": Requested QAID token " << scope << " with requestId=" << id;
  const bool isNew = callbacks_.try_emplace(id, std::move(callback)).second;
  if (!isNew) {
    YUL_LOG(2) << logName << ": Can't request " << scope
               << " token; collision of request id=" << id;
  }
  return isNew;
}

void QaidClient::prv_onToken(unsigned id, const char* token, int count,
                             const ids_token_param_s* parameters, void* user) {
  const std::lock_guard lock(mutex);
  if (user != client) return;
  Result result{.requestId = id, .code = 0, .text = {}};
  bool hasSecret = false;
  for (const auto* p = parameters; p != parameters + count; ++p) {
    if (!p->name || !p->value) continue;
    if (!std::strcmp(p->name, "TOKEN_SECRET")) {
      result.secret = p->value;
      hasSecret = true;
    } else if (!std::strcmp(p->name, "EXPIRES_IN")) {
      readLifetime(p->value, result.expiresIn);
    }
  }
  if (token && hasSecret) {
    result.text = token;
  } else {
    result = {id, -1, token ? "secret missing" : "token was nullptr"};
  }
  client->prv_post(std::move(result));
}

void QaidClient::prv_onFailure(unsigned id, int result, const char* message, void* user) {
  const std::lock_guard lock(mutex);
  if (user == client) client->prv_post({id, result ? result : -1, message ? message : ""});
}

// With the mutex held, as the next two.
void QaidClient::prv_post(Result result) {
  results_.push_back(std::move(result));
  const int fd = pipe_.writeEnd.descriptor();
  if (yul::os::retry([fd] { return ::write(fd, "c", 1); }) != 1) pipe_.writeEnd.close();
}

void QaidClient::prv_deliver() {
  while (!results_.empty()) {
    const Result result = std::move(results_.front());
    results_.pop_front();
    const auto request = callbacks_.extract(result.requestId);
    if (!request) {
      YUL_LOG(3) << logName << ": Ignoring QAID callback result=" << result.code
                 << " for unknown requestId=" << result.requestId;
    } else if (result.code) {
      YUL_LOG(3) << logName << ": Invoking callback for failed requestId=" << result.requestId
                 << " result=" << result.code << ": " << result.text;
      yul::guarded(logName, [&] { request.mapped()(statusOf(result.code), {}, {}, {}); });
    } else {
      YUL_LOG(6) << logName << ": Invoking callback for successful requestId=" << result.requestId
                 << " with token=*sensitive*";
      yul::guarded(logName, [&] {
        request.mapped()(Status::Ok, result.text, result.secret, result.expiresIn);
      });
    }
  }
}

void QaidClient::prv_onReadable(yul::io::Event::type) {
  const int fd = pipe_.readEnd.descriptor();
  char signal;
  const auto count = yul::os::retry([&] { return ::read(fd, &signal, 1); });
  if (count < 0) {
    if (errno == EAGAIN) return;
    YUL_LOG(2) << logName << ": Can't read from thread pipe: " << yul::os::errorText(errno);
    return;
  }
  if (count == 0) return prv_failAll();
  const std::lock_guard lock(mutex);
  prv_deliver();
}

void QaidClient::prv_failAll() {
  YUL_LOG(2) << logName << ": Pipe close detected; failing all callbacks";
  loop_.unmonitor(pipe_.readEnd.descriptor());
  pipe_.readEnd.close();
  while (!callbacks_.empty()) {
    const auto request = callbacks_.extract(callbacks_.begin());
    YUL_LOG(3) << logName << ": Invoking callback for failed requestId=" << request.key()
               << " on internal failure";
    yul::guarded(logName, [&] { request.mapped()(Status::TemporaryFailure, {}, {}, {}); });
  }
}

}  // namespace kmx::marlow
