package com.yul.kmx;

import java.io.IOException;
import java.lang.management.ManagementFactory;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.concurrent.LinkedBlockingQueue;
import java.util.concurrent.TimeUnit;
import java.util.regex.Matcher;
import java.util.regex.Pattern;
import java.util.stream.Stream;
import javax.management.ObjectName;

/**
 * Starts and stops the core many times in this process, and fails when a run leaves a thread, a
 * descriptor or a reference to a Java object behind.
 */
public final class KmxRestarts {
  private static final int RUNS = 20;

  private KmxRestarts() {}

  /** What a process has, which every run must give back. */
  private record Holdings(long threads, long descriptors, long references) {
    static Holdings now() throws Exception {
      try (Stream<Path> threads = Files.list(Path.of("/proc/self/task"));
          Stream<Path> descriptors = Files.list(Path.of("/proc/self/fd"))) {
        return new Holdings(
            threads.filter(Holdings::isOfCore).count(), descriptors.count(), globalReferences());
      }
    }

    /** Fewer are no fault: the earlier count may have met something that was about to go. */
    boolean exceed(Holdings earlier) {
      return threads > earlier.threads
          || descriptors > earlier.descriptors
          || references > earlier.references;
    }

    /** The main-loop thread, and threads that it started: they inherit its name. */
    private static boolean isOfCore(Path thread) {
      try {
        return Files.readString(thread.resolve("comm")).equals("kmxcore\n");
      } catch (IOException e) {
        return false; // it has just ended
      }
    }

    private static long globalReferences() throws Exception {
      Object threads =
          ManagementFactory.getPlatformMBeanServer()
              .invoke(
                  new ObjectName("com.sun.management:type=DiagnosticCommand"),
                  "threadPrint",
                  new Object[] {new String[0]},
                  new String[] {String[].class.getName()});
      Matcher count = Pattern.compile("JNI global refs: (\\d+)").matcher((String) threads);
      if (!count.find()) throw new IllegalStateException("The VM doesn't tell its references");
      return Long.parseLong(count.group(1));
    }
  }

  public static void main(String[] args) throws Exception {
    Path home = Path.of(args[0]);
    long start = System.nanoTime();
    runTwice(home);
    Holdings.now(); // what both load stays
    Holdings before = Holdings.now();
    for (int i = 2; i < RUNS; i += 2) runTwice(home);

    Holdings after = Holdings.now();
    for (int i = 0; i < 50 && after.exceed(before); ++i) { // the last thread may still be ending
      Thread.sleep(100);
      after = Holdings.now();
    }
    if (after.exceed(before)) {
      System.err.println("Something is left. Before: " + before + ", after: " + after);
      System.exit(1);
    }
    long milliseconds = (System.nanoTime() - start) / 1_000_000;
    System.out.println(
        "Started and stopped " + RUNS + " times in " + milliseconds + " ms, nothing is left");
  }

  /** The second start comes from within the call that tells of the first run's end. */
  private static void runTwice(Path home) throws Exception {
    var events = new LinkedBlockingQueue<String>();
    var settings = new KmxCoreService.Settings(home, "1.0.0.0", "", "", "");
    var listener =
        new KmxCoreService.Listener() {
          KmxCoreService core;
          boolean restarted;

          @Override
          public void ready() {
            events.add("ready");
          }

          @Override
          public void message(int type, String json) {
            events.add(json);
          }

          @Override
          public void stopped() {
            awaitOtherThread();
            events.add("stopped");
            if (restarted) return;
            restarted = true;
            start(core);
          }

          /** Other threads may hold what this call waits for, and must get on. */
          private void awaitOtherThread() {
            var other = new Thread(() -> check(!core.stop(), "have ended when it says so"));
            other.start();
            try {
              other.join(60_000);
              check(!other.isAlive(), "answer while it tells of its end");
            } catch (InterruptedException e) {
              throw new IllegalStateException(e);
            }
          }
        };
    var core = listener.core = new KmxCoreService(settings, listener);
    start(core);
    for (int i = 0; i < 2; ++i) {
      core.send(0, "{\"requestQS1021ChannelsHubIntegrationAllowed\":{\"cookie\":\"1\"}}");
      await(events, "ready");
      await(events, "cookie");
      check(core.stop(), "stop");
      await(events, "stopped");
    }
  }

  private static void start(KmxCoreService core) {
    check(core.start(), "start");
    check(!core.start(), "refuse a second start");
  }

  private static void await(LinkedBlockingQueue<String> events, String text) throws Exception {
    String event;
    do {
      event = events.poll(60, TimeUnit.SECONDS);
      check(event != null, "say " + text);
    } while (!event.contains(text));
  }

  private static void check(boolean done, String what) {
    if (done) return;
    System.err.println("The core didn't " + what);
    System.exit(1);
  }
}
