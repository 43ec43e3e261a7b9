/*
 * Serves HTTP/1.1 on a free loopback port, with one thread that accepts and one more for each
 * connection. A connection's thread reads a request, calls the handler under the mutex, lets the
 * reply wait without it, writes the reply and then goes on, closes or hangs. Failures on a
 * connection are exceptions that end its thread alone. Sockets stay open as descriptors, though
 * shut down, until the destructor has joined the threads.
 */
#include "programs/server/http/http_server.h"

#include <arpa/inet.h>
#include <openssl/evp.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <list>
#include <mutex>
#include <stdexcept>
#include <string_view>
#include <thread>

#include "programs/server/http/certificate.h"
#include "runtime/text/hex.h"

namespace server {

namespace {

// One accepted connection, with or without TLS.
class Connection {
 public:
  // Doesn't own the socket, which the server closes later. The handshake blocks, so it runs on the
  // connection's own thread.
  Connection(int socket, SSL_CTX* tls) : socket_(socket) {
    if (!tls) return;
    tls_.reset(SSL_new(tls));
    SSL_set_fd(tls_.get(), socket);
    if (SSL_accept(tls_.get()) != 1) throw std::runtime_error("refused by the client");
  }

  void write(std::string_view text) {
    // One write may take just part of the text, so the loop goes on with what is left.
    while (!text.empty()) {
      const auto count = tls_ ? SSL_write(tls_.get(), text.data(), static_cast<int>(text.size()))
                              : ::write(socket_, text.data(), text.size());
      if (count <= 0) throw std::runtime_error("gone");
      text.remove_prefix(static_cast<std::size_t>(count));
    }
  }

  std::string readLine() {
    std::size_t end;
    while ((end = received_.find("\r\n")) == std::string::npos) receive();
    // Takes the line end too but doesn't return it: from "ab\r\ncd", end is 2, four bytes go and
    // "cd" stays for the next read.
    return take(end + 2).substr(0, end);
  }

  std::string read(std::size_t size) {
    while (received_.size() < size) receive();
    return take(size);
  }

 private:
  std::string take(std::size_t size) {
    std::string text = received_.substr(0, size);
    received_.erase(0, size);
    return text;
  }

  void receive() {
    char buffer[16384];
    const auto count =
        tls_ ? SSL_read(tls_.get(), buffer, sizeof buffer) : ::read(socket_, buffer, sizeof buffer);
    // 0 is the end of the stream and a negative count an error. A client that closes between two
    // requests also ends serve() this way.
    if (count <= 0) throw std::runtime_error("gone");
    received_.append(buffer, static_cast<std::size_t>(count));
  }

  const int socket_;
  std::unique_ptr<SSL, FreeTls> tls_;
  std::string received_;
};

std::string readBody(Connection& connection, const yul::http::Headers& headers) {
  // Such a client holds its body back until it gets this interim reply.
  if (headers.get("Expect") == "100-continue") connection.write("HTTP/1.1 100 Continue\r\n\r\n");
  if (headers.get("Transfer-Encoding") != "chunked") {
    const std::string length = headers.get("Content-Length");
    return length.empty() ? "" : connection.read(std::stoul(length));
  }
  std::string body;
  // A chunk is a line with its size in hex, the data and a line end: "1a" announces 26 bytes. Size
  // 0 ends the loop.
  while (const auto size = std::stoul(connection.readLine(), nullptr, 16)) {
    body += connection.read(size);
    connection.readLine();
  }
  connection.readLine();
  return body;
}

HttpServer::Request readRequest(Connection& connection) {
  HttpServer::Request request;
  std::string line = connection.readLine();
  // In "GET /a?b=1 HTTP/1.1" the blanks are at 3 and 10, which gives a target of 6 characters from
  // position 4.
  const auto first = line.find(' '), last = line.rfind(' ');
  request.method = line.substr(0, first);
  request.target = line.substr(first + 1, last - first - 1);
  while (!(line = connection.readLine()).empty()) {
    const auto colon = line.find(':');
    request.headers.add(line.substr(0, colon), line.substr(colon + 1));
  }
  request.body = readBody(connection, request.headers);
  return request;
}

std::string textOf(const HttpServer::Reply& reply) {
  if (reply.raw) return *reply.raw;
  std::string text = "HTTP/1.1 " + std::to_string(reply.status) + " Scripted\r\n";
  for (const std::string& header : reply.headers) text += header + "\r\n";
  // The length tells the client where the body ends while the connection stays open. A raw reply
  // has to see to that itself.
  return text + "Content-Length: " + std::to_string(reply.body.size()) + "\r\n\r\n" + reply.body;
}

std::string md5(const std::string& text) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size;
  EVP_Digest(text.data(), text.size(), digest, &size, EVP_md5(), nullptr);
  std::string hex;
  yul::string::hex::encode(hex, digest, size);
  return hex;
}

// The value of name="value" or name=value.
std::string parameter(const std::string& header, const std::string& name) {
  // The blank in front keeps "nonce" from being found inside "cnonce". Blank and equals sign are
  // the 2 added to the name's length below.
  auto start = header.find(" " + name + "=");
  if (start == std::string::npos) return "";
  start += name.size() + 2;
  // An unquoted value runs to the comma, or to the end of the header when there is none, since
  // substr() cuts an excessive count.
  if (header[start] != '"') return header.substr(start, header.find(',', start) - start);
  return header.substr(start + 1, header.find('"', start + 1) - start - 1);
}

}  // namespace

