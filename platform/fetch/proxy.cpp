#include "platform/fetch/proxy.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <map>
#include <mutex>

using namespace std::chrono_literals;

namespace vc::fetch {
namespace {

bool environmentNamesProxy()
{
    return std::ranges::any_of(std::initializer_list<const char*>{"http_proxy", "https_proxy", "HTTPS_PROXY",
                                                                  "all_proxy", "ALL_PROXY"},
                               [](const char* name) { return std::getenv(name) != nullptr; });
}

// "https://example.org:8443"
std::string serverOf(const std::string& url)
{
    return url.substr(0, url.find_first_of("/?#", url.find("://") + 3));
}

std::string lookUp(const std::string& server, const std::stop_token& stop)
{
    const std::string proxies =
        process::output({paths::program() / "VireocastProxyLookup", server + '/'}, 5s, stop).value_or("");
    const std::string first = proxies.substr(0, proxies.find('\n'));
    return first.starts_with("direct:") ? "" : first;
}

} // namespace

std::string desktopProxy(const std::string& url, const std::stop_token& stop)
{
    struct Entry {
        std::string proxy;
        std::chrono::steady_clock::time_point found;
    };
    static std::mutex mutex;
    static std::map<std::string, Entry> known;
    if (environmentNamesProxy()) return {};
    const std::string server = serverOf(url);
    const auto now = std::chrono::steady_clock::now();
    std::unique_lock lock(mutex);
    std::erase_if(known, [&](const auto& entry) { return now - entry.second.found > 1min; });
    if (const auto entry = known.find(server); entry != known.end()) return entry->second.proxy;
    lock.unlock(); // a slow look-up must not hold up the requests to other servers
    const std::string proxy = lookUp(server, stop);
    lock.lock();
    if (!stop.stop_requested()) known.insert_or_assign(server, Entry{proxy, now});
    return proxy;
}

} // namespace vc::fetch
