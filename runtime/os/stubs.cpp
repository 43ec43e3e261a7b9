#include "runtime/os/file.h"
#include "runtime/os/permissions.h"
#include "runtime/os/process.h"
#include "runtime/os/random.h"
#include "runtime/os/saved_cwd.h"
#include "runtime/os/scoped_timer.h"
#include "runtime/os/unlinker.h"
#include "runtime/unbuilt.h"
namespace yul::os {
bool closeNoIntr(int) { unbuilt("yul::os::closeNoIntr"); }
bool fsync(int) { unbuilt("yul::os::fsync"); }
BasicDescriptor::~BasicDescriptor() {}
int BasicDescriptor::release() { unbuilt("yul::os::BasicDescriptor::release"); }
File::File(const std::string&, int) : BasicDescriptor(-1) { unbuilt("yul::os::File"); }
File::File(const std::string&, int, mode_t) : BasicDescriptor(-1) { unbuilt("yul::os::File"); }
File::File(std::string) : BasicDescriptor(-1) { unbuilt("yul::os::File"); }
File::File(int, std::string) : BasicDescriptor(-1) { unbuilt("yul::os::File"); }
std::ostream& operator<<(std::ostream&, const File&) { unbuilt("yul::os::File"); }
void copy(const File&, const File&) { unbuilt("yul::os::copy"); }
void copy(const File&, const std::string&) { unbuilt("yul::os::copy"); }
bool chmod(int, mode_t) { unbuilt("yul::os::chmod"); }
bool chmod(const std::string&, mode_t) { unbuilt("yul::os::chmod"); }
bool chown(int, uid_t, gid_t) { unbuilt("yul::os::chown"); }
bool chown(const std::string&, uid_t, gid_t) { unbuilt("yul::os::chown"); }
bool Permissions::apply(int) const { unbuilt("yul::os::Permissions::apply"); }
bool Permissions::apply(const BasicDescriptor&) const { unbuilt("yul::os::Permissions::apply"); }
bool Permissions::apply(const std::string&) const { unbuilt("yul::os::Permissions::apply"); }
std::ostream& operator<<(std::ostream&, const Permissions&) { unbuilt("yul::os::Permissions"); }
Unlinker::~Unlinker() { (void)reportMissing_; }
RecursiveUnlinker::~RecursiveUnlinker() {}
std::chrono::milliseconds ScopedTimer::threshold{75};
ScopedTimer::ScopedTimer(const char* name) : name_(name) {}
std::chrono::nanoseconds ScopedTimer::stop() { return {}; }
std::ostream& operator<<(std::ostream&, const ScopedTimer&) { unbuilt("yul::os::ScopedTimer"); }
SavedCwd::SavedCwd() : BasicDescriptor(-1) { unbuilt("yul::os::SavedCwd"); }
SavedCwd::SavedCwd(const std::string&) : SavedCwd() {}
SavedCwd::~SavedCwd() {}
void getGroups(std::vector<gid_t>&) { unbuilt("yul::os::getGroups"); }
bool checkDefaultLocale() { unbuilt("yul::os::checkDefaultLocale"); }
}  // namespace yul::os
namespace yul::random {
std::mt19937& generator() { unbuilt("yul::random::generator"); }
std::uint32_t makeSeed() { unbuilt("yul::random::makeSeed"); }
}  // namespace yul::random
