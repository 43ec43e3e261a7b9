/*
 * Plays the services that phones talk to, over HTTP and over a relay. A request passes the login
 * checks, then scripts, then routes, and its reply may be spoiled or held; a packet passes the
 * interceptor and then the services. Both are recorded, and the await methods sleep on changed_
 * until the records hold what they want. One mutex guards this state. Methods that hold it call
 * others that lock it, so it has to be recursive.
 */
#include "programs/server/server.h"

#include <fnmatch.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <sstream>
#include <utility>

#include "platform/tokens.h"
#include "runtime/text/uri.h"

namespace server {
namespace {

std::string decoded(std::string_view text) {
  std::string result;
  yul::string::uri::decode(result, text);
  return result;
}

Call callOf(const HttpServer::Request& request) {
  Call call{request, {}, {}, {}, {}};
  std::istringstream target(request.target);
  // "/a?b=1&c" gives the path "/a", "1" for b and an empty text for c. The path stays encoded
  // until follows() has split it, so an encoded slash doesn't divide a part.
  std::getline(target, call.path, '?');
  for (std::string pair; std::getline(target, pair, '&');) {
    const auto name = pair.substr(0, pair.find('='));
    call.query[decoded(name)] = decoded(pair.erase(0, name.size() + 1));
  }
  std::string token = request.headers.get("X-QAID-Token");
  if (token.empty()) {
    token = request.headers.get("X-Pavane-User-Auth");
    // Without a blank, npos + 1 is 0 and nothing is erased.
    token.erase(0, token.find(' ') + 1);  // the scheme
  }
  // The account is named by the token up to its first semicolon. It stays empty without a genuine
  // token, and prv_serve() relies on that.
  if (platform::tokens::isGenuine(token, identityKey))
    call.ecoId = token.substr(0, token.find(';'));
  return call;
}

// Whether the call is one of the route; it then has its parts.
bool follows(Call& call, std::string_view route) {
  const std::string line = call.method + ' ' + call.path;
  std::string_view rest = line;
  // An earlier route may have matched halfway and left parts behind.
  call.parts.clear();
  for (std::size_t star; (star = route.find('*')) != route.npos; route.remove_prefix(star + 1)) {
    if (!rest.starts_with(route.substr(0, star))) return false;
    rest.remove_prefix(star);
    const std::string ends = '/' + std::string(route.substr(star + 1, 1));
    const std::string_view part = rest.substr(0, rest.find_first_of(ends));
    call.parts.push_back(decoded(part));
    rest.remove_prefix(part.size());
  }
  // What follows the last star must be equal; a route without stars has to equal the whole line.
  return rest == route;
}

void write(const std::filesystem::path& path, Settings::File own, const Settings::File& ours) {
  // insert() keeps keys that exist, so the caller's own settings win over ours.
  own.insert(ours.begin(), ours.end());
  std::filesystem::create_directories(path.parent_path());
  std::ofstream file(path);
  for (const auto& [key, value] : own) file << key << '=' << value << '\n';
  // Flushed here because the destructor would swallow a failed write.
  if (!file.flush()) throw std::runtime_error("can't write " + path.string());
}

}  // namespace

bool Packet::isForServer() const {
  // A PIN has 1 to 8 hex digits: "2a000001" is one, "KMX_P2P" isn't. A single PIN among the
  // destinations is enough for the packet not to be the server's.
  const auto isPin = [](const std::string& text) {
    return !text.empty() && text.size() <= 8 &&
           text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
  };
  return !isPin(to) && std::ranges::none_of(destinations, isPin);
}

bool Call::matches(const std::string& pattern) const {
  // Without flags, a star also matches slashes: "GET /a*" fits "GET /a/b/c". In a route, a star
  // stops at the next slash.
  return ::fnmatch(pattern.c_str(), (method + ' ' + path).c_str(), 0) == 0;
}

Reply jsonReply(std::string body, int status) {
  return {.status = status, .headers = {"Content-Type: application/json"}, .body = std::move(body)};
}

std::chrono::seconds patience() {
  const char* const seconds = std::getenv("KMX_PATIENCE");
  // atoi() makes 0 of a text that is no number, and the await methods then give up at once.
  return std::chrono::seconds(seconds ? std::atoi(seconds) : 180);
}

Server::Server(const std::filesystem::path& directory) : directory_(directory) {
  // A request may arrive as soon as http_ exists; it waits at this lock until the services are
  // there.
  const std::lock_guard lock(mutex_);
  http_ = std::make_unique<HttpServer>([this](const auto& request) { return prv_serve(request); });
  url_ = http_->url("");
  services_ = makeServices(*this);
  startRelay();
}

Server::~Server() {
  // Releases held replies first. Their threads would otherwise sleep on, and the web servers'
  // destructors couldn't join them.
  behave();
  stopRelay();
  http_.reset();
  https_.reset();
}

void Server::configure(const std::filesystem::path& home, const Account& account,
                       const Settings& own) const {
  // The phone gets the same identity key with which callOf() checks tokens. Each call writes the
  // files anew.
  write(home / "platform.cfg", own.platform,
        {{"relay.socket", socket()},
         {"transport.pin", account.pin},
         {"identity.account", account.ecoId},
         {"identity.key", identityKey},
         {"publish.dir", home / "publish"}});
  write(home / "kmxcore/kmxcore.cfg", own.core,
        {{"bus.baseUrl", url("/profile/")},
         {"directory.urlPrefix", url("/directory/")},
         {"fileTransfer.cloud.baseUrl", url("/store")},
         {"zdrs.urlPrefix", url("/routing/")},
         {"channels.urlPrefix", url("/kmxchannels/")},
         {"channels.tagUrlPrefix", url("/tags")},
         {"vgoods.urlPrefix", url("/goods/")},
         {"upgrade.urlPrefix", url("/upgrade/")}});
  write(home / "kmxcore/kmxads.cfg", own.ads,
        {{"ads.urlPrefix", url("/advertising")},
         {"tag.urlPrefix", url("/advertising")},
         {"block.urlPrefix", url("/advertising")},
         {"channels.urlPrefix", url("/kmxchannels")}});
  write(home / "kgxgroups/kgxgroups.cfg", own.groups,
        {{"corvina.brisenUrl", url("/brisen")}, {"corvina.verifyPeer", "false"}});
}

std::string Server::url(const std::string& path) const { return url_ + path; }

// Few need it, and its key takes a moment to make.
std::string Server::secureUrl(const std::string& path) {
  const std::lock_guard lock(mutex_);
  // The certificate file is written on the first call, so a client can read it only after that.
  if (!https_) {
    https_ = std::make_unique<HttpServer>(
        [this](const auto& request) { return prv_serve(request); }, directory_ / "certificate.pem");
  }
  return https_->url(path);
}

void Server::route(std::string pattern, Handler handler) {
  const std::lock_guard lock(mutex_);
  // Routes are tried in the order in which they were added, and the first that fits answers.
  routes_.push_back({std::move(pattern), std::move(handler)});
}

void Server::demandLogin(std::string pattern, std::string user) {
  const std::lock_guard lock(mutex_);
  logins_.emplace_back(std::move(pattern), std::move(user));
}

void Server::demandToken(std::string pattern) {
  const std::lock_guard lock(mutex_);
  tokenLogins_.push_back(std::move(pattern));
}

Reply Server::prv_serve(const HttpServer::Request& request) {
  const std::lock_guard lock(mutex_);
  Call call = callOf(request);
  // The secret that belongs to the request's token serves as the password of the Digest login.
  const auto secret = platform::tokens::secretOf(call.headers.get("X-QAID-Token"), identityKey);
  for (const auto& [pattern, user] : logins_) {
    if (!call.matches(pattern)) continue;
    // A challenged request returns before it is recorded, so awaitCall() doesn't count it.
    if (auto challenge = demandDigest(request, user, secret)) return *challenge;
  }
  const auto fits = [&](const auto& pattern) { return call.matches(pattern); };
  if (call.ecoId.empty() && std::ranges::any_of(tokenLogins_, fits)) {
    return {.status = 401,
            .headers = {R"(WWW-Authenticate: QAIDDigest realm="kmx", nonce="1", opaque="1")"}};
  }
  Reply reply = prv_answer(call);
  if (spoiler_) spoiler_(call, reply);
  if (std::ranges::any_of(held_, fits)) {
    // Runs on the connection's thread after this method has released the lock. The count is taken
    // now, so a release() that comes before the wait is noticed too: with 3 noted, 4 lets the
    // reply go.
    reply.wait = [this, before = releases_] {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [&] { return releases_ != before; });
    };
  }
  // Recorded even when the reply is held, so a test can await the call and release it afterwards.
  // The call is moved away here, so nothing may use it after this line.
  if (!forgetful_) calls_.push_back(std::move(call));
  changed_.notify_all();
  return reply;
}

