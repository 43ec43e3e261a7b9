package com.yul.kmx;

import java.io.BufferedReader;
import java.io.IOException;
import java.io.InputStreamReader;
import java.io.PrintStream;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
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
      usage: KmxHost --home DIR [--pin PIN] [--country XX] [--version TEXT] [--whitelabel ID]
      With a PIN, it signs in with the account eco-PIN.
      The environment variable KMX_DATABASE_KEY holds the key of the databases, if they have one.""";

  private final PrintStream out = new PrintStream(System.out, true, StandardCharsets.UTF_8);
  private final CountDownLatch end = new CountDownLatch(1);
  private volatile boolean wasReady;

  private KmxHost() {}

  public static void main(String[] args) throws Exception {
    Path home = null;
    String version = "1.0.0.0", whitelabelId = "", country = "", pin = "";
    for (int i = 0; i < args.length; i += 2) {
      if (args[i].equals("--help")) {
        System.out.println(USAGE);
        return;
      }
      String value = i + 1 < args.length ? args[i + 1] : fail(USAGE);
      switch (args[i]) {
        case "--home" -> home = Path.of(value).toAbsolutePath();
        case "--pin" -> pin = value;
        case "--version" -> version = value;
        case "--whitelabel" -> whitelabelId = value;
        case "--country" -> country = value;
        default -> fail(USAGE);
      }
    }
    if (home == null || !pin.matches("[0-9a-fA-F]{0,8}")) fail(USAGE);
    String key = System.getenv().getOrDefault("KMX_DATABASE_KEY", "");
    Platform.setEnvironment("LANG", "C"); // the core starts in no other
    if (System.getenv("KMX_PLATFORM_CONFIG") == null) {
      Path platform = home.resolve("platform.cfg");
      if (!Files.exists(platform)) System.err.println("No " + platform + ": without service");
      Platform.setEnvironment("KMX_PLATFORM_CONFIG", platform.toString());
    }
    if (!pin.isEmpty()) Platform.setEnvironment("KMX_PIN", pin);
    new KmxHost().run(new KmxCoreService.Settings(home, version, key, whitelabelId, country), pin);
  }

  private void run(KmxCoreService.Settings settings, String pin) throws Exception {
    KmxCoreService core = new KmxCoreService(settings, this);
    core.start();
    if (!pin.isEmpty()) {
      core.send(0, "{\"qaidCredentials\":{\"ecoId\":\"eco-%1$s\",\"pin\":\"%1$s\"}}".formatted(pin));
    }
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
        } else if (!line.isEmpty()) {
          System.err.println("Not a message: a type, a blank and JSON are needed");
        }
      }
      core.awaitMessagesTaken();
    } catch (IOException | InterruptedException e) {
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
