#pragma once

#include <unistd.h>

#include <cstdlib>

// Keeps libcrypto to its portable code: a program that includes this does without the processor's
// own instructions for AES, SHA and long numbers, as the toolkit does. libcrypto looks at the
// processor before main, so the program starts again with the setting.
__attribute__((constructor)) static void usePortableLibcrypto(int, char** arguments) {
  if (std::getenv("OPENSSL_ia32cap")) return;
  setenv("OPENSSL_ia32cap", "0:0", 1);
  execv("/proc/self/exe", arguments);
}
