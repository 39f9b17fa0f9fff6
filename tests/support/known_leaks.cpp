// Read by the leak checker of sanitizer builds. The window system lives until the process ends, and with it
// what the font library keeps for it.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\n";
}

// Where a loaded library has its thread-local variables is guessed, and a wrong guess ends the leak checker.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
    return "intercept_tls_get_addr=0";
}
