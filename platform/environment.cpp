#include <jni.h>

#include <cstdlib>

extern "C" JNIEXPORT void Java_com_yul_kmx_Platform_setEnvironment(JNIEnv* env, jclass,
                                                                   jstring name, jstring value) {
  const char* const nameText = env->GetStringUTFChars(name, nullptr);
  const char* const valueText = env->GetStringUTFChars(value, nullptr);
  ::setenv(nameText, valueText, true);
  env->ReleaseStringUTFChars(name, nameText);
  env->ReleaseStringUTFChars(value, valueText);
}
