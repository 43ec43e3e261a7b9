#pragma once

#include <filesystem>
#include <vector>

namespace yul::db {

// A new database file that is built beside the old one and takes its place in one step, so that
// there is a whole one at every moment, whenever the process or the machine stops.
class Replacement {
 public:
  explicit Replacement(const std::filesystem::path& file);  // removes what an earlier one left
  ~Replacement();                                           // removes the new file unless committed
  Replacement(const Replacement&) = delete;
  Replacement& operator=(const Replacement&) = delete;

  const std::filesystem::path& path() const { return path_; }

  // Nothing may be writing to the new file any more. Throws db_error.
  void commit();

 private:
  const std::filesystem::path file_;
  const std::filesystem::path path_;
};

// All that there may be of a database, its journal and an unfinished replacement too: the file
// itself last, so that as long as anything is left it is seen to be.
std::vector<std::filesystem::path> filesOf(const std::filesystem::path& file);
void removeFiles(const std::filesystem::path& file);

}  // namespace yul::db
