#include "host/android/main_loop_thread.h"

#include <pthread.h>

#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include "host/android/service.h"
#include "host/run.h"
#include "platform/ares_ext.h"
#include "runtime/log/log.h"
#include "runtime/log/sinks.h"

namespace kmx::android {
namespace {

using Command = marlow::SocketUiCommunicator::Command;

// Of the run that is under way, if any.
struct MainLoopThreadState {
  jobject javaService = nullptr;  // a global reference, from the start to the very end
  Service* service = nullptr;     // while it can be talked to
  bool stopBeforeStart = false;   // the stop that came before there was a service
};

// The application may hold locks of its own when it calls, and wants them when it is called: never
// call it under this one.
std::mutex serviceMutex;  // guards the state
MainLoopThreadState state;

// Held while the application hears of a run's end, so that a start on another thread waits for
// that. It may also start the core from there.
std::recursive_mutex startMutex;

void publish(Service& service) {
  const std::lock_guard lock(serviceMutex);
  state.service = &service;
  if (state.stopBeforeStart) {
    YUL_LOG(5) << logName
               << "Will stop immediately due to stopService() call received before we existed";
    service.writeCommand(Command::Stop);
  }
}

// Tells the resolver the device's DNS servers. It asks on whatever thread it likes.
int dnsServersCallback(ares_dns_add_fn add, void* a, void* b) {
  constexpr int noServers = 13;
  const AttachedThread thread;
  if (!thread) return noServers;
  JNIEnv& env = *thread;
  const Local<jobject> service(env, [&] {
    const std::lock_guard lock(serviceMutex);
    return state.service ? env.NewLocalRef(state.javaService) : nullptr;
  }());
  if (!service) return noServers;

  const Local<jobjectArray> servers(env,
                                    env.CallObjectMethod(service, java.callbacks[GetDnsServers]));
  if (threw(env, name(GetDnsServers)) || !servers) return noServers;
  for (jsize i = 0, count = env.GetArrayLength(servers); i < count; ++i) {
    const Local<jstring> server(env, env.GetObjectArrayElement(servers, i));
    std::string address;
    if (!copy(env, server, address)) continue;
    if (const int answer = add(a, b, address.c_str())) return answer;
  }
  return noServers;
}

void mainLoopThread(jobject javaService) {
  ::pthread_setname_np(::pthread_self(), "kmxcore");
  yul::log::refreshFilePrefix();
  YUL_LOG(4) << logName << "[STARTUP] Starting main loop thread";
  std::unique_ptr<Service> service;
  try {
    service = std::make_unique<Service>(javaService);
    service->requireEssentials();
    ares_set_external_dns_resolver(dnsServersCallback);
    publish(*service);
    marlow::run(*service);
  } catch (const std::exception& error) {
    YUL_LOG(2) << logName << "Failed to setup and run: " << error.what();
  } catch (...) {
    YUL_LOG(2) << logName << "Failed to setup and run; caught unexpected exception";
  }
  YUL_LOG(4) << logName << "[SHUTDOWN] Exiting main loop thread";
  if (yul::log::isUsingRotatingFiles()) {
    YUL_LOG(5) << logName << "[SHUTDOWN] Log file redirection ends";
    yul::log::useAndroidLog();
  }

  const std::lock_guard noStart(startMutex);
  {
    const std::lock_guard lock(serviceMutex);
    state = {};
  }
  if (service) service->notifyStopped();
  if (const AttachedThread thread; thread) (*thread).DeleteGlobalRef(javaService);
}

}  // namespace

bool startMainLoopThread(JNIEnv& env, jobject javaService) {
  const std::lock_guard lock(startMutex);
  const std::lock_guard stateLock(serviceMutex);
  if (state.javaService) return false;
  const jobject reference = env.NewGlobalRef(javaService);
  if (!reference) return false;
  yul::log::refreshFilePrefix();
  YUL_LOG(5) << logName << "Starting main loop thread...";
  try {
    std::thread(mainLoopThread, reference).detach();
  } catch (const std::system_error& error) {
    YUL_LOG(2) << logName << "Failed to create main loop thread; result=" << error.code().value();
    env.DeleteGlobalRef(reference);
    return false;
  }
  state = {.javaService = reference};
  return true;
}

bool stopMainLoopThread() {
  const std::lock_guard lock(serviceMutex);
  if (state.service) return state.service->writeCommand(Command::Stop);
  state.stopBeforeStart = state.javaService;
  return state.stopBeforeStart;
}

bool signalUiMessage() {
  const std::lock_guard lock(serviceMutex);
  return state.service && state.service->writeCommand(Command::Message);
}

}  // namespace kmx::android
