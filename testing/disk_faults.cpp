#include "testing/disk_faults.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "testing/child.h"

namespace testing_support {
namespace {

// Shared with the process that may die.
struct Plan {
  DiskFault fault;
  int left;  // calls before it
};
Plan* const plan = static_cast<Plan*>(
    mmap(nullptr, sizeof(Plan), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

bool fails() {
  if (plan->left-- > 0) return false;
  if (plan->fault == DiskFault::Kill) raise(SIGKILL);
  errno = plan->left % 2 ? ENOSPC : EDQUOT;  // for SQLite only the first is a full disk
  return true;
}

int openCall(const char* path, int flags, int mode) {
  if (plan->fault == DiskFault::NoDescriptors) {
    if (plan->left-- <= 0) {
      errno = EMFILE;
      return -1;
    }
  } else if ((flags & O_CREAT) && access(path, F_OK) != 0 && fails()) {
    return -1;
  }
  return open64(path, flags, mode);
}

// What is being written when the process dies is written in part.
ssize_t writeCall(int file, const void* data, std::size_t size) {
  if (plan->left == 0 && plan->fault == DiskFault::Kill) size = write(file, data, size / 2);
  return fails() ? -1 : write(file, data, size);
}

ssize_t pwriteCall(int file, const void* data, std::size_t size, off64_t at) {
  if (plan->left == 0 && plan->fault == DiskFault::Kill) size = pwrite64(file, data, size / 2, at);
  return fails() ? -1 : pwrite64(file, data, size, at);
}

int ftruncateCall(int file, off64_t size) { return fails() ? -1 : ftruncate64(file, size); }

int unlinkCall(const char* path) { return fails() ? -1 : unlink(path); }

ssize_t preadCall(int file, void* data, std::size_t size, off64_t at) {
  if (plan->left-- > 0) return pread64(file, data, size, at);
  errno = EIO;
  return -1;
}

bool memoryFails = false;
sqlite3_mem_methods usualMemory;

bool lacksMemory() { return memoryFails && plan->left-- <= 0; }
void* mallocCall(int size) { return lacksMemory() ? nullptr : usualMemory.xMalloc(size); }
void* reallocCall(void* memory, int size) {
  return lacksMemory() ? nullptr : usualMemory.xRealloc(memory, size);
}

// SQLite takes these only before it is initialised.
[[maybe_unused]] const bool memoryIsWatched = [] {
  sqlite3_config(SQLITE_CONFIG_GETMALLOC, &usualMemory);
  sqlite3_mem_methods watched = usualMemory;
  watched.xMalloc = mallocCall;
  watched.xRealloc = reallocCall;
  return sqlite3_config(SQLITE_CONFIG_MALLOC, &watched) == SQLITE_OK;
}();

void injectFaults(bool inject) {
  memoryFails = inject && plan->fault == DiskFault::NoMemory;
  if (memoryFails) return;
  sqlite3_vfs* const vfs = sqlite3_vfs_find(nullptr);
  const auto replace = [&](const char* name, auto* call) {
    vfs->xSetSystemCall(vfs, name, inject ? reinterpret_cast<sqlite3_syscall_ptr>(call) : nullptr);
  };
  if (plan->fault == DiskFault::Unreadable) {
    for (const char* name : {"pread", "pread64"}) replace(name, preadCall);
    return;
  }
  replace("open", openCall);
  if (plan->fault == DiskFault::NoDescriptors) return;
  replace("write", writeCall);
  replace("pwrite", pwriteCall);
  replace("pwrite64", pwriteCall);
  replace("ftruncate", ftruncateCall);
  replace("unlink", unlinkCall);
}

}  // namespace

int withDiskFault(DiskFault fault, int call, const std::function<void()>& function) {
  *plan = {fault, call};
  injectFaults(true);
  if (fault == DiskFault::Kill) {
    Child([&] { return function(), 0; }).wait();
  } else {
    function();
  }
  injectFaults(false);
  return call - plan->left;
}

}  // namespace testing_support
