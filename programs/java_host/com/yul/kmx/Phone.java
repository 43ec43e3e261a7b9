package com.yul.kmx;

import java.io.IOException;
import java.io.PrintStream;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.List;
import java.util.concurrent.BlockingQueue;
import java.util.concurrent.LinkedBlockingQueue;
import java.util.concurrent.TimeUnit;
import java.util.regex.Pattern;
import java.util.stream.Stream;

/** A {@link KmxHost} in a process of its own. In what it is told and asked, ' stands for ". */
final class Phone {
  static final int CORE = 0, GROUPS = 1;
  private static final int PATIENCE = 120; // seconds

  /** A line of the core. */
  record Answer(String line) {
    /** The first member with this key that is a text, a number or a truth. */
    String get(String key) {
      return all(key).get(0);
    }

    String last(String key) {
      List<String> all = all(key);
      return all.get(all.size() - 1);
    }

    private List<String> all(String key) {
      List<String> values =
          Pattern.compile('"' + key + "\":(?:\"([^\"]*)\"|([\\w.-]+))")
              .matcher(line)
              .results()
              .map(member -> member.group(member.group(1) != null ? 1 : 2))
              .toList();
      if (values.isEmpty()) throw new IllegalStateException("No " + key + " in " + line);
      return values;
    }
  }

  final String name, pin;
  final Path home;
  private final BlockingQueue<String> incoming = new LinkedBlockingQueue<>();
  private final List<String> untaken = new ArrayList<>();
  private Process process;
  private PrintStream input;

  Phone(String name, String pin, Path homes) {
    this.name = name;
    this.pin = pin;
    home = homes.resolve(pin);
  }

  void start() throws IOException {
    untaken.clear();
    process =
        new ProcessBuilder(
                ProcessHandle.current().info().command().orElse("java"),
                "-cp", System.getProperty("java.class.path"),
                "-Djava.library.path=" + System.getProperty("java.library.path"),
                KmxHost.class.getName(), "--home", home.toString(), "--pin", pin, "--country", "CA")
            .redirectError(ProcessBuilder.Redirect.appendTo(home.resolve("stderr").toFile()))
            .start();
    input = new PrintStream(process.getOutputStream(), true, StandardCharsets.UTF_8);
    var output = process.inputReader(StandardCharsets.UTF_8);
    Thread listener = new Thread(() -> output.lines().forEach(this::hear));
    listener.setDaemon(true);
    listener.start();
  }

  private void hear(String line) {
    if (line.contains("in native method")) System.err.println(line); // the VM's own complaint
    incoming.add(line);
  }

  /** Without any warning. */
  void kill() throws InterruptedException {
    if (process == null) return;
    process.toHandle().destroyForcibly();
    process.waitFor();
  }

  void stop() throws InterruptedException {
    input.close();
    if (!process.waitFor(PATIENCE, TimeUnit.SECONDS) || process.exitValue() != 0) {
      throw new IllegalStateException(name + "'s core didn't stop as it should");
    }
  }

  void say(int engine, String format, Object... values) {
    input.println(engine + " " + format.replace('\'', '"').formatted(values));
  }

  /** Waits for the oldest line that has all these texts, and wasn't taken before. */
  Answer sees(String... texts) throws InterruptedException {
    long deadline = System.nanoTime() + TimeUnit.SECONDS.toNanos(PATIENCE);
    for (int i = 0; ; ++i) {
      if (i == untaken.size()) {
        String next = incoming.poll(deadline - System.nanoTime(), TimeUnit.NANOSECONDS);
        if (next == null) {
          throw new IllegalStateException(name + " waited in vain for " + List.of(texts));
        }
        untaken.add(next);
      }
      String line = untaken.get(i);
      if (Stream.of(texts).allMatch(text -> line.contains(text.replace('\'', '"')))) {
        return new Answer(untaken.remove(i));
      }
    }
  }

  void printLog() throws IOException {
    printEnd("screen", untaken);
    for (String file : List.of("stderr", "logs/kmxcore.txt")) {
      if (!Files.exists(home.resolve(file))) continue;
      try (Stream<String> lines = Files.lines(home.resolve(file), StandardCharsets.ISO_8859_1)) {
        printEnd(file, lines.filter(line -> !line.contains(" poll(")).toList());
      }
    }
  }

  private void printEnd(String title, List<String> lines) {
    System.err.println("--- " + name + "'s " + title);
    lines.subList(Math.max(0, lines.size() - 30), lines.size()).forEach(System.err::println);
  }
}
