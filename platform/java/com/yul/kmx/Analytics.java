package com.yul.kmx;

/** The analytics library of libkmxplatform.so, which has to be loaded. */
public final class Analytics {
  private Analytics() {}

  /** The library's one object, as the core wants to be given it; never 0. */
  public static native long instance();
}