Reply Server::prv_answer(Call& call) try {
  for (Route& script : scripts_) {
    // A script that is used up stays in the list and is passed over. A negative count moves away
    // from 0 and doesn't run out.
    if (!script.times || !call.matches(script.pattern)) continue;
    // Counted before the handler runs, so one that throws has used its turn as well.
    --script.times;
    return script.handler(call);
  }
  for (const Route& route : routes_) {
    if (follows(call, route.pattern)) return route.handler(call);
  }
  return {.status = 404};
} catch (const std::exception& error) {
  // A handler may simply throw, for instance because Json misses a member: the client gets 400 and
  // the reason goes to the error output.
  std::cerr << "server: " << call.method << ' ' << call.path << ": " << error.what() << std::endl;
  return {.status = 400};
}

Verdict Server::prv_take(const Packet& packet) {
  const std::lock_guard lock(mutex_);
  // Recorded before the interceptor decides, so awaitPacket() also sees what is intercepted.
  if (!forgetful_) packets_.push_back(packet);
  changed_.notify_all();
  const std::optional<Verdict> verdict = interceptor_ ? interceptor_(packet) : std::nullopt;
  if (!verdict) return prv_offer(packet);
  // A packet that was sent again has the serial of its held copy. The copy goes, so that release()
  // offers the packet once.
  std::erase_if(heldPackets_, [&](const Packet& held) { return held.serial == packet.serial; });
  if (verdict->fate == Fate::Hold) heldPackets_.push_back(packet);
  return *verdict;
}

