package com.yul.kmx;

import java.io.BufferedReader;
import java.io.IOException;
import java.io.InputStreamReader;
import java.io.PrintStream;
import java.nio.charset.StandardCharsets;
import java.nio.file.Path;
import java.util.concurrent.CountDownLatch;

/**
 * Runs the core and talks to it line by line. On standard input, "0 {json}" is a message of type 0,
 * and "stop" or the end of the input stops the core. On standard output are "ready", the core's
 * messages in the same form, and "stopped".
 */
public final class KmxHost implements KmxCoreService.Listener {
  private static final String USAGE =
      """
      usage: KmxHost --home DIR [--version TEXT] [--whitelabel ID] [--country XX]
      The environment variable KMX_DATABASE_KEY holds the key of the databases, if they have one.""";

  private final PrintStream out = new PrintStream(System.out, true, StandardCharsets.UTF_8);
  private final CountDownLatch end = new CountDownLatch(1);
  private volatile boolean wasReady;

  private KmxHost() {}

  public static void main(String[] args) throws Exception {
    Path home = null;
    String version = "1.0.0.0", whitelabelId = "", country = "";
    for (int i = 0; i < args.length; i += 2) {
      String value = i + 1 < args.length ? args[i + 1] : fail(USAGE);
      switch (args[i]) {
        case "--home" -> home = Path.of(value);
        case "--version" -> version = value;
        case "--whitelabel" -> whitelabelId = value;
        case "--country" -> country = value;
        default -> fail(USAGE);
      }
    }
    if (home == null) fail(USAGE);
    String key = System.getenv().getOrDefault("KMX_DATABASE_KEY", "");
    new KmxHost().run(new KmxCoreService.Settings(home, version, key, whitelabelId, country));
  }

  private void run(KmxCoreService.Settings settings) throws Exception {
    KmxCoreService core = new KmxCoreService(settings, this);
    core.start();
    Thread input = new Thread(() -> read(core));
    input.setDaemon(true);
    input.start();
    end.await();
    if (!wasReady) {
      fail("The core could not start. Its log tells why: here, or in " + settings.home() + "/logs.");
    }
  }

  private void read(KmxCoreService core) {
    var lines = new BufferedReader(new InputStreamReader(System.in, StandardCharsets.UTF_8));
    try {
      for (String line; (line = lines.readLine()) != null && !line.equals("stop"); ) {
        String[] parts = line.split(" ", 2);
        if (parts.length == 2 && parts[0].matches("[0-9]{1,9}")) {
          core.send(Integer.parseInt(parts[0]), parts[1]);
        } else {
          System.err.println("Not a message: a type, a blank and JSON are needed");
        }
      }
    } catch (IOException e) {
      System.err.println(e.getMessage());
    }
    core.stop();
  }

  private static String fail(String text) {
    System.err.println(text);
    System.exit(1);
    return null;
  }

  @Override
  public void ready() {
    wasReady = true;
    out.println("ready");
  }

  @Override
  public void message(int type, String json) {
    out.println(type + " " + json);
  }

  @Override
  public void stopped() {
    out.println("stopped");
    end.countDown();
  }
}
