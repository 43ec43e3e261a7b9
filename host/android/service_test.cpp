/*
 * Runs the service code against a real Java VM started inside the test process, with the
 * application's classes from the build directory. The fixture starts the VM once for the suite and
 * gives each test a fresh home directory and a captured log. Some tests build a Service directly
 * on the test's thread, others start the main-loop thread and watch it through its public
 * functions and the log. The global `java` is shared by the tests, so one that unloads it must
 * load it again.
 */
#include "host/android/service.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "host/android/main_loop_thread.h"
#include "platform/ares_ext.h"
#include "ports/device/init_error.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"
#include "testing/captured_log.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using kmx::android::Service;
using testing::HasSubstr;

// The VM's handling of signals disturbs the search for leaks.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

namespace {

// The Java VM, in this process, and in it the application, which loads this build's library.
JNIEnv& startJava() {
  // The real path is needed because /usr/bin/java is commonly a symbolic link, and libjvm.so is
  // sought relative to the true bin directory.
  const auto bin = std::filesystem::canonical("/usr/bin/java").parent_path();
  void* const library = ::dlopen((bin / "../lib/server/libjvm.so").c_str(), RTLD_NOW);
  const auto create =
      reinterpret_cast<decltype(&JNI_CreateJavaVM)>(::dlsym(library, "JNI_CreateJavaVM"));
  const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().string();
  std::string classPath = "-Djava.class.path=" + build + "/kmxhost.jar";
  std::string libraryPath = "-Djava.library.path=" + build + ":" + build + "/platform";
  // The options point into `classPath` and `libraryPath`, so both strings must live until the VM
  // has been created.
  JavaVMOption options[] = {{classPath.data(), nullptr},
                            {libraryPath.data(), nullptr},
                            {const_cast<char*>("-Dkmx.library=kmxcore_open"), nullptr}};
  // The final false makes an unrecognised option an error.
  JavaVMInitArgs arguments{JNI_VERSION_1_6, std::size(options), options, false};
  JavaVM* vm = nullptr;
  void* env = nullptr;
  if (create(&vm, &env, &arguments) != JNI_OK) throw std::runtime_error("no Java VM");
  return *static_cast<JNIEnv*>(env);
}

struct AndroidServiceTest : testing::Test {
  // Done once for the suite, since a process can't create a second VM after its first.
  static void SetUpTestSuite() {
    env = &startJava();
    // A local reference is enough: this thread stays attached and never returns to Java, so
    // nothing frees it between tests.
    serviceClass = env->FindClass(kmx::android::serviceClass);
  }

  // Calls the constructors by hand: Settings takes the home as a Path and four texts, and the
  // service takes the Settings and a null Listener. Path.of is variadic in Java, which through JNI
  // means an extra array, here an empty one.
  jobject makeService() {
    const auto text = [](const std::string& value) { return env->NewStringUTF(value.c_str()); };
    const jclass path = env->FindClass("java/nio/file/Path");
    const jmethodID makePath = env->GetStaticMethodID(
        path, "of", "(Ljava/lang/String;[Ljava/lang/String;)Ljava/nio/file/Path;");
    const jobjectArray none = env->NewObjectArray(0, env->FindClass("java/lang/String"), nullptr);
    const jclass settings = env->FindClass("com/yul/kmx/KmxCoreService$Settings");
    const jmethodID makeSettings = env->GetMethodID(
        settings, "<init>",
        "(Ljava/nio/file/Path;Ljava/lang/String;Ljava/lang/String;Ljava/lang/String;Ljava/lang/"
        "String;)V");
    const jmethodID makeService = env->GetMethodID(serviceClass, "<init>",
                                                   "(Lcom/yul/kmx/KmxCoreService$Settings;Lcom/yul/"
                                                   "kmx/KmxCoreService$Listener;)V");
    return env->NewObject(
        serviceClass, makeService,
        env->NewObject(settings, makeSettings,
                       env->CallStaticObjectMethod(path, makePath, text(home.path()), none),
                       text("1.2.3"), text("key"), text("white"), text("de")),
        nullptr);
  }

