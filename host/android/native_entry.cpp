/*
 * Connects the Java service class to the core, in the direction from Java to C++. When the VM
 * loads the library, JNI_OnLoad first fills `java` and then registers the prv_ functions on
 * `java.service`, so the two steps can't be swapped. Start, stop and message calls go straight to
 * the main-loop thread's functions, while file encryption runs on the calling thread.
 */
#include <iterator>

#include "host/android/encrypt_file.h"
#include "host/android/java.h"
#include "host/android/main_loop_thread.h"
#include "runtime/log/log.h"

namespace kmx::android {
namespace {

jboolean prv_startService(JNIEnv* env, jobject service) {
  return startMainLoopThread(*env, service);
}

jboolean prv_stopService(JNIEnv*, jobject) { return stopMainLoopThread(); }

jboolean prv_msgToService(JNIEnv*, jobject) { return signalUiMessage(); }

// The try block spans the whole function because a C++ exception must not travel into Java frames;
// it becomes false. A null string ends the chain early, before encryptFile() is called.
jboolean prv_encryptFile(JNIEnv* env, jobject, jstring input, jstring output, jstring pin) try {
  std::string inputPath, outputPath, pinText;
  return env && copyPath(*env, input, inputPath) && copyPath(*env, output, outputPath) &&
         copy(*env, pin, pinText) && encryptFile(inputPath, outputPath, pinText);
} catch (...) {
  return false;
}

template <typename Function>
JNINativeMethod native(const char* name, const char* signature, Function function) {
  // The casts are there because the JDK's jni.h declares these fields as plain char*, unlike
  // Android's.
  return {const_cast<char*>(name), const_cast<char*>(signature), reinterpret_cast<void*>(function)};
}

bool registerNatives(JNIEnv& env) {
  const JNINativeMethod methods[] = {
      native("prv_startService", "()Z", prv_startService),
      native("prv_stopService", "()Z", prv_stopService),
      native("prv_msgToService", "()Z", prv_msgToService),
      native("prv_encryptFile", "(Ljava/lang/String;Ljava/lang/String;Ljava/lang/String;)Z",
             prv_encryptFile),
  };
  const jint result = env.RegisterNatives(java.service, methods, std::size(methods));
  if (!result) return true;
  env.ExceptionClear();
  YUL_LOG(2) << logName << "Failed to register native functions against Java " << serviceClass
             << " class; result=" << result;
  return false;
}

}  // namespace
}  // namespace kmx::android

using kmx::android::java;
using kmx::android::logName;

extern "C" JNIEXPORT jint JNICALL JNI_OnLoad(JavaVM* vm, void*) {
  YUL_LOG(5) << logName << "Initializing JNI interface...";
  if (!java.load(vm)) return -1;
  const kmx::android::AttachedThread thread;
  // Any answer that isn't a JNI version known to the VM, such as -1, makes it refuse the library.
  if (!thread || !kmx::android::registerNatives(*thread)) return -1;
  YUL_LOG(7) << logName << "Registered native functions";
  YUL_LOG(5) << logName << "JNI interface initialized";
  return JNI_VERSION_1_6;
}

extern "C" JNIEXPORT void JNICALL JNI_OnUnload(JavaVM*, void*) {
  // The unloading thread may be unknown to the VM, so it is attached for as long as unload()
  // needs.
  if (const kmx::android::AttachedThread thread; thread) java.unload(*thread);
}
