// Linked into every program that runs under the sanitizers. The leak checker of clang 14 guesses
// the size of a late-loaded library's thread-local storage, and crashes when it guesses wrong.
const char* __lsan_default_options(void) { return "intercept_tls_get_addr=0"; }