  static std::vector<std::string> dnsServers() {
    std::vector<std::string> servers;
    // The resolver's callback has to attach such a thread by itself and detach it before the
    // thread ends.
    std::thread([&] { servers = ares_external_dns_servers(); }).join();  // no thread of the VM's
    return servers;
  }

  static inline JNIEnv* env = nullptr;
  static inline jclass serviceClass = nullptr;
  const testing_support::TempDir home;
  testing_support::CapturedLog log;
};

}  // namespace

TEST_F(AndroidServiceTest, DoesNotTakeAnExceptionForNoKey) {
  const Service service(env->AllocObject(serviceClass));  // has no settings to answer from
  // The constructor itself must not throw here; the exceptions are only noted, and this call
  // reports them.
  EXPECT_THROW(service.requireEssentials(), std::runtime_error);
}

TEST_F(AndroidServiceTest, TellsWhatJavaSays) {
  Service service(makeService());
  service.requireEssentials();
  EXPECT_EQ(service.homeDir(), home.path());
  EXPECT_EQ(service.whitelabelId(), "white");
  EXPECT_EQ(service.deviceInfo().app, "1.2.3.0");
  EXPECT_EQ(service.deviceInfo().databaseKey, "key");
  EXPECT_EQ(service.deviceInfo().oobeCountryCode, "DE");
  EXPECT_EQ(service.deviceInfo().manufacturer, "Desktop");
  EXPECT_EQ(service.deviceInfo().displayHeight, 1920);
  EXPECT_NE(service.ztlHandle(), 0u);
  // The time is 22:13:20 in UTC and an hour later in Berlin's winter. Tuesday begins two days
  // after Sunday, so the sum is 172800 + 82800 + 780 + 20 = 256400.
  EXPECT_EQ(service.secondsSinceSunday("Europe/Berlin", 1700000000),  // a Tuesday, 23:13:20
            2 * 86400u + 23 * 3600 + 13 * 60 + 20);
  // An unknown zone, an empty one, an emoji and a broken UTF-8 sequence: the last two also show
  // that toJava() gets such text into the VM without ending the process.
  for (const char* zone : {"Nowhere", "", "\U0001F600", "\xf0"}) {
    EXPECT_THROW(service.secondsSinceSunday(zone, 0), yul::os::system_error) << zone;
  }
}

TEST_F(AndroidServiceTest, SurvivesExceptionsOfJava) {
  Service service(env->AllocObject(serviceClass));  // without its members
  EXPECT_EQ(service.homeDir(), "");
  EXPECT_EQ(service.deviceInfo().app, "0.0.0.0");
  // These calls fail in Java as well. An exception left pending by one would disturb the next, so
  // reaching the end shows that each was cleared.
  service.notifyReady();
  service.sendUiMessage(Service::MessageType::Core, "{}");
  auto type = Service::MessageType::Core;
  std::string message;
  EXPECT_FALSE(service.receiveUiMessage(type, message));
  service.notifyStopped();
  EXPECT_THAT(log.text(), HasSubstr("[2] kmx::android::Service: Java exception in "
                                    "prv_getHomeDir()\n"));
}

