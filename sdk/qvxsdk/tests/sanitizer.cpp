// GLib keeps the table of its names until the process ends, made while the library loads. To tell that from
// real leaks the address sanitizer needs whole call stacks.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options()
{
    return "fast_unwind_on_malloc=0";
}

extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions()
{
    return "leak:call_init\n";
}
