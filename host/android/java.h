#pragma once

#include <jni.h>

#include <string>

// The Java application, as the library finds it when it is loaded.
namespace kmx::android {

constexpr auto logName = "kmx::android::Service: ";  // begins all log lines on this side
constexpr auto serviceClass = "com/yul/kmx/KmxCoreService";
constexpr auto messageClass = "com/yul/kmx/KmxCoreService$Message";

// What the core calls on the Java service object.
enum Callback {
  GetHomeDir,
  GetAppVersion,
  GetDatabaseKey,
  GetWhitelabelId,
  GetNextMessage,
  ServiceReady,
  MsgFromService,
  ServiceStopped,
  SecondsSinceSunday,
  GetDisplayWidth,
  GetDisplayHeight,
  GetDisplayDensity,
  GetUiccHomeCountry,
  GetUiccHomeCarrier,
  GetLocaleCountry,
  GetZtl,
  GetDnsServers,
  CallbackCount
};

struct Java {
  JavaVM* vm = nullptr;
  jclass service = nullptr, message = nullptr;  // global references
  jfieldID messageType = nullptr, messageBytes = nullptr;
  jmethodID callbacks[CallbackCount] = {};

  bool load(JavaVM* javaVm);  // false, with the reason logged, when a member is missing
  void unload(JNIEnv& env);
};
extern Java java;

// A local reference. The main-loop thread never returns to Java, which would free them.
template <typename T>
class Local {
 public:
  Local(JNIEnv& env, jobject object) : env_(env), object_(static_cast<T>(object)) {}
  ~Local() {
    if (object_) env_.DeleteLocalRef(object_);
  }
  Local(const Local&) = delete;
  Local& operator=(const Local&) = delete;
  operator T() const { return object_; }

 private:
  JNIEnv& env_;
  const T object_;
};

// Lets the calling thread talk to the VM while this lives.
class AttachedThread {
 public:
  AttachedThread();
  ~AttachedThread();
  AttachedThread(const AttachedThread&) = delete;
  AttachedThread& operator=(const AttachedThread&) = delete;

  explicit operator bool() const { return env_; }
  JNIEnv& operator*() const { return *env_; }

 private:
  JNIEnv* env_ = nullptr;
  JavaVM* attachedTo_ = nullptr;  // by this; it may outlive `java`
};

// After a call into Java: whether it left an exception, which is logged and forgotten here, since
// nothing else may be called while one waits.
bool threw(JNIEnv& env, const char* call);

// These answer false for null, with nothing copied. Texts come in the VM's own form of UTF-8, where
// an emoji has six bytes: databases may be encrypted with such a key. Files have usual names.
bool copy(JNIEnv& env, jstring text, std::string& output);
bool copy(JNIEnv& env, jbyteArray bytes, std::string& output);
bool copyPath(JNIEnv& env, jstring path, std::string& output);

// A new Java string, or null without memory for it. The VM's own conversion may end the process
// when a text holds an emoji or isn't UTF-8.
jstring toJava(JNIEnv& env, const std::string& text);

const char* name(Callback callback);

}  // namespace kmx::android