Verdict Server::prv_offer(const Packet& packet) try {
  std::optional<Verdict> verdict;
  for (const auto& service : services_) {
    // The first service with a verdict settles the packet, and later ones aren't asked. Without a
    // verdict, or when the packet is for a PIN, the sender gets the default one.
    if (!verdict && packet.isForServer()) verdict = service->onPacket(packet);
  }
  return verdict.value_or(Verdict{});
} catch (const std::exception& error) {
  std::cerr << "server: " << packet.contentType << " of " << packet.from << ": " << error.what()
            << std::endl;
  return {};
}

void Server::deliver(const std::string& pin, platform::relay::Message message) {
  const std::lock_guard lock(mutex_);
  // Between stopRelay() and startRelay() the message is dropped. Like a diverted one, it isn't
  // noted as unsettled, so awaitSettled() doesn't wait for it.
  if (!relay_ || (diverter_ && diverter_(pin, message))) return;
  // The id has to be noted before the message is moved into the relay.
  unsettled_[pin].insert(message.id);
  relay_->deliver(pin, std::move(message));
}

void Server::push(const std::string& pin, const std::string& contentType, const std::string& json) {
  const std::lock_guard lock(mutex_);
  deliver(pin, {.from = "KMX_P2P", .id = ++lastPushId_, .contentType = contentType, .data = json});
}

void Server::report(const std::string& pin, platform::relay::Report report) {
  const std::lock_guard lock(mutex_);
  if (relay_) relay_->report(pin, std::move(report));
}

Account* Server::findAccount(const std::string& pinOrEcoId) {
  // Takes no lock, unlike most methods here; enrol() calls it with the lock held. An unknown
  // account gives null.
  const auto found = std::ranges::find_if(accounts, [&](const Account& account) {
    return account.pin == pinOrEcoId || account.ecoId == pinOrEcoId;
  });
  return found == accounts.end() ? nullptr : &*found;
}

Account* Server::findAccount(std::int64_t registrationId) {
  const auto found = std::ranges::find(accounts, registrationId, &Account::registrationId);
  return found == accounts.end() ? nullptr : &*found;
}

void Server::enrol(const Account& account, const std::vector<Account>& contacts) {
  const std::lock_guard lock(mutex_);
  // An account with a known registration id replaces the old one. The services hear of it once it
  // is stored, so they can look it up.
  Account* const known = findAccount(account.registrationId);
  (known ? *known : accounts.emplace_back()) = account;
  for (const auto& service : services_) service->onEnrolled(account, contacts);
}

void Server::script(std::string pattern, Reply reply, int times) {
  script(
      std::move(pattern), [reply](const Call&) { return reply; }, times);
}

void Server::script(std::string pattern, Handler handler, int times) {
  const std::lock_guard lock(mutex_);
  // Put in front, so the newest script that fits answers until it is used up, and then an older
  // one takes over.
  scripts_.push_front({std::move(pattern), std::move(handler), times});
}

void Server::hold(std::string pattern) {
  const std::lock_guard lock(mutex_);
  held_.push_back(std::move(pattern));
}

void Server::spoil(Spoiler spoiler) {
  const std::lock_guard lock(mutex_);
  spoiler_ = std::move(spoiler);
}

void Server::intercept(Interceptor interceptor) {
  const std::lock_guard lock(mutex_);
  interceptor_ = std::move(interceptor);
}

