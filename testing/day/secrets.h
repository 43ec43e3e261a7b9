#pragma once

#include <set>
#include <string>

#include "testing/day/day.h"

namespace testing_support {

// What no log of a day may hold: people's words, passphrases, tokens and keys, as they are, in
// hexadecimal and in Base64.
class Secrets {
 public:
  explicit Secrets(Day& day);

  // Those that the phones and the server have now; many don't last.
  void gather();
  std::size_t count() const { return all_.size(); }
  std::string linesWithOne(const Phone& phone) const;  // the first few in its log

 private:
  void prv_gather(Phone& phone);

  Day& day_;
  std::set<std::string> all_;
};

}  // namespace testing_support
