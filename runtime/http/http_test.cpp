/*
 * Runs the HTTP client against local servers and checks what they received, what the response
 * holds and what was logged. A test gives HttpServer a function that makes the replies, sends
 * requests through the fixture's multi and then runs the loop, mostly by way of fetch or wait,
 * until the expected completions have come. Most tests need only the response; those about
 * cancelling, callbacks and shutdown use request objects of their own and depend on the order in
 * which things are destroyed.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>
#include <iterator>
#include <sstream>

#include "programs/server/http/http_server.h"
#include "runtime/http/curl.h"
#include "runtime/http/errors.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/os/file.h"
#include "testing/captured_log.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using namespace yul::http;
using server::HttpServer;
using testing::ElementsAre;
using testing::HasSubstr;
using Reply = HttpServer::Reply;
using Then = HttpServer::Then;

namespace {

struct Http : testing::Test {
  Http() { yul::log::setThreshold(3); }

  // Runs the loop until the number of completions has come, or fails the test.
  void wait(int completions) {
    // The count is set after the requests were sent, so a completion that came before the loop
    // runs would be lost.
    expected = completions;
    loop.run(5min);
    // A failed ASSERT leaves only this function: fetch would still return its response, which
    // nothing has filled.
    ASSERT_EQ(expected, 0) << "completions are missing";
  }

  // The completion holds a reference, so the response must live until it has run; fetch keeps its
  // own on the stack while it waits.
  FunctionRequest::Completion keep(Response& response) {
    return [this, &response](Response& received) {
      response = received;
      completed();
    };
  }

  void completed() {
    // After wait(2) the first completion leaves 1 and the loop goes on; the second leaves 0 and
    // stops it.
    if (--expected == 0) loop.stop();
  }

  Response fetch(const std::string& url, const RequestOptions& options = {}) {
    Response response;
    EXPECT_TRUE(multi->sendRequest(keep(response), url, options));
    wait(1);
    return response;
  }

  int expected = 0;
  yul::io::AsyncLoop loop;
  Curl curl;
  // Declared last, so it is destroyed first, while the loop and the Curl it was built with still
  // exist.
  std::unique_ptr<Multi> multi = std::make_unique<Multi>(curl, loop, Multi::Settings{});
};

// Without a body the answer ends in a space, as in "GET /end ".
Reply echo(const HttpServer::Request& request) {
  return {.body = request.method + " " + request.target + " " + request.body};
}

// X-Old and "moved" are there to be dropped: neither may turn up in the response that ends a chain
// of redirects.
Reply redirect(int status, const std::string& to) {
  return {.status = status, .headers = {"Location: " + to, "X-Old: 1"}, .body = "moved"};
}

}  // namespace

TEST_F(Http, SendsEachMethodWithItsBody) {
  Headers sent;
  const HttpServer server([&](const HttpServer::Request& request) {
    sent = request.headers;
    // A 307 has the client repeat the method and the body, so the last fetch must read its file
    // twice.
    return request.target == "/moved" ? redirect(307, "/a?b") : echo(request);
  });
  const testing_support::TempDir folder;
  const std::string large(300000, 'x');
  // The stream is a temporary, closed at the end of this statement, so the file is complete before
  // anyone opens it.
  std::ofstream(folder / "body") << "0123456789" << large;
  const auto file = [&] {
    auto file = std::make_shared<yul::os::File>(folder / "body", O_RDONLY);
    // The body starts at the descriptor's position, not at the beginning of the file: the ten
    // digits must not be sent.
    lseek(file->descriptor(), 10, SEEK_SET);
    return file;
  };
  struct {
    Method::type method;
    bool fromFile;
    std::string answer;
  } cases[] = {
      {Method::GET, false, "GET /a?b "},          {Method::POST, false, "POST /a?b text"},
      {Method::PUT, false, "PUT /a?b text"},      {Method::DELETE, false, "DELETE /a?b text"},
      {Method::POST, true, "POST /a?b " + large}, {Method::PUT, true, "PUT /a?b " + large},
  };
  for (const auto& c : cases) {
    RequestOptions options{.method = c.method};
    options.addHeader("X-Number", "7");
    // An empty value takes away the Accept header that libcurl would send by itself.
    options.addHeader("Accept", "");
    // The carriage return and the line feed each become a space, so the server sees one value, "1
    // X-Forged: 2", and no second header.
    options.addCredential("X-Auth", "1\r\nX-Forged: 2");
    if (c.fromFile) {
      options.entityFile = file();
    } else {
      // The GET case gets this text too, but its expected answer shows that no body is sent.
      options.entity = "text";
    }
    const Response response = fetch(server.url("/a?b"), options);
    EXPECT_EQ(response.status, 200u);
    EXPECT_EQ(response.entity, c.answer);
    // Sending takes the headers and the body out of the options, though they are passed as const.
    // Options that are to serve again must be filled again.
    EXPECT_TRUE(options.headers.empty() && options.entity.empty() && !options.entityFile);
    EXPECT_EQ(sent.get("x-number"), "7");
    EXPECT_EQ(sent.get("accept"), "");
    EXPECT_EQ(sent.get("x-auth"), "1  X-Forged: 2");
  }
  // Sent a second time, a file starts where it first did.
  EXPECT_EQ(fetch(server.url("/moved"), {.method = Method::PUT, .entityFile = file()}).entity,
            "PUT /a?b " + large);
}

TEST_F(Http, FollowsRedirects) {
  const HttpServer server([](const HttpServer::Request& request) {
    const std::string& target = request.target;
    // The path gives the status: "/301" without its slash is 301.
    if (target == "/301" || target == "/302") return redirect(std::stoi(target.substr(1)), "/end");
    if (target == "/loop") return redirect(302, "/loop");
    if (target == "/ftp") return redirect(302, "ftp://127.0.0.1/");
    Reply reply = echo(request);
    reply.headers = {"x-A: a", "X-a:  b ", "X-Empty:"};
    return reply;
  });

  const Response response =
      fetch(server.url("/301"), {.collectHeaders = true, .recordEffectiveUrl = true});
  EXPECT_EQ(response.entity, "GET /end ");
  EXPECT_EQ(response.effectiveUrl, server.url("/end"));
  std::ostringstream headers;
  headers << response.headers;
  // The two spellings of x-A are merged under the first one, the empty header is dropped and
  // nothing of the redirect is left. The length is that of "GET /end ", 9 characters.
  EXPECT_EQ(headers.str(), "Content-Length: 9\r\nx-A: a,b\r\n");

  // A redirected POST turns into a GET without a body unless postOn301 or postOn302 keeps it,
  // while a PUT stays a PUT. With maxRedirects at 0 the 302 itself is the response, body included;
  // at -1 the request fails with the same result as the endless /loop. A redirect to another
  // scheme, as in /ftp, ends with 1, unsupported protocol.
  struct {
    const char* target;
    RequestOptions options;
    int result;
    uint32_t status;
    std::string entity;
  } cases[] = {
      {"/301", {.method = Method::POST}, 0, 200, "GET /end "},
      {"/301", {.entity = "x", .method = Method::POST, .postOn301 = true}, 0, 200, "POST /end x"},
      {"/302", {.entity = "x", .method = Method::POST, .postOn302 = true}, 0, 200, "POST /end x"},
      {"/302", {.entity = "x", .method = Method::PUT}, 0, 200, "PUT /end x"},
      {"/302", {.maxRedirects = 0}, 0, 302, "moved"},
      {"/302", {.maxRedirects = -1}, 47, 0, ""},
      {"/loop", {}, 47, 0, ""},
      {"/ftp", {}, 1, 0, ""},
  };
  for (const auto& c : cases) {
    const Response response = fetch(server.url(c.target), c.options);
    EXPECT_EQ(response.result, c.result) << c.target;
    EXPECT_EQ(response.status, c.status) << c.target;
    EXPECT_EQ(response.entity, c.entity) << c.target;
  }
}

// Whatever goes wrong, the request is told once, with status 0 and without a part of the body.
TEST_F(Http, ReportsWhatFails) {
  // Only the status line: each reply below adds its own headers and the blank line that ends them.
  const std::string start = "HTTP/1.1 200 OK\r\n";
  const std::map<std::string, Reply> replies = {
      {"/cut", {.raw = start + "Content-Length: 100\r\n\r\nabc", .then = Then::Close}},
      {"/silent", {.raw = "", .then = Then::Hang}},
      {"/hangs", {.raw = start + "Content-Length: 100\r\n\r\nabc", .then = Then::Hang}},
      {"/gone", {.raw = "", .then = Then::Close}},
      {"/garbage", {.raw = "\x01\x02\x03\r\n\r\n", .then = Then::Close}},
      {"/100", {.body = std::string(100, 'x')}},
      {"/101", {.body = std::string(101, 'x')}},
      {"/unannounced", {.raw = start + "\r\n" + std::string(101, 'x'), .then = Then::Close}},
      {"/700", {.status = 700}},
      {"/huge", {.raw = start + "Content-Length: 2147483648\r\n\r\nabc"}},
  };
  const HttpServer server([&](const auto& request) { return replies.at(request.target); });
  // The limit itself is still allowed: 100 bytes pass and 101 don't. /101 announces its length and
  // is refused for that with 63; /unannounced has no Content-Length, so the excess shows only as
  // the data comes in, and the result is 23.
  const RequestOptions limited{.maxResponseSize = 100, .limitResponseSize = true};
  const RequestOptions hurried{.timeout = 200};
  // A timeout looks the same whether the server says nothing or stalls in the middle of a body. A
  // progress function that throws ends the transfer just as one that returns false does. /700 is a
  // success whose status comes out as 599, and /huge announces 2^31 bytes, which is refused even
  // without a limit.
  struct {
    std::string target;
    RequestOptions options;
    std::string printed;
  } cases[] = {
      {"/cut", {}, " Transferred a partial file (18)]"},
      {"/silent", hurried, " Timeout was reached; HTTP request (28)]"},
      {"/hangs", hurried, " Timeout was reached; HTTP request (28)]"},
      {"/hangs", {.silenceTimeout = 1}, " Timeout was reached; HTTP request (28)]"},
      {"/gone", {}, " Server returned nothing (no headers, no data) (52)]"},
      {"/garbage", {}, " Unsupported protocol (1)]"},
      {"/100", limited, " 200 size=100]"},
      {"/101", limited, " Maximum file size exceeded (63)]"},
      {"/unannounced", limited, " Failed writing received data to disk/application (23)]"},
      {"/700", {}, " 599 size=0]"},
      {"/huge", {}, " Failed writing received data to disk/application (23)]"},
      {"/100",
       {.progress = [](const ProgressInfo& now) { return now.downloadNow == 0; }},
       " Operation was aborted by an application callback (42)]"},
      {"/100",
       {.progress = [](const ProgressInfo&) -> bool { throw std::runtime_error("x"); }},
       " Operation was aborted by an application callback (42)]"},
  };
  for (const auto& c : cases) {
    const Response response = fetch(server.url(c.target), c.options);
    std::ostringstream printed;
    printed << response;
    EXPECT_THAT(printed.str(), testing::EndsWith(c.printed)) << c.target;
    if (response.result) {
      EXPECT_EQ(response.status, 0u);
      EXPECT_EQ(response.entity, "");
    }
    EXPECT_EQ(response.timedOut(), c.printed.starts_with(" Timeout"));
    // Both ways of going over the limit set the flag, whether the result is 63 or 23. /huge also
    // ends with 23 but isn't flagged, as its request set no limit.
    EXPECT_EQ(response.isTooLarge, c.options.limitResponseSize && c.target != "/100");
  }
}

TEST_F(Http, RefusesWhatCannotBeSent) {
  testing_support::CapturedLog log;
  RequestOptions options;
  options.method = static_cast<Method::type>(4);
  // What is wrong with a request is logged and answered with false; only the constructor of Multi,
  // below, throws.
  EXPECT_FALSE(multi->sendRequest([](Response&) {}, "http://127.0.0.1/", options));
  EXPECT_FALSE(multi->sendRequest({}, "http://127.0.0.1/"));
  EXPECT_THAT(log.text(), HasSubstr("yul::http::Multi: Can't issue request: "
                                    "yul::http::init_error: Illegal method"));
  EXPECT_THAT(log.text(), HasSubstr("completion function can't be empty"));
  // This is 2^31, one more than a signed 32-bit integer holds.
  EXPECT_THROW(Multi(curl, loop, {.maxConnects = 2147483648}), init_error);
  // The scheme isn't checked on sending: the request is accepted, and its transfer then fails.
  EXPECT_EQ(fetch("file:///etc/passwd").result, 1);
}

TEST_F(Http, LogsNoValueOfAUrl) {
  // An @ after the host belongs to the path and stays, while the login reaches to the last @
  // before the host. In the query a name ends at the first =, so "q=x=y" keeps only "q=". A word
  // without = is hidden whole, as is the fragment, and an empty value has nothing to hide.
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {"https://host/a@b/c=d", "https://host/a@b/c=d"},
      {"http://me:p@ss@host:80/", "http://*sensitive*@host:80/"},
      {"me@host?", "*sensitive*@host?"},
      {"/a?q=x=y&empty=&&word#a=b&c", "/a?q=*sensitive*&empty=&&*sensitive*#*sensitive*"}};
  for (const auto& [url, shown] : cases) EXPECT_EQ(loggedUrl(url), shown);

  const HttpServer server([](const auto& request) {
    return request.target.starts_with("/moved") ? redirect(302, "/here?key=secret") : Reply{};
  });
  testing_support::CapturedLog log(8);
  // Both runs write to one log, so the last check covers them together, for the URL asked for as
  // well as for the one redirected to.
  for (const bool showUrl : {true, false}) {
    RequestOptions options;
    options.showUrl = showUrl;
    options.recordEffectiveUrl = true;
    EXPECT_EQ(fetch(server.url("/moved?q=secret"), options).status, 200u);
  }
  EXPECT_THAT(log.text(), HasSubstr("/here?key=*sensitive*"));
  EXPECT_THAT(log.text(), testing::Not(HasSubstr("secret")));
}

TEST_F(Http, StoresTheBodyInAFile) {
  const std::string body(500000, 'y');
  const HttpServer server([&](const auto& request) {
    return request.target == "/moved" ? redirect(302, "/") : Reply{.body = body};
  });
  const testing_support::TempDir folder;
  const auto fetchTo = [&](const std::string& path) {
    return fetch(server.url("/"),
                 {.responseFile = std::make_shared<yul::os::File>(path, O_WRONLY | O_CREAT, 0600)});
  };
  const Response response = fetchTo(folder / "body");
  EXPECT_EQ(response.status, 200u);
  // A body that goes to a file isn't kept in the response as well.
  EXPECT_EQ(response.entity, "");
  std::ifstream file(folder / "body");
  // Compared with == inside EXPECT_TRUE, so a mismatch doesn't print 500000 characters.
  EXPECT_TRUE(body == std::string(std::istreambuf_iterator<char>(file), {}));
  // On Linux each write to /dev/full fails for lack of space, which must end the transfer with an
  // error and not with a short body.
  EXPECT_EQ(fetchTo("/dev/full").result, 23);
}

TEST_F(Http, SendsManyRequestsAtOnce) {
  const HttpServer server(echo);
  int right = 0;
  for (int i = 0; i < 200; ++i) {
    const std::string target = "/" + std::to_string(i);
    // The target is captured by value because the string is gone by the time the completion runs;
    // the count is captured by reference and lives until wait returns.
    multi->sendRequest(
        [&, target](Response& response) {
          right += response.entity == "GET " + target + " ";
          completed();
        },
        server.url(target));
  }
  wait(200);
  EXPECT_EQ(right, 200);

  std::string named = server.url("/named");
  named.replace(named.find("127.0.0.1"), 9, "localhost");
  EXPECT_EQ(fetch(named).entity, "GET /named ");
  // How many connections the 200 requests opened isn't fixed, so the count is only compared with
  // itself after one more request.
  const int connections = server.connections();
  EXPECT_EQ(fetch(server.url("/")).status, 200u);
  EXPECT_EQ(server.connections(), connections) << "a connection that is kept serves again";
}

// The server sends 3 of 9 bytes and then hangs. The progress function sees them and destroys the
// request from within its own call; the timer then takes the server away, the transfer ends with
// nobody to tell, and the line in the log is the only sign of it, which stops the loop.
TEST_F(Http, TellsNothingToACancelledRequest) {
  auto server = std::make_unique<HttpServer>([](const auto&) {
    return Reply{.raw = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc", .then = Then::Hang};
  });
  testing_support::CapturedLog log;
  int calls = 0, reports = 0;
  std::unique_ptr<FunctionRequest> request;
  request = std::make_unique<FunctionRequest>(
      *multi, [&](Response&) { ++calls; }, server->url("/hangs"),
      RequestOptions{.progress = [&](const ProgressInfo& now) {
        // Reports that come before any data are let pass, so that the request is cancelled in the
        // middle of the body.
        if (now.downloadNow) {
          ++reports;
          request.reset();
        }
        return true;
      }});
  const auto isIgnored = [&] {
    return log.text().find("but Request is gone; ignored") != std::string::npos;
  };
  loop.schedulePeriodic(
      [&] {
        // Later ticks find the server already gone, and resetting an empty pointer does nothing.
        if (!request) server.reset();  // which ends the transfer
        if (isIgnored()) loop.stop();
      },
      "end", 1ms, false);
  loop.run(5min);
  EXPECT_FALSE(request);
  EXPECT_EQ(calls, 0);
  // One report with data and no more: once the request is gone, its progress function isn't called
  // again.
  EXPECT_EQ(reports, 1);
  EXPECT_TRUE(isIgnored());
  // The client must still work after the cancelled transfer; the first server no longer exists.
  const HttpServer next(echo);
  EXPECT_EQ(fetch(next.url("/")).status, 200u);
}

TEST_F(Http, LetsACallbackDoAnything) {
  const HttpServer server(echo);
  testing_support::CapturedLog log;
  std::unique_ptr<FunctionRequest> request;
  std::string entity;
  // The string kept is stored in the completion function itself. The function destroys its own
  // request and then reads both kept and the response, so both must outlive the request until the
  // call returns.
  request = std::make_unique<FunctionRequest>(
      *multi,
      [&, kept = std::string(100, 'k')](Response& response) {
        request.reset();
        entity = response.entity + kept;
        // Sends from within a completion, while the client is still busy with the transfer that
        // has just ended.
        multi->sendRequest(
            [&](Response&) {
              // Counted before the throw, or wait would never see the second completion. The
              // exception must end up in the log and not leave the loop.
              completed();
              throw std::runtime_error("a bad answer");
            },
            server.url("/next"));
        completed();
      },
      server.url("/first"), RequestOptions{});
  wait(2);
  EXPECT_EQ(entity, "GET /first " + std::string(100, 'k'));
  EXPECT_THAT(log.text(), HasSubstr("a bad answer"));
  EXPECT_EQ(fetch(server.url("/")).status, 200u);
}

TEST_F(Http, AbortsWhatIsUnderWayWhenItEnds) {
  struct Witness : Request {
    // The base class is constructed before calls and url are set, so the test relies on Request
    // telling nothing during its construction.
    Witness(Multi& multi, const std::string& url, std::vector<std::string>& calls)
        : Request(multi, url, {}), calls(calls), multi(multi), url(url) {}
    void completed() override { calls.push_back("completed"); }
    void aborted() override {
      calls.push_back("aborted " + url.substr(url.rfind('/')));
      // By now the client is being destroyed, and a new request must be refused instead of joining
      // the list that is being emptied.
      EXPECT_FALSE(multi.sendRequest([](Response&) {}, url));
    }
    std::vector<std::string>& calls;
    Multi& multi;
    const std::string url;
  };
  const HttpServer server([](const auto&) { return Reply{.raw = "", .then = Then::Hang}; });
  std::vector<std::string> calls;
  const Witness first(*multi, server.url("/1"), calls), second(*multi, server.url("/2"), calls);
  multi->sendRequest([&](Response&) { calls.push_back("called"); }, server.url("/3"));
  // Gives the transfers time to get under way; the server never answers, so none can complete.
  loop.run(100ms);
  // The witnesses live on to the end of the test, so they are also destroyed after their client.
  multi.reset();
  // The latest request is told first. The function sent to /3 isn't called at all, since an abort
  // is no completion.
  EXPECT_THAT(calls, ElementsAre("aborted /2", "aborted /1"));
}

TEST_F(Http, TrustsOnlyKnownServers) {
  const testing_support::TempDir folder;
  const std::string certificate = folder / "certificate.pem";
  const HttpServer server(echo, certificate);
  // Nothing has told the client about this certificate yet. Below, it is accepted by the request's
  // own caInfo, by turning the check off, and by a caInfo that the client uses for requests
  // without one.
  EXPECT_EQ(fetch(server.url("/")).result, 60);
  EXPECT_EQ(fetch(server.url("/"), {.caInfo = certificate}).entity, "GET / ");
  EXPECT_EQ(fetch(server.url("/"), {.verifyTls = false}).status, 200u);
  multi = std::make_unique<Multi>(curl, loop, Multi::Settings{.caInfo = certificate});
  EXPECT_EQ(fetch(server.url("/")).status, 200u);
}

TEST_F(Http, ALoginThatWasCutShortTakesNoOtherRequestsBody) {
  const HttpServer server([](const HttpServer::Request& request) {
    if (request.target == "/missing") return Reply{.status = 404};
    // Dereferenced without a check: the request for /guarded carries no login, so there is a
    // demand to return.
    if (request.target == "/guarded") return *server::demandDigest(request, "user", "secret");
    EXPECT_EQ(request.headers.get("Authorization"), "");
    return echo(request);
  });
  // Digest needs a challenge from the server before it can log in, and a 404 brings none. The
  // login stays half done on a connection that is kept, and the next PUT must neither inherit it
  // nor lose its own body.
  fetch(server.url("/missing"), {.entity = "a",
                                 .method = Method::PUT,
                                 .authentication = Authentication::Digest,
                                 .user = "user"});
  EXPECT_EQ(fetch(server.url("/next"), {.entity = "b", .method = Method::PUT}).entity,
            "PUT /next b");
  EXPECT_EQ(fetch(server.url("/guarded"), {.entity = "c", .method = Method::PUT}).status, 401u);
  // All three requests went over one connection; with a new one for each, the test would prove
  // nothing.
  EXPECT_EQ(server.connections(), 1);
}

// libcurl repeats a request by itself when a kept connection closes without a byte of answer.
// Eight requests at once can leave several such connections, and the POST must not be tried on one
// after the other.
TEST_F(Http, APostIsSentOnceHoweverManyConnectionsAreKept) {
  int posts = 0;
  const HttpServer server([&](const HttpServer::Request& request) {
    if (request.method == "GET") return echo(request);
    if (request.target == "/login") {
      // The first POST to /login only fetches the challenge and isn't counted; the one with the
      // right answer falls through to the count.
      if (auto reply = server::demandDigest(request, "user", "secret")) return *reply;
    }
    ++posts;
    return Reply{.raw = "", .then = Then::Close};
  });
  for (const Authentication::type login : {Authentication::None, Authentication::Digest}) {
    for (int i = 0; i < 8; ++i) {
      multi->sendRequest([this](Response&) { completed(); }, server.url("/"));
    }
    wait(8);
    // The round before has left its own POST in the count.
    posts = 0;
    // The choice of path needs None to be zero, so that it counts as false.
    const Response response = fetch(server.url(login ? "/login" : "/"), {.entity = "a post",
                                                                         .method = Method::POST,
                                                                         .authentication = login,
                                                                         .user = "user",
                                                                         .password = "secret"});
    EXPECT_EQ(response.status, 0u);
    EXPECT_EQ(posts, 1) << login;
  }
}

TEST_F(Http, LogsInAndKeepsCookies) {
  const HttpServer server([](const HttpServer::Request& request) {
    if (request.target == "/cookie") {
      return Reply{.headers = {"Set-Cookie: a=b"}, .body = request.headers.get("Cookie")};
    }
    if (auto reply = server::demandDigest(request, "user", "secret")) return *reply;
    return echo(request);
  });
  RequestOptions options{.entity = "text",
                         .method = Method::POST,
                         .authentication = Authentication::Digest,
                         .user = "user",
                         .password = "secret"};
  EXPECT_EQ(fetch(server.url("/login"), options).entity, "POST /login text");
  // The first fetch has taken the text out of the options, so this POST has an empty body; only
  // the status matters here.
  options.password = "wrong";
  EXPECT_EQ(fetch(server.url("/login"), options).status, 401u);

  // The server returns the Cookie header it was sent. The first request has none yet but stores
  // a=b in the share, the second sends it, and the third, without the share, knows nothing of it.
  const Share share(curl, Share::Cookies);
  EXPECT_EQ(fetch(server.url("/cookie"), {.share = share.handle()}).entity, "");
  EXPECT_EQ(fetch(server.url("/cookie"), {.share = share.handle()}).entity, "a=b");
  EXPECT_EQ(fetch(server.url("/cookie")).entity, "");
}

TEST_F(Http, KeepsSecretsOutOfTheLog) {
  const HttpServer server(
      [](const auto&) { return Reply{.headers = {"Set-Cookie: secret"}, .body = "secret"}; });
  testing_support::CapturedLog log;
  // Both bodies are asked to be logged, and the word is also in a header each way, yet the
  // captured log may hold none of them. Of Authorization only the name shows.
  RequestOptions options{.entity = "secret",
                         .method = Method::POST,
                         .logRequestEntity = true,
                         .logResponseEntity = true};
  options.addHeader("Authorization", "secret");
  EXPECT_EQ(fetch(server.url("/"), options).entity, "secret");
  EXPECT_THAT(log.text(), HasSubstr("Authorization: *sensitive*"));
  EXPECT_THAT(log.text(), testing::Not(HasSubstr("secret")));
}

TEST(HttpNames, ReadAndPrint) {
  Method::type method = Method::GET;
  std::istringstream in("PUT put");
  EXPECT_TRUE(in >> method);
  EXPECT_EQ(method, Method::PUT);
  // Method names are read in upper case only, so "put" fails.
  EXPECT_FALSE(in >> method);

  Headers headers;
  headers.set("Name", " a ");
  // The name differs only in case, so this replaces the value instead of adding a second header.
  headers.set("NAME", "b");
  EXPECT_EQ(headers.get("name"), "b");
  // The tab is trimmed away, and setting the empty value that is left removes the header.
  headers.set("name", "\t");
  EXPECT_TRUE(headers.empty());
}
