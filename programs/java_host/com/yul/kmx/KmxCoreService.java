package com.yul.kmx;

import java.io.IOException;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.time.DateTimeException;
import java.time.Instant;
import java.time.ZoneId;
import java.time.ZonedDateTime;
import java.util.concurrent.ConcurrentLinkedQueue;
import java.util.stream.Stream;

/**
 * The core, as a Java application has it: a library with a thread of its own, which runs from
 * {@link #start} until it says that it has stopped. Messages are JSON; their types are 0 for the
 * core, 1 for groups and 2 for advertising.
 */
public final class KmxCoreService {
  /** What the application tells the core about itself. The key, if any, encrypts the databases. */
  public record Settings(
      Path home, String version, String databaseKey, String whitelabelId, String country) {}

  /** Hears from the core, on the core's thread: return soon. */
  public interface Listener {
    void ready();

    void message(int type, String json);

    /** The core may be started again, even from here. */
    void stopped();
  }

  static {
    System.loadLibrary("kmxplatform");
    System.loadLibrary(System.getProperty("kmx.library", "kmxcore"));
  }

  private static final class Message {
    final int m_type;
    final byte[] m_msg;

    Message(int type, String json) {
      m_type = type;
      m_msg = json.getBytes(StandardCharsets.UTF_8);
    }
  }

  private final Settings settings;
  private final Listener listener;
  private final ConcurrentLinkedQueue<Message> messages = new ConcurrentLinkedQueue<>();

  public KmxCoreService(Settings settings, Listener listener) {
    this.settings = settings;
    this.listener = listener;
  }

  /** False while it runs already. */
  public boolean start() {
    return prv_startService();
  }

  /** False when there is nothing to stop. */
  public boolean stop() {
    return prv_stopService();
  }

  /** Messages that are sent before the core is ready wait for it. */
  public void send(int type, String json) {
    messages.add(new Message(type, json));
    prv_msgToService();
  }

  /** Until the running core has fetched all that was sent; a stop doesn't wait for that. */
  public void awaitMessagesTaken() throws InterruptedException {
    synchronized (messages) {
      while (!messages.isEmpty()) messages.wait();
    }
  }

  /**
   * Writes a copy of a file that only the holder of the library's private key can read. The PIN has
   * 8 hexadecimal digits.
   */
  public boolean encryptFile(Path input, Path output, String pin) {
    return prv_encryptFile(input.toString(), output.toString(), pin);
  }

  private native boolean prv_startService();

  private native boolean prv_stopService();

  private native boolean prv_msgToService();

  private native boolean prv_encryptFile(String input, String output, String pin);

  // The rest is called by the core.

  private String prv_getHomeDir() {
    return settings.home().toString();
  }

  private String prv_getAppVersion() {
    return settings.version();
  }

  private String prv_getDatabaseKey() {
    return settings.databaseKey();
  }

  private String prv_getWhitelabelId() {
    return settings.whitelabelId();
  }

  private String prv_getUiccHomeCountry() {
    return settings.country();
  }

  private String prv_getUiccHomeCarrier() {
    return "";
  }

  private String prv_getLocaleCountry() {
    return settings.country();
  }

  private int prv_getDisplayWidth() {
    return 1080;
  }

  private int prv_getDisplayHeight() {
    return 1920;
  }

  private int prv_getDisplayDensity() {
    return 480;
  }

  private long prv_getZtl() {
    return Analytics.instance();
  }

  private String[] prv_getDnsServers() throws IOException {
    try (Stream<String> lines = Files.lines(Path.of("/etc/resolv.conf"))) {
      return lines
          .filter(line -> line.startsWith("nameserver "))
          .map(line -> line.split("\\s+")[1])
          .toArray(String[]::new);
    }
  }

  private Message prv_getNextMessage() {
    synchronized (messages) {
      messages.notifyAll();
      return messages.poll();
    }
  }

  private void prv_msgFromService(int type, byte[] json) {
    listener.message(type, new String(json, StandardCharsets.UTF_8));
  }

  private void prv_serviceReady() {
    listener.ready();
  }

  private void prv_serviceStopped() {
    listener.stopped();
  }

  /** By the zone's clocks; negative for a zone that doesn't exist. */
  private int prv_secondsSinceSunday(String zone, long seconds) {
    try {
      ZonedDateTime time = Instant.ofEpochSecond(seconds).atZone(ZoneId.of(zone));
      return time.getDayOfWeek().getValue() % 7 * 86400 + time.toLocalTime().toSecondOfDay();
    } catch (DateTimeException e) {
      return -1;
    }
  }
}
