#include <gmock/gmock.h>

#include <cstdlib>

int main(int argc, char** argv) {
  setenv("LANG", "C", 1);  // the core refuses to start in any other locale
  unsetenv("LC_ALL");
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
