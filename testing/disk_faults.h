#pragma once

#include <functional>

namespace testing_support {

enum class DiskFault { Kill, DiskFull, NoDescriptors, Unreadable, NoMemory };

// Runs the function with a fault at one of the calls by which SQLite changes files, counted from 0:
// the process dies, half-way through what it writes, or the disk is full from then on. Or at one of
// the calls that open files, read them or take memory: from then on these fail. Only this process
// goes on when it is killed. Answers how many calls there were before it, or in all.
int withDiskFault(DiskFault fault, int call, const std::function<void()>& function);

}  // namespace testing_support
