// The proxy of the desktop's network settings.
#pragma once
#include <stop_token>
#include <string>

namespace vc::fetch {

// Empty for a direct connection, and where the environment names a proxy, which libcurl reads by itself. The
// first look-up for a server takes a moment; its result holds for a minute.
std::string desktopProxy(const std::string& url, const std::stop_token& stop);

} // namespace vc::fetch
