/*
 * Plays a phone: a home folder, a host process started on it, and the screens that a test talks
 * to. setUp() writes the home and enrols the account, start() launches the process and waits until
 * it says ready, and stop(), kill() or the destructor end it. Each line read goes through
 * prv_hear(), which sorts it to a screen by its leading number. What setClock(), sleep(),
 * fillDisk() and loseNames() set goes into a small file in the home, for a preloaded library to
 * read.
 */
#include "testing/phone.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <sstream>
#include <thread>

#include "runtime/text/base64.h"
#include "testing/host_process.h"
#include "testing/ready_home.h"
#include "testing/sqlite.h"

namespace testing_support {
namespace {

namespace fs = std::filesystem;

bool keepsHomes() { return std::getenv("KMX_KEEP_HOMES"); }

void keepLast(std::deque<std::string>& lines, const std::string& line, std::size_t most) {
  lines.push_back(line.substr(0, 400));
  if (lines.size() > most) lines.pop_front();
}

std::vector<std::string> rowsOf(const fs::path& file, const std::string& key,
                                const std::string& statement) {
  sqlite();
  sqlite3* opened = nullptr;
  sqlite3_open_v2(file.c_str(), &opened, SQLITE_OPEN_READWRITE, nullptr);
  const std::unique_ptr<sqlite3, int (*)(sqlite3*)> db(opened, sqlite3_close);
  if (!key.empty()) {  // a host derives it with all the rounds that this process skips
    std::string unlock = "pragma key = '";
    // Base64 has no quote mark that could end the SQL string: the key "abc" becomes 'YWJj'.
    yul::string::base64::encode(yul::string::base64::standard, unlock, key);
    unlock += "'; pragma kdf_iter = 64000";
    sqlite3_exec(opened, unlock.c_str(), nullptr, nullptr, nullptr);
  }
  std::vector<std::string> rows;
  const auto add = [](void* rows, int count, char** values, char**) {
    std::string& row = static_cast<std::vector<std::string>*>(rows)->emplace_back();
    for (int i = 0; i < count; ++i) row.append(i ? "|" : "").append(values[i] ? values[i] : "NULL");
    return 0;
  };
  if (sqlite3_exec(opened, statement.c_str(), add, &rows, nullptr) != SQLITE_OK) {
    throw std::runtime_error(sqlite3_errmsg(opened) + (" in " + statement));
  }
  return rows;
}

}  // namespace

void eventually(const std::string& what, const std::function<bool()>& condition) {
  const auto deadline = std::chrono::steady_clock::now() + server::patience();
  // Sleeps 2, 3, 4, 6, 9 ms and so on, up to 200, so quick answers cost little time and long waits
  // few checks. The condition is tested before the deadline, so it gets a last chance after each
  // sleep.
  for (std::chrono::milliseconds pause(2); !condition(); pause += pause / 2) {
    if (std::chrono::steady_clock::now() > deadline) {
      throw std::runtime_error("Waited in vain for " + what);
    }
    pause = std::min(pause, std::chrono::milliseconds(200));
    std::this_thread::sleep_for(pause);
  }
}

Phone::Phone(server::Server& server, const server::Account& account)
    : Screen(*this, 0), Account(account), server_(server) {}

Phone::~Phone() {
  const int status = process_ ? process_->wait() : 0;
  if (process_) prv_end();
  EXPECT_EQ(status, 0) << displayName << "'s core ended badly";
  if (lastLines_.empty()) return;
  // An exception on its way out of the test isn't counted as a failure yet, so both are asked.
  if (std::uncaught_exceptions() || testing::Test::HasFailure()) prv_printLast();
  if (!keepsHomes()) return;
  fs::rename(home_, home_.string() + ".kept");
  std::cerr << displayName << "'s home stays: " << home_.string() << ".kept" << std::endl;
}

void Phone::setUp(const std::vector<server::Account>& contacts) {
  ReadyHome ready{.pin = pin,
                  .registrationId = registrationId,
                  .ecoId = ecoId,
                  .displayName = displayName,
                  .appVersion = options.version,
                  .whitelabelId = options.whitelabelId};
  ready.capabilities = options.capabilities.value_or(ready.capabilities);
  for (const auto& contact : contacts) {
    ready.contacts.push_back({contact.pin, contact.registrationId, contact.displayName});
  }
  ready.write(home_);
  server_.enrol(*this, contacts);
}

void Phone::prv_launch() {
  if (process_) throw std::logic_error(displayName + " runs already");
  server::Settings settings = options.settings;
  settings.core.emplace("logToFiles", "false");  // so that nothing is rotated away
  server_.configure(home_, *this, settings);

  std::vector<std::string> arguments = {"--version", options.version};
  const auto add = [&](const char* name, const std::string& value) {
    if (!value.empty()) arguments.insert(arguments.end(), {name, value});
  };
  add("--country", options.country);
  add("--whitelabel", options.whitelabelId);
  if (options.capabilities) {
    // Hexadecimal without a prefix: 0x313dd is passed as "313dd".
    add("--capabilities", (std::ostringstream() << std::hex << *options.capabilities).str());
  }
  if (options.policies) arguments.push_back("--policies");
  auto environment = options.environment;
  // emplace() leaves an entry that is there, so the test's own environment wins over these.
  environment.emplace("KMX_PLATFORM_CONFIG", home_ / "platform.cfg");
  environment.emplace("KMX_DATABASE_KEY", options.databaseKey);
  if (hasDevice_) {
    prv_writeDevice();
    environment.emplace("KMX_DEVICE", home_ / "device");
    environment.emplace("LD_PRELOAD", findBuilt("libdevice.so"));
  }
  // Or the ready of an earlier run would let prv_awaitReady() pass at once.
  ready_ = false;
  keepLast(lastLines_, "starts", 40);
  process_ = std::make_unique<HostProcess>(home_, environment, arguments);
}

void Phone::setClock(std::chrono::seconds ahead) {
  ahead_ = ahead;
  prv_writeDevice();
}

void Phone::sleep(std::chrono::seconds time) {
  // Sleeps add up, while setClock() replaces its value. After a setClock() of 60 seconds and two
  // sleeps of 10, the file starts with 80 and 20.
  slept_ += time;
  prv_writeDevice();
}

void Phone::fillDisk(bool isFull) {
  isDiskFull_ = isFull;
  prv_writeDevice();
}

void Phone::loseNames(bool areLost) {
  areNamesLost_ = areLost;
  prv_writeDevice();
}

// As testing/device/device.c reads it; in place, since a running core looks at it.
void Phone::prv_writeDevice() {
  // The library is loaded only at launch, so a process that started without it can't be changed
  // any more.
  if (process_ && !hasDevice_)
    throw std::logic_error(displayName + " runs on this machine as it is");
  hasDevice_ = true;
  const std::int64_t state[] = {(ahead_ + slept_).count(), slept_.count(), isDiskFull_,
                                areNamesLost_};
  // Not truncated: the state is 32 bytes each time, so writing over it is enough and a reader
  // doesn't meet an emptied file.
  const auto file = ::open((home_ / "device").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600);
  const bool written = ::write(file, state, sizeof state) == sizeof state;
  ::close(file);
  if (!written) throw std::runtime_error("can't change " + displayName + "'s device");
}

void Phone::prv_awaitReady() {
  const auto deadline = std::chrono::steady_clock::now() + server::patience();
  while (!ready_) {
    if (!prv_hear(deadline)) throw std::runtime_error(displayName + "'s core didn't start");
  }
}

void Phone::start() {
  prv_launch();
  prv_awaitReady();
}

void Phone::stop() {
  if (!process_) return;
  const int status = process_->wait();
  // Before the throw, so the phone is off either way and can be started again.
  prv_end();
  if (status)
    throw std::runtime_error(displayName + "'s core ended with " + std::to_string(status));
}

void Phone::kill() {
  if (process_) prv_end();
}

// What it has shown before its end counts.
void Phone::prv_end() {
  // kill() joins the listener, so the queue is complete, and the loop below takes what is left
  // without waiting. process_ goes last, since prv_hear() reads from it.
  process_->kill();
  while (prv_hear({})) continue;
  process_.reset();
}

void Phone::wipe() {
  kill();
  for (const auto& entry : fs::directory_iterator(home_)) {
    // The errors of earlier runs stay readable in log(). The device file goes, but prv_launch()
    // writes it anew; the rest of the home needs another setUp().
    if (entry.path().filename() != "stderr") fs::remove_all(entry);
  }
}

int Phone::pid() const { return process_->pid(); }

void Phone::logIn() {
  say(R"({"qaidCredentials":{"ecoId":"$","pin":"$"}})", ecoId, pin);
  seesGlobal("qaidState", R"({"credentials":"Verified"})");
}

void Phone::settle() {
  // Taken before the request, as only what comes later can be its answer. Once that is here, all
  // that the core showed before it has been sorted to the screens.
  std::size_t at = shown_.size();
  const std::string cookie = "settle " + std::to_string(++cookies_);
  say(R"({"requestQS1021ChannelsHubIntegrationAllowed":{"cookie":"$"}})", cookie);
  const auto answers = [&](Shown& shown) {
    const Json body = shown.message[shown.name];
    return body.has("cookie") && body["cookie"] == cookie;
  };
  at = prv_await(at, answers, "any answer");
  shown_.erase(shown_.begin() + at);
}

void Phone::prv_say(const std::string& line) {
  if (!process_) throw std::logic_error(displayName + " is switched off");
  if (line.find("\"settle ") == line.npos) keepLast(lastLines_, "> " + line, 40);
  if (keepsHomes()) std::ofstream(home_ / "screen", std::ios::app) << "> " << line << '\n';
  process_->say(line);
}

bool Phone::prv_hear(std::chrono::steady_clock::time_point deadline) {
  const auto line = process_ ? process_->nextLine(deadline) : std::nullopt;
  if (!line) return false;
  if (line->find("\"settle ") == line->npos) keepLast(lastLines_, "< " + *line, 40);
  if (keepsHomes()) std::ofstream(home_ / "screen", std::ios::app) << "< " << *line << '\n';
  if (*line == "ready") ready_ = true;
  for (Screen* screen : {static_cast<Screen*>(this), &groups, &ads}) {
    if (line->starts_with(std::to_string(screen->type_) + ' ')) {
      // Cuts the number and the space, which takes types of a single digit: "0 {}" gives "{}".
      screen->shown_.emplace_back(std::string_view(*line).substr(2));
    }
  }
  return true;
}

std::string Phone::log() const { return HostProcess::log(home_); }

void Phone::awaitLog(const std::string& text, std::size_t times) {
  eventually(displayName + "'s log to say: " + text, [&] {
    const std::string all = log();
    std::size_t count = 0;
    for (auto at = all.find(text); at != all.npos; at = all.find(text, at + 1)) ++count;
    return count >= times;
  });
}

std::vector<std::string> Phone::sql(const std::string& statement, const std::string& database) {
  fs::path file = home_ / database;
  const std::string key = file.stem() == "ads" ? "" : options.databaseKey;  // never encrypted
  if (!key.empty()) file.replace_extension(".enc");
  // With the phone off, the statement works on the file itself; otherwise on a copy, and what it
  // changes there is lost.
  if (!process_) return rowsOf(file, key, statement);
  settle();
  const TempDir copy;
  // The core stands still during the copy, so the database and its journal are of one moment.
  // waitid() returns once it has stopped; WEXITED keeps it from hanging on a process that has
  // ended, and WNOWAIT leaves the exit status for process_->wait().
  siginfo_t halted;
  ::kill(pid(), SIGSTOP);
  ::waitid(P_PID, pid(), &halted, WSTOPPED | WEXITED | WNOWAIT);
  for (const std::string ending : {"", "-journal"}) {
    // There may be no journal. If there is one, SQLite finds it beside the copy by its name and
    // can undo a half-written transaction.
    std::error_code missing;
    fs::copy_file(file.string() + ending, copy / ("db" + ending), missing);
  }
  ::kill(pid(), SIGCONT);
  return rowsOf(copy / "db", key, statement);
}

// The log's complaints, and its end, without the loop's chatter.
void Phone::prv_printLast() const {
  std::deque<std::string> complaints, last;
  std::istringstream lines(log());
  for (std::string line; std::getline(lines, line);) {
    if (line.find("yul::io::") != line.npos || line.find(" poll(") != line.npos) continue;
    // A line that ends with a colon is continued on the next one, so both are judged and kept
    // together.
    if (std::string more; line.ends_with(':') && std::getline(lines, more)) line += ' ' + more;
    const auto level = line.find(" [");
    // Levels 4 to 8, as in " [7]", are chatter; a line without a level counts as a complaint.
    const bool chatter = level != line.npos && line[level + 2] >= '4' && line[level + 2] <= '8' &&
                         line[level + 3] == ']';
    chatter ? keepLast(last, line, 15) : keepLast(complaints, line, 45);
  }
  const std::pair<const char*, const std::deque<std::string>&> sections[] = {
      {"'s screens", lastLines_}, {"'s log, complaints", complaints}, {"'s log, the end", last}};
  for (const auto& [title, section] : sections) {
    std::cerr << "--- " << displayName << title << '\n';
    for (const std::string& line : section) std::cerr << line << '\n';
  }
}

}  // namespace testing_support
