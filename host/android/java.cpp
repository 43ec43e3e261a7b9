/*
 * Looks up the Java application's classes, fields and methods once, keeps them in the global
 * `java`, and holds the helpers for crossing between C++ and Java. JNI_OnLoad fills `java` through
 * load(), and callers then index `java.callbacks` with a Callback. A thread takes its JNIEnv from
 * an AttachedThread, makes its call, asks threw() about an exception and converts the answer with
 * copy(). After unload() `java.vm` is null, so a new AttachedThread tests false.
 */
#include "host/android/java.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "runtime/log/log.h"
#include "runtime/text/utf.h"

namespace kmx::android {
namespace {

// Indexed by Callback, so the rows must keep the order of that enum: GetZtl is 15, and row 15 is
// prv_getZtl. A name or signature that differs from the Java declaration makes load() fail.
constexpr struct {
  const char *name, *signature;
} callbacks[CallbackCount] = {
    {"prv_getHomeDir", "()Ljava/lang/String;"},
    {"prv_getAppVersion", "()Ljava/lang/String;"},
    {"prv_getDatabaseKey", "()Ljava/lang/String;"},
    {"prv_getWhitelabelId", "()Ljava/lang/String;"},
    {"prv_getNextMessage", "()Lcom/yul/kmx/KmxCoreService$Message;"},
    {"prv_serviceReady", "()V"},
    {"prv_msgFromService", "(I[B)V"},
    {"prv_serviceStopped", "()V"},
    {"prv_secondsSinceSunday", "(Ljava/lang/String;J)I"},
    {"prv_getDisplayWidth", "()I"},
    {"prv_getDisplayHeight", "()I"},
    {"prv_getDisplayDensity", "()I"},
    {"prv_getUiccHomeCountry", "()Ljava/lang/String;"},
    {"prv_getUiccHomeCarrier", "()Ljava/lang/String;"},
    {"prv_getLocaleCountry", "()Ljava/lang/String;"},
    {"prv_getZtl", "()J"},
    {"prv_getDnsServers", "()[Ljava/lang/String;"},
};

// A jchar has the byte order of the machine, which the UTF-16 conversions below must be told.
constexpr bool isBigEndian = std::endian::native == std::endian::big;

// A global reference to a class.
jclass findClass(JNIEnv& env, const char* path) {
  const Local<jclass> found(env, env.FindClass(path));
  if (!found) {
    // A failed lookup leaves a Java exception pending, and few JNI calls are allowed until it is
    // cleared.
    env.ExceptionClear();
    YUL_LOG(2) << logName << "Failed to find Java class \"" << path << '"';
    return nullptr;
  }
  const auto global = static_cast<jclass>(env.NewGlobalRef(found));
  if (global) {
    YUL_LOG(7) << logName << "Obtained handle to Java " << path;
  } else {
    YUL_LOG(2) << logName << "Failed to obtain global reference to Java class \"" << path << '"';
  }
  return global;
}

jfieldID findField(JNIEnv& env, jclass owner, const char* name, const char* signature) {
  const jfieldID field = env.GetFieldID(owner, name, signature);
  if (field) {
    YUL_LOG(7) << logName << "Obtained handle to Java field " << name;
  } else {
    env.ExceptionClear();
    YUL_LOG(2) << logName << "Failed to find Java field \"" << name << "\" with signature \""
               << signature << '"';
  }
  return field;
}

}  // namespace

Java java;

bool Java::load(JavaVM* javaVm) {
  *this = {.vm = javaVm};
  void* found = nullptr;
  // GetEnv answers 0 for success and attaches nothing, so load() must run on a thread that the VM
  // already knows.
  if (const jint result = vm->GetEnv(&found, JNI_VERSION_1_6)) {
    YUL_LOG(2) << logName << "JNI version check failed; result=" << result;
    return false;
  }
  if (!found) {
    YUL_LOG(2) << logName << "Failed to obtain JNI environment";
    return false;
  }
  YUL_LOG(7) << logName << "Obtained JNI environment";
  JNIEnv& env = *static_cast<JNIEnv*>(found);

  // The order counts: both fields are looked up in `message`, which must be found first. Their IDs
  // hold while the class stays loaded, which the global reference ensures.
  if (!(service = findClass(env, serviceClass)) || !(message = findClass(env, messageClass)) ||
      !(messageType = findField(env, message, "m_type", "I")) ||
      !(messageBytes = findField(env, message, "m_msg", "[B"))) {
    return false;
  }
  for (int i = 0; i < CallbackCount; ++i) {
    // The qualified name means the table above; plain `callbacks` is the member being filled.
    const auto& [name, signature] = android::callbacks[i];
    callbacks[i] = env.GetMethodID(service, name, signature);
    if (!callbacks[i]) {
      env.ExceptionClear();
      YUL_LOG(2) << logName << "Failed to find Java " << serviceClass << ' ' << name << "() method";
      return false;
    }
    YUL_LOG(7) << logName << "Found " << name << " function";
  }
  return true;
}

// Copes with a load() that stopped halfway, since a class it didn't reach is still null.
void Java::unload(JNIEnv& env) {
  if (message) env.DeleteGlobalRef(message);
  if (service) {
    env.UnregisterNatives(service);
    env.DeleteGlobalRef(service);
  }
  *this = {};
}

AttachedThread::AttachedThread() {
  if (!java.vm) return;
  struct {  // Android's header wants the one, the JDK's the other
    void* value = nullptr;
    operator void**() { return &value; }
    operator JNIEnv**() { return reinterpret_cast<JNIEnv**>(&value); }
  } env;
  jint result = java.vm->GetEnv(&env.value, JNI_VERSION_1_6);
  if (result == JNI_EDETACHED) {
    result = java.vm->AttachCurrentThread(env, nullptr);
    // Remembered only when this object did the attaching. An AttachedThread inside the scope of
    // another gets its env from GetEnv, leaves this null, and so doesn't detach the thread under
    // the outer one.
    if (result == JNI_OK) attachedTo_ = java.vm;
  }
  if (result != JNI_OK) {
    YUL_LOG(2) << logName << "Failed to attach to Java VM; result=" << result;
  } else if (!env.value) {
    YUL_LOG(2) << logName << "Failed to obtain our own JNIEnv struct";
  } else {
    env_ = static_cast<JNIEnv*>(env.value);
  }
}

AttachedThread::~AttachedThread() {
  if (!attachedTo_) return;
  if (const jint result = attachedTo_->DetachCurrentThread()) {
    YUL_LOG(2) << logName << "Failed to detach from Java VM; result=" << result;
  }
}

bool threw(JNIEnv& env, const char* call) {
  if (!env.ExceptionCheck()) return false;
  env.ExceptionClear();
  YUL_LOG(2) << logName << "Java exception in " << call << "()";
  return true;
}

bool copy(JNIEnv& env, jstring text, std::string& output) {
  if (!text) return false;
  const char* const bytes = env.GetStringUTFChars(text, nullptr);
  if (!bytes) {
    env.ExceptionClear();
    return false;
  }
  output.assign(bytes, env.GetStringUTFLength(text));
  env.ReleaseStringUTFChars(text, bytes);
  return true;
}

bool copy(JNIEnv& env, jbyteArray bytes, std::string& output) {
  if (!bytes) return false;
  output.resize(env.GetArrayLength(bytes));
  env.GetByteArrayRegion(bytes, 0, static_cast<jsize>(output.size()),
                         reinterpret_cast<jbyte*>(output.data()));
  return true;
}

bool copyPath(JNIEnv& env, jstring path, std::string& output) {
  if (!path) return false;
  // Takes the UTF-16 units as they are: U+1F600 is the pair D83D DE00, and becomes the four bytes
  // F0 9F 98 80 that a file name has.
  std::vector<jchar> units(env.GetStringLength(path));
  env.GetStringRegion(path, 0, static_cast<jsize>(units.size()), units.data());
  output.clear();
  return yul::string::utf16::toUtf8(
      output, {reinterpret_cast<const char*>(units.data()), units.size() * sizeof(jchar)}, 0,
      output.npos, isBigEndian);
}

jstring toJava(JNIEnv& env, const std::string& text) {
  std::string utf16;
  yul::string::utf16::fromUtf8(utf16, text, 0, text.npos, isBigEndian);
  // The converted text comes as bytes, two to a unit, while NewString wants jchars: U+1F600 gives
  // 4 bytes and 2 units.
  std::vector<jchar> units(utf16.size() / sizeof(jchar));
  std::copy(utf16.begin(), utf16.end(), reinterpret_cast<char*>(units.data()));
  const jstring result = env.NewString(units.data(), static_cast<jsize>(units.size()));
  if (!result) env.ExceptionClear();
  return result;
}

const char* name(Callback callback) { return callbacks[callback].name; }

}  // namespace kmx::android
