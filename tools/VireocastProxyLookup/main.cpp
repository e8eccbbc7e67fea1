// Prints which proxy the desktop's settings name for an address, one line for each that may be tried:
// "http://10.0.0.1:3128", or "direct://" for none. A program of its own, because looking that up forks, and
// the copy-on-write faults after a fork would stall running recordings.
#include <cstdio>
#include <cstdlib>
#include <gio/gio.h>

int main(int argc, char** argv)
{
    if (argc != 2) return 2;
    unsetenv("GIO_USE_PROXY_RESOLVER"); // set by the programs that must not fork
    char** const proxies = g_proxy_resolver_lookup(g_proxy_resolver_get_default(), argv[1], nullptr, nullptr);
    for (char** proxy = proxies; proxy && *proxy; ++proxy) std::puts(*proxy);
    return proxies ? 0 : 1;
}
