#pragma once

#include <string>
#include <vector>

namespace testing_support {

// What one packet of a member or a stranger costs a phone whose groups hold many members, texts,
// tasks and pictures.
struct GroupFlood {
  std::string kind;  // of what the packet is full
  double seconds;    // of the processor
  double wait;       // the longest of the screen, in seconds
};

// One packet of each kind.
std::vector<GroupFlood> floodGroups(std::size_t packetSize, bool areProtected);

}  // namespace testing_support
