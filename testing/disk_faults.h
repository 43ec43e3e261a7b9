#pragma once

#include <functional>

namespace testing_support {

enum class DiskFault { Kill, DiskFull, NoDescriptors };

// Runs the function with a fault at one of the calls by which SQLite changes files, counted from 0:
// the process dies, half-way through what it writes, or the disk is full from then on. Or no file
// can be opened from one of the calls on that open them. Only this process goes on when it is
// killed. Answers how many calls there were before it, or in all.
int withDiskFault(DiskFault fault, int call, const std::function<void()>& function);

}  // namespace testing_support