void Server::intercept(Verdict verdict, std::function<bool(const Packet&)> fits) {
  // A packet that doesn't fit gets no verdict and goes on to the services.
  intercept(
      [=](const Packet& packet) { return fits(packet) ? std::optional(verdict) : std::nullopt; });
}

void Server::divert(Diverter diverter) {
  const std::lock_guard lock(mutex_);
  diverter_ = std::move(diverter);
}

void Server::release() {
  const std::lock_guard lock(mutex_);
  // Later calls are no longer held, and the new count wakes the replies that already wait.
  held_.clear();
  ++releases_;
  changed_.notify_all();
  if (relay_) relay_->release();
  // Offered straight to the services, as the interceptor might hold the packets again. The list is
  // emptied before the first one is offered.
  for (const Packet& packet : std::exchange(heldPackets_, {})) prv_offer(packet);
}

void Server::behave() {
  const std::lock_guard lock(mutex_);
  // Undoes what tests have imposed, while routes, logins, accounts and records stay. The
  // interceptor is gone before release() lets the packets through.
  scripts_.clear();
  spoiler_ = {};
  interceptor_ = {};
  diverter_ = {};
  release();
}

void Server::stopRelay() {
  std::unique_lock lock(mutex_);
  // From here on deliver() and report() find no relay. It ends with this variable, after the
  // unlock, so the caller must not hold the lock either.
  const auto relay = std::move(relay_);
  lock.unlock();  // its thread may be waiting for the lock
}

void Server::startRelay() {
  const std::lock_guard lock(mutex_);
  const auto take = [this](const std::string& pin, const platform::relay::Send& send) {
    return prv_take({send, pin});
  };
  // Any result settles the message, whatever its code.
  const auto settle = [this](const std::string& pin, const auto& message, std::int32_t) {
    const std::lock_guard lock(mutex_);
    unsettled_[pin].erase(message.id);
    changed_.notify_all();
  };
  // Socket and journal are the same at each start, so a relay started after stopRelay() takes the
  // place of the old one.
  relay_ = std::make_unique<platform::relay::Relay>(
      socket(), platform::relay::Relay::Listener{.onSend = take, .onResult = settle},
      directory_ / "journal");
}

void Server::disconnect(const std::string& pin) {
  const std::lock_guard lock(mutex_);
  if (relay_) relay_->disconnect(pin);
}

std::vector<Call> Server::calls(const std::string& pattern) const {
  const std::lock_guard lock(mutex_);
  std::vector<Call> calls;
  std::ranges::copy_if(calls_, std::back_inserter(calls),
                       [&](const Call& call) { return call.matches(pattern); });
  return calls;
}

std::vector<Packet> Server::packets() const {
  const std::lock_guard lock(mutex_);
  return packets_;
}

void Server::forget() {
  const std::lock_guard lock(mutex_);
  // The await methods count from the first record kept, so their count begins anew after this.
  calls_.clear();
  packets_.clear();
}

void Server::beForgetful() {
  const std::lock_guard lock(mutex_);
  // Later calls and packets leave no record, so awaitCall() and awaitPacket() can't see them.
  forgetful_ = true;
}

template <class Item, class Fits>
Item Server::prv_await(const std::vector<Item>& items, Fits fits, std::size_t nth,
                       const std::string& what) {
  // The wait gives the lock up once, so a caller that already holds it, such as a handler, would
  // keep everyone else out.
  std::unique_lock lock(mutex_);
  std::size_t next = 0;
  // Counts from 1 and includes what came before the wait. next is kept between wake-ups, so each
  // item is judged once: with nth 2 and items that fit no, yes, yes, it ends with next at 3 and
  // items[2] is returned.
  const auto hasCome = [&] {
    while (nth && next < items.size()) nth -= fits(items[next++]);
    return !nth;
  };
  if (!changed_.wait_for(lock, patience(), hasCome)) {
    throw std::runtime_error("The server waited in vain for " + what);
  }
  return items[next - 1];
}

Call Server::awaitCall(const std::string& pattern, std::size_t nth) {
  const auto fits = [&](const Call& call) { return call.matches(pattern); };
  return prv_await(calls_, fits, nth, pattern);
}

Packet Server::awaitPacket(const std::function<bool(const Packet&)>& fits, std::size_t nth) {
  return prv_await(packets_, fits, nth, "a packet");
}

void Server::awaitSettled(const std::string& pin) {
  std::unique_lock lock(mutex_);
  // A PIN to which nothing was delivered gets an empty set here and counts as settled at once.
  if (!changed_.wait_for(lock, patience(), [&] { return unsettled_[pin].empty(); })) {
    throw std::runtime_error("The server waited in vain for " + pin + " to take its messages");
  }
}

}  // namespace server
