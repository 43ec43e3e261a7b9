package android.os;

/** What a handset says of itself, for a machine that is none. */
public final class Build {
  private Build() {}

  public static final String MANUFACTURER = "Desktop";
  public static final String MODEL = System.getProperty("os.name");

  /** Of the operating system. */
  public static final class VERSION {
    private VERSION() {}

    public static final String RELEASE = System.getProperty("os.version").replaceAll("[^0-9.].*", "");
  }
}
