#pragma once

#include <jni.h>

// The one thread on which the core runs, and what Java threads may ask of it. None of them waits
// for the core, but for a start while the service object hears of the last run's end.
namespace kmx::android {

// Starts the core for a Java service object, which it holds until it has ended. False while another
// run isn't over.
bool startMainLoopThread(JNIEnv& env, jobject javaService);

// Both answer false when no core is there to hear it. Only a stop may come before the core is up.
bool stopMainLoopThread();
bool signalUiMessage();

}  // namespace kmx::android
