package com.yul.kmx;

/** What a Java program can't do by itself to stand for a handset. */
public final class Platform {
  static {
    System.loadLibrary("kmxplatform");
  }

  private Platform() {}

  /** For the native libraries of this process, before the core starts. */
  public static native void setEnvironment(String name, String value);
}
