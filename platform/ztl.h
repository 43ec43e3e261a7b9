#pragma once

#include <string>
#include <vector>

// The device's analytics. Nothing is collected unless the settings ask for it.
namespace ZTL {

class Event {
 public:
  enum PIIFlag { None = 0, EcoId = 1, Pin = 3 };  // what a value tells of a person

  explicit Event(const std::string& name);
  virtual ~Event();

  void SetAppName(const std::string& name);
  void Insert(const std::string& key, const std::string& value, PIIFlag flag);
  void Insert(const std::string& key, const char* value, PIIFlag flag);
  std::string GetName() const;

 private:
  friend class ZTL;
  struct Value {
    std::string key, value;
    PIIFlag flag;
  };

  std::string name_, appName_;
  std::vector<Value> values_;
};

class ZTL {
 public:
  ZTL();

  bool IsEnabled();            // events about the use
  bool IsCorpLiableEnabled();  // records that an organisation keeps
  bool IsArchivingEnabled();

  bool SendEvent(Event& event);
  bool SendCorpLiable(Event& event);
  void SetUserName(const std::string& first, const std::string& last);
  // Reads from a policy notification whether to archive. False when it can't be read or kept.
  bool SetCorpLiableEntitlement(const std::string& json);

 private:
  bool append(const char* file, const Event& event) const;

  std::string directory_, userName_;
  bool usage_, compliance_;
};

}  // namespace ZTL

extern "C" ZTL::ZTL* ztl_instance();  // the process's one
