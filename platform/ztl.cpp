/*
 * Writes analytics events as JSON to files in one directory, one file for usage and one for
 * compliance. Settings decide in the constructor which of the two are on. A third file keeps
 * whether archiving is active; it is set from a service notification and read anew at each
 * question. An event collects its values first and is written only when sent, together with the
 * user name known by then.
 */
#include "platform/ztl.h"

#include <fcntl.h>
#include <unistd.h>

#define BOOST_BIND_GLOBAL_PLACEHOLDERS  // or its parser's headers complain
#include <boost/property_tree/json_parser.hpp>
#include <cstdint>
#include <ctime>
#include <fstream>
#include <sstream>

#include "platform/settings.h"

namespace ZTL {
namespace {

using Tree = boost::property_tree::ptree;

constexpr char usageFile[] = "/usage.jsonl";
constexpr char complianceFile[] = "/compliance.jsonl";
constexpr char archivingFile[] = "/archiving";

// The caller's flags choose between appending and replacing. A short write counts as failure, and
// the descriptor is closed whatever the write did.
bool write(const std::string& path, int flags, const std::string& text) {
  const int fd = ::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | flags, 0600);
  if (fd < 0) return false;
  const bool written = ::write(fd, text.data(), text.size()) == static_cast<ssize_t>(text.size());
  return !::close(fd) && written;
}

}  // namespace

Event::Event(const std::string& name) : name_(name) {}
Event::~Event() = default;
void Event::SetAppName(const std::string& name) { appName_ = name; }
void Event::Insert(const std::string& key, const std::string& value, PIIFlag flag) {
  values_.push_back({key, value, flag});
}
void Event::Insert(const std::string& key, const char* value, PIIFlag flag) {
  values_.push_back({key, value, flag});
}
std::string Event::GetName() const { return name_; }

ZTL::ZTL() {
  const platform::Settings settings;
  directory_ = settings["analytics.dir"];
  usage_ = !directory_.empty() && settings["analytics.usage"] == "1";
  compliance_ = !directory_.empty() && settings["analytics.compliance"] == "1";
}

bool ZTL::IsEnabled() { return usage_; }
bool ZTL::IsCorpLiableEnabled() { return compliance_; }

bool ZTL::IsArchivingEnabled() {
  // A missing or empty file gives end-of-file instead of 1, which means off.
  return !directory_.empty() && std::ifstream(directory_ + archivingFile).get() == '1';
}

bool ZTL::SendEvent(Event& event) { return usage_ && append(usageFile, event); }
bool ZTL::SendCorpLiable(Event& event) { return compliance_ && append(complianceFile, event); }

void ZTL::SetUserName(const std::string& first, const std::string& last) {
  userName_ = first + ' ' + last;
}

bool ZTL::SetCorpLiableEntitlement(const std::string& json) try {
  std::istringstream text(json);
  Tree notification;
  boost::property_tree::read_json(text, notification);
  for (const auto& [key, service] : notification.get_child("services")) {
    // The first archiving entry decides, and a status other than active stores 0. Without such an
    // entry the file stays as it was and the result is true; without services at all, get_child()
    // throws and the result is false.
    if (service.get("serviceName", "") != "archiving") continue;
    const bool active = service.get("status", "") == "active";
    return !directory_.empty() && write(directory_ + archivingFile, O_TRUNC, active ? "1" : "0");
  }
  return true;
} catch (const boost::property_tree::ptree_error&) {
  return false;
}

// One line, in one write.
bool ZTL::append(const char* file, const Event& event) const {
  Tree values, personal;
  for (const auto& [key, value, flag] : event.values_) {
    // push_back() takes the key as it is, where put() would read a.b as a path and nest it;
    // repeated keys are kept too.
    values.push_back({key, Tree(value)});
    if (flag) personal.push_back({key, Tree(std::to_string(flag))});
  }
  Tree record;
  record.put("time", std::time(nullptr));
  record.put("user", userName_);
  record.put("app", event.appName_);
  record.put("name", event.name_);
  record.add_child("values", values);
  if (!personal.empty()) record.add_child("personal", personal);
  std::ostringstream line;
  boost::property_tree::write_json(line, record, false);
  // O_APPEND puts the text at the end even when other processes add lines.
  return write(directory_ + file, O_APPEND, line.str());
}

}  // namespace ZTL

ZTL::ZTL* ztl_instance() {
  static ZTL::ZTL instance;
  return &instance;
}

// For com.yul.kmx.Analytics; its arguments are the environment and the class.
extern "C" std::int64_t Java_com_yul_kmx_Analytics_instance(void*, void*) {
  return reinterpret_cast<std::intptr_t>(ztl_instance());
}
