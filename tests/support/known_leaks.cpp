// Read by the leak checker of sanitizer builds. The window system lives until the process ends, and with it
// what the font library keeps for it.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\n";
}
