#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "programs/server/server.h"
#include "testing/screen.h"
#include "testing/temp_dir.h"

namespace testing_support {

class HostProcess;

// A host process with a home of its own, on the development server. It is the screen of the core,
// and has those of groups and advertising. When it ends it stops its core and expects that to go
// well; after a failure it prints the last that it was shown and has logged. The environment
// variable KMX_KEEP_HOMES keeps the homes, with the whole log and the file "screen".
class Phone : public Screen, public server::Account {
 public:
  // They count from the next start on.
  struct Options {
    std::string databaseKey = {};
    std::string country = {};
    std::string whitelabelId = {};
    std::string version = "1.0.0.0";
    std::optional<std::uint32_t> capabilities = {};
    bool policies = false;
    server::Settings settings = {};  // options.settings.core["typing.expiryTime"] = "1"
    std::map<std::string, std::string> environment = {};
  };

  Phone(server::Server& server, const server::Account& account);  // an empty home, switched off
  ~Phone();

  // Gives the home and the server an account that counts as set up.
  void setUp(const std::vector<server::Account>& contacts = {});
  void start();  // until the core is ready; what the screens were shown stays
  void stop();   // as the application would
  void kill();   // without any warning
  void restart() { stop(), start(); }
  void wipe();  // kills, and empties the home
  bool isRunning() const { return process_ != nullptr; }
  int pid() const;

  // On a phone that isn't set up: gives the credentials, and waits until the server has said who
  // that is. The user's choice comes next, such as "setupSkip".
  void logIn();

  // Waits until the core has dealt with all that it was told by any screen.
  void settle();
  // The clock of the day goes wrong; the device sleeps, and what was due meanwhile the core does
  // when something wakes it; the disk is full. A phone that starts before the first of these calls
  // can't have them until its next start.
  void setClock(std::chrono::seconds ahead);
  void sleep(std::chrono::seconds time);
  void fillDisk(bool isFull = true);
  void loseNames(bool areLost = true);

  // Has the core make the requests to servers that are due.
  void pass() { say(R"({"windowState":{"state":"Visible"}})"); }

  const std::filesystem::path& home() const { return home_; }
  std::string log() const;  // of all its runs
  void awaitLog(const std::string& text, std::size_t times = 1);
  // The rows of a statement, columns joined by "|", null as "NULL". While the core runs, on a copy.
  std::vector<std::string> sql(const std::string& statement,
                               const std::string& database = "kmxcore/master.db");

  Options options;
  Screen groups{*this, 1}, ads{*this, 2};

 private:
  friend class Screen;
  friend class World;
  void prv_launch();
  void prv_writeDevice();
  void prv_awaitReady();
  void prv_say(const std::string& line);
  bool prv_hear(std::chrono::steady_clock::time_point deadline);  // one line; false without one
  void prv_end();
  void prv_printLast() const;

  server::Server& server_;
  const TempDir folder_;
  const std::filesystem::path home_ = folder_.path();
  std::unique_ptr<HostProcess> process_;
  bool ready_ = false;
  unsigned cookies_ = 0;
  std::chrono::seconds ahead_{}, slept_{};
  bool isDiskFull_ = false, areNamesLost_ = false;
  bool hasDevice_ = false;             // of its own
  std::deque<std::string> lastLines_;  // said and heard
};

// Asks again and again, for what has no event to wait for; throws when it doesn't come true in
// time.
void eventually(const std::string& what, const std::function<bool()>& condition);

}  // namespace testing_support
