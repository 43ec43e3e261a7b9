#pragma once

#include <map>
#include <string>
#include <vector>

#include "testing/screen.h"

namespace testing_support {

// What a screen shows that has asked for its lists once, and from then on applies what it is sent,
// as docs/interface.md says. It knows the lists that the tables of docs/interface/ name.
class Mirror {
 public:
  Mirror(Screen& screen, int engine);

  void askForAll();
  void take(const Json& message);
  // Where it differs from what the core answers now, a line for each element.
  std::string differences();

 private:
  using Members = std::map<std::string, std::string>;
  using Elements = std::map<std::string, Members>;  // by key
  struct Kind {
    std::vector<std::string> keys;
    bool hasAll;  // can be asked for as a whole
  };

  void prv_readTables(const char* page);
  std::string prv_keyOf(const std::string& type, const Json& element) const;
  std::vector<std::string> prv_idsOf(const std::string& type) const;
  void prv_remove(const std::string& type, Elements& list, const std::string& key);
  void prv_change(const std::string& type, const std::string& key, Members& known,
                  const Json& element);
  Elements prv_ask(const std::string& type, const std::string& id) const;
  Elements prv_withPins(const Elements& elements);

  Screen& screen_;
  std::map<std::string, Kind> kinds_;                              // by type
  std::vector<std::string> types_;                                 // in the order of the tables
  std::map<std::pair<std::string, std::string>, Elements> lists_;  // by type and id
  bool hasAsked_ = false, isForOthers_ = false;
};

}  // namespace testing_support
