/*
 * Answers the core's questions about its platform by calling the Java service object, and carries
 * messages both ways. The constructor attaches the thread and fetches the fixed values; after that
 * requireEssentials() tells whether the core may run on them. The Java calls go through the one
 * `env_`, which belongs to the constructing thread, so they must stay on that thread. Java
 * exceptions are cleared after the call and mostly turn into empty or zero values, but
 * secondsSinceSunday() throws instead.
 */
#include "host/android/service.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <utility>

#include "ports/device/init_error.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

namespace kmx::android {
namespace {

JNIEnv& requireEnv(const AttachedThread& thread) {
  if (!thread) throw core::init_error("Failed to construct Jni helper");
  YUL_LOG(5) << logName << "Attached to Java VM";
  return *thread;
}

std::string upperCase(std::string text) {
  // toupper() is undefined for negative values, which a plain char may have for bytes from 0x80
  // on, hence the unsigned parameter.
  std::transform(text.begin(), text.end(), text.begin(),
                 [](unsigned char c) { return static_cast<char>(std::toupper(c)); });
  return text;
}

}  // namespace

// Members are initialised in the order of their declaration, and this relies on it: `thread_` and
// `env_` must be ready before the first prv_text(), and `unanswered_` must already be null, or its
// default would wipe out what prv_text() noted there.
Service::Service(jobject javaService)
    : object_(javaService),
      env_(requireEnv(thread_)),
      homeDir_(prv_text(GetHomeDir)),
      whitelabelId_(prv_text(GetWhitelabelId)),
      deviceInfo_(prv_collectDeviceInfo()),
      ztl_(static_cast<std::uintptr_t>(env_.CallLongMethod(object_, java.callbacks[GetZtl]))) {
  // `ztl_` is the last member, so no other JNI call comes between its initialiser and this check.
  threw(env_, name(GetZtl));
}

Service::~Service() = default;

void Service::requireEssentials() const {
  if (unanswered_) throw core::init_error(std::string(unanswered_) + " threw an exception");
}

// Tells an exception from a null answer: both give an empty text, but only an exception from one
// of the two essential callbacks is noted for requireEssentials().
std::string Service::prv_text(Callback callback) {
  const Local<jstring> text(env_, env_.CallObjectMethod(object_, java.callbacks[callback]));
  std::string result;
  if (!threw(env_, name(callback))) {
    copy(env_, text, result);
  } else if (callback == GetHomeDir || callback == GetDatabaseKey) {
    unanswered_ = name(callback);
  }
  return result;
}

int Service::prv_number(Callback callback) const {
  const jint number = env_.CallIntMethod(object_, java.callbacks[callback]);
  return threw(env_, name(callback)) ? 0 : number;
}

std::string Service::prv_staticText(const char* path, const char* field) const {
  std::string text;
  // On a thread attached from native code, Android's FindClass sees the system's classes, which is
  // enough for android.os; the application's own were looked up in Java::load().
  const Local<jclass> owner(env_, env_.FindClass(path));
  if (!owner) {
    env_.ExceptionClear();
    YUL_LOG(3) << logName << "Can't find " << path << " class";
    return text;
  }
  const jfieldID id = env_.GetStaticFieldID(owner, field, "Ljava/lang/String;");
  if (!id) {
    env_.ExceptionClear();
    YUL_LOG(3) << logName << "Can't find " << path << '.' << field << " field";
    return text;
  }
  const Local<jstring> value(env_, env_.GetStaticObjectField(owner, id));
  if (!copy(env_, value, text)) {
    YUL_LOG(3) << logName << "Can't access " << path << '.' << field << "as string";
  }
  return text;
}

marlow::DeviceInfo Service::prv_collectDeviceInfo() {
  marlow::DeviceInfo::Report report;
  report.app = prv_text(GetAppVersion);
  report.databaseKey = prv_text(GetDatabaseKey);
  report.uiccCarrier = upperCase(prv_text(GetUiccHomeCarrier));
  report.uiccCountryCode = upperCase(prv_text(GetUiccHomeCountry));
  // The locale is asked only when there is no UICC country: an empty one and the locale "de" give
  // "DE".
  report.oobeCountryCode = report.uiccCountryCode.empty() ? upperCase(prv_text(GetLocaleCountry))
                                                          : report.uiccCountryCode;
  report.manufacturer = prv_staticText("android/os/Build", "MANUFACTURER");
  report.model = prv_staticText("android/os/Build", "MODEL");
  report.os = prv_staticText("android/os/Build$VERSION", "RELEASE");
  report.displayWidth = prv_number(GetDisplayWidth);
  report.displayHeight = prv_number(GetDisplayHeight);
  report.displayDensity = prv_number(GetDisplayDensity);
  marlow::DeviceInfo info(std::move(report));
  YUL_LOG(4) << logName << "Starting with " << info;
  return info;
}

std::unique_ptr<marlow::UiCommunicator> Service::makeUiCommunicator(
    yul::io::AsyncLoop& loop, marlow::UiMessageRouter& router, const yul::main::Config& config,
    std::function<void()> onShutdown) {
  return std::make_unique<marlow::SocketUiCommunicator>(loop, router, config, std::move(onShutdown),
                                                        *this);
}

void Service::notifyReady() {
  YUL_LOG(5) << logName << "Notifying via JNI that kmxcore is ready";
  env_.CallVoidMethod(object_, java.callbacks[ServiceReady]);
  threw(env_, name(ServiceReady));
}

void Service::notifyStopped() {
  env_.CallVoidMethod(object_, java.callbacks[ServiceStopped]);
  threw(env_, name(ServiceStopped));
}

unsigned Service::secondsSinceSunday(const std::string& zone, std::int64_t time) const {
  const Local<jstring> javaZone(env_, toJava(env_, zone));
  // A variadic call converts nothing to the parameter's type, so the Local must be cast to its
  // jstring and the time must be exactly a 64-bit jlong.
  const jint seconds = env_.CallIntMethod(object_, java.callbacks[SecondsSinceSunday],
                                          static_cast<jstring>(javaZone), jlong{time});
  if (threw(env_, name(SecondsSinceSunday))) {
    YUL_LOG(2) << logName
               << "Exception thrown while calculating seconds since Sunday for timezone=" << zone
               << " and time=" << time;
    throw yul::os::system_error(EBADE);
  }
  // Checked before the conversion to unsigned, which would turn -1 into 4294967295.
  if (seconds < 0) {
    YUL_LOG(2) << logName << "Failed to calculate seconds since Sunday " << seconds
               << " for timezone=" << zone << " and time=" << time;
    throw yul::os::system_error(ERANGE);
  }
  return seconds;
}

// The text travels as raw bytes, so its UTF-8 needs no conversion: "{}" arrives as an array of 2.
// If the array can't be made, the message is dropped and the core goes on.
void Service::sendUiMessage(MessageType::type type, const std::string& json) const {
  YUL_LOG(6) << logName << "Sending " << type << " message; size=" << json.size();
  const auto size = static_cast<jsize>(json.size());
  const Local<jbyteArray> bytes(env_, env_.NewByteArray(size));
  if (!bytes) {
    env_.ExceptionClear();
    YUL_LOG(2) << logName << "Can't create new Java byte array of size=" << size << "; can't send "
               << type << " message from service";
    return;
  }
  env_.SetByteArrayRegion(bytes, 0, size, reinterpret_cast<const jbyte*>(json.data()));
  env_.CallVoidMethod(object_, java.callbacks[MsgFromService], static_cast<jint>(type),
                      static_cast<jbyteArray>(bytes));
  threw(env_, name(MsgFromService));
}

// False stands for no message, an exception or a message with null bytes. In the last case `type`
// has been overwritten already, so use the outputs only after true; an empty array counts as a
// message.
bool Service::receiveUiMessage(MessageType::type& type, std::string& message) {
  const Local<jobject> next(env_, env_.CallObjectMethod(object_, java.callbacks[GetNextMessage]));
  if (threw(env_, name(GetNextMessage)) || !next) return false;
  type = static_cast<MessageType::type>(env_.GetIntField(next, java.messageType));
  const Local<jbyteArray> bytes(env_, env_.GetObjectField(next, java.messageBytes));
  return copy(env_, bytes, message);
}

}  // namespace kmx::android