class HttpServer::Implementation {
 public:
  Implementation(Handler handler, const std::string& certificateFile)
      : handler_(std::move(handler)) {
    // Comes before the acceptor starts, as the connection threads read tls_ without a lock.
    if (!certificateFile.empty()) tls_ = makeTlsServer(certificateFile);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* const generic = reinterpret_cast<sockaddr*>(&address);
    // The port is still 0, for which the system picks a free one; getsockname() then reports it
    // for the URL.
    if (bind(listener_, generic, size) || listen(listener_, 512) ||
        getsockname(listener_, generic, &size)) {
      throw std::runtime_error("can't listen on the loopback");
    }
    base_ = (tls_ ? "https://127.0.0.1:" : "http://127.0.0.1:") +
            std::to_string(ntohs(address.sin_port));
    // A client that goes away must not end the process, nor a fuzzer's alarm what waits here.
    sigset_t others, before;
    sigemptyset(&others);
    for (const int signal : {SIGPIPE, SIGALRM}) sigaddset(&others, signal);
    // A thread inherits the mask of its creator: the acceptor gets it here and passes it on to the
    // connection threads, while the caller gets its own mask back.
    pthread_sigmask(SIG_BLOCK, &others, &before);
    acceptor_ = std::thread([this] { accept(); });
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
  }

  ~Implementation() {
    {
      // The order matters. Once stopping_ is set under the lock, no socket is added, and the
      // shutdowns wake threads that read or accept. The acceptor is joined before threads_ is
      // walked, because it appends to it. Descriptors are closed last, so that their numbers can't
      // be reused while a thread still has them. A reply's wait() isn't woken from here and must
      // be ended by the owner first.
      const std::lock_guard lock(mutex_);
      stopping_ = true;
      for (const int socket : sockets_) shutdown(socket, SHUT_RDWR);
    }
    stopped_.notify_all();
    shutdown(listener_, SHUT_RDWR);
    acceptor_.join();
    for (std::thread& thread : threads_) thread.join();
    for (const int socket : sockets_) close(socket);
    close(listener_);
  }

  const Handler handler_;
  std::string base_;
  mutable std::mutex mutex_;
  std::list<int> sockets_;

 private:
  void accept() {
    for (;;) {
      const int socket = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
      const std::lock_guard lock(mutex_);
      // A connection may be accepted just as the destructor sets stopping_; it is closed here, as
      // nobody would shut it down later.
      if (socket < 0 || stopping_) {
        if (socket >= 0) close(socket);
        return;
      }
      sockets_.push_back(socket);
      threads_.emplace_back([this, socket] {
        try {
          serve(socket);
        } catch (const std::exception&) {  // the client has gone, or the server ends
        }
        // The client sees the end now, but the descriptor remains in sockets_, whose size is what
        // connections() returns.
        shutdown(socket, SHUT_RDWR);
      });
    }
  }

  void serve(int socket) {
    Connection connection(socket, tls_.get());
    for (;;) {
      const Request request = readRequest(connection);
      const Reply reply = [&] {
        // Held for the handler alone, so a reply that waits doesn't stop other requests. The mutex
        // isn't recursive: a handler must not call connections().
        const std::lock_guard lock(mutex_);
        return handler_(request);
      }();
      if (reply.wait) reply.wait();
      connection.write(textOf(reply));
      if (reply.then == Then::Close) return;
      if (reply.then == Then::Hang) {
        std::unique_lock lock(mutex_);
        // Keeps the connection open without reading from it until the destructor runs.
        stopped_.wait(lock, [this] { return stopping_; });
      }
    }
  }

  std::unique_ptr<SSL_CTX, FreeTls> tls_;
  const int listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  std::condition_variable stopped_;
  bool stopping_ = false;
  std::thread acceptor_;
  std::list<std::thread> threads_;
};

HttpServer::HttpServer(Handler handler, const std::string& certificateFile)
    : implementation_(std::make_unique<Implementation>(std::move(handler), certificateFile)) {}
HttpServer::~HttpServer() = default;

std::string HttpServer::url(const std::string& target) const {
  return implementation_->base_ + target;
}

int HttpServer::connections() const {
  const std::lock_guard lock(implementation_->mutex_);
  return static_cast<int>(implementation_->sockets_.size());
}

std::optional<HttpServer::Reply> demandDigest(const HttpServer::Request& request,
                                              const std::string& user,
                                              const std::string& password) {
  const std::string login = request.headers.get("Authorization");
  const auto field = [&](const char* name) { return parameter(login, name); };
  // The Digest formula with qop "auth". The realm "test" and the nonce "nonce" are fixed here and
  // in the challenge below, and must be changed in both places together.
  const std::string expected =
      md5(md5(user + ":test:" + password) + ":nonce:" + field("nc") + ":" + field("cnonce") +
          ":auth:" + md5(request.method + ":" + request.target));
  if (field("username") == user && field("response") == expected) return {};
  return HttpServer::Reply{
      .status = 401,
      .headers = {R"(WWW-Authenticate: Digest realm="test", qop="auth", nonce="nonce")"}};
}

}  // namespace server
