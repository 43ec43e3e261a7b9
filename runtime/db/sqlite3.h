#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <memory>
#include <optional>

namespace yul::db {

// The SQLite library of this process, in its single-thread mode. There is one object: it is made
// before the first connection opens and goes after the last has closed.
class Sqlite3 {
 public:
  struct MmapSizes {
    std::int64_t standard = 0;
    std::int64_t maximum = 0;
  };
  struct Settings {
    bool useTempDirectory = false;
    std::filesystem::path tempDirectory{};
    bool skipConfiguration = false;  // the host configured the library, and shuts it down
    std::optional<MmapSizes> mmapSizes{};
  };

  explicit Sqlite3(const Settings& settings);  // throws db_error
  ~Sqlite3();
  Sqlite3(const Sqlite3&) = delete;
  Sqlite3& operator=(const Sqlite3&) = delete;

  void setSoftHeapLimit(std::int64_t bytes);
  std::int64_t softHeapLimit() const;

 private:
  struct Shutdown {
    ~Shutdown();
  };

  void prv_configure(const Settings& settings);
  static void yul_sqlite_log(void* context, int code, const char* message);

  std::unique_ptr<Shutdown> shutdown_;
};

std::ostream& operator<<(std::ostream& out, const Sqlite3&);

// While one lives, the library may keep some megabytes of pages in memory: for statements
// that go through much of a database, and would read the same pages again and again. Every
// transaction has one. The limit is for all open databases together, which keep 2 MB each.
class LargeCache {
 public:
  explicit LargeCache(std::int64_t bytes = 8 << 20);
  ~LargeCache();
  LargeCache(const LargeCache&) = delete;
  LargeCache& operator=(const LargeCache&) = delete;
};

}  // namespace yul::db