TEST_F(AndroidServiceTest, RunsUntilStopped) {
  create_directory(home / "kmxcore");
  ASSERT_TRUE(yul::string::writeFile(home / "kmxcore/kmxcore.cfg",
                                     "logToFiles=false\nlogThreshold=5", 0600));
  std::vector<std::string> servers;
  // Collects the word after each "nameserver", in file order, as the list that Java's answer must
  // equal.
  for (std::ifstream file("/etc/resolv.conf"); file;) {
    std::string word;
    if (file >> word && word == "nameserver" && file >> word) servers.push_back(word);
  }

  // Without a run a stop is refused and not remembered, so it can't end the run started below.
  EXPECT_FALSE(kmx::android::stopMainLoopThread());
  EXPECT_FALSE(kmx::android::signalUiMessage());
  // In the second round the stop may arrive before the service is published; it is then kept in
  // the state and carried out by publish(). Whichever comes first, the run must end.
  for (const bool stopEarly : {false, true}) {
    log.clear();
    // In the second round the old thread may still be telling Java of its end; the start waits for
    // that and then succeeds.
    ASSERT_TRUE(kmx::android::startMainLoopThread(*env, makeService()));
    EXPECT_FALSE(kmx::android::startMainLoopThread(*env, makeService()));
    if (!stopEarly) {
      while (!kmx::android::signalUiMessage()) std::this_thread::yield();
      // A message is accepted only once the service is published, and the resolver was set before
      // that, so the servers can be asked for now.
      EXPECT_EQ(dnsServers(), servers);
    }
    EXPECT_TRUE(kmx::android::stopMainLoopThread());
    while (kmx::android::stopMainLoopThread()) std::this_thread::sleep_for(1ms);
    // The stop is refused once the state has been cleared, which happens after the main loop has
    // returned, so its last lines are in the log by now.
    EXPECT_THAT(log.text(), HasSubstr("Main loop stopped cleanly with status=0"));
    // The resolver's callback is still set, but it finds no service and adds nothing.
    EXPECT_THAT(dnsServers(), testing::IsEmpty());
  }
}

TEST_F(AndroidServiceTest, StartsAgainAfterAFailure) {
  create_directory(home / "kmxcore");
  ASSERT_TRUE(yul::string::writeFile(home / "kmxcore/kmxcore.cfg", "unknown=1", 0600));
  // The second round shows that a failed run clears the state just as a stopped one does, or the
  // start would answer false.
  for (int i = 0; i < 2; ++i) {
    log.clear();
    ASSERT_TRUE(kmx::android::startMainLoopThread(*env, makeService()));
    while (kmx::android::stopMainLoopThread()) std::this_thread::sleep_for(1ms);
    EXPECT_THAT(log.text(), HasSubstr("Configuration error: unrecognised option 'unknown'"));
  }
}

TEST_F(AndroidServiceTest, EncryptsFilesOfAnyName) {
  // An emoji takes four bytes in a file name but six in the VM's own UTF-8, so the input is found
  // only if copyPath() converts it properly.
  const std::string input = home / "\U0001F600 \u00e4", output = home / "\U0001F600.out";
  ASSERT_TRUE(yul::string::writeFile(input, "text", 0600));
  // Goes through the Java method, so the registration of the native function and its signature are
  // tested too.
  const auto encrypt = [&](jstring from) {
    return env->CallBooleanMethod(
        makeService(),
        env->GetMethodID(serviceClass, "prv_encryptFile",
                         "(Ljava/lang/String;Ljava/lang/String;Ljava/lang/String;)Z"),
        from, kmx::android::toJava(*env, output), env->NewStringUTF("2a000001"));
  };
  EXPECT_FALSE(encrypt(nullptr));
  EXPECT_TRUE(encrypt(kmx::android::toJava(*env, input)));
  EXPECT_TRUE(std::filesystem::exists(output));
}

TEST_F(AndroidServiceTest, CanBeUnloaded) {
  // Kept because unloading sets `java.vm` to null, and JNI_OnLoad needs the pointer again.
  JavaVM* const vm = kmx::android::java.vm;
  std::thread([&] { JNI_OnUnload(vm, nullptr); }).join();  // no thread of the VM's
  EXPECT_FALSE(kmx::android::java.vm);
  // With no VM in `java` the thread can't be attached, so the constructor throws. The Java object
  // is still made, since makeService() uses the fixture's own env.
  EXPECT_THROW(Service service(makeService()), kmx::core::init_error);
  // Loads everything anew, for the check below and for tests that run later in this process.
  EXPECT_EQ(JNI_OnLoad(vm, nullptr), JNI_VERSION_1_6);
  EXPECT_EQ(Service(makeService()).homeDir(), home.path());
}
