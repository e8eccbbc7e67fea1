#include "platform/fetch/fetch.h"
#include "tests/harness/process.h"
#include "tests/harness/web.h"
#include <fstream>
#include <gtest/gtest.h>

using namespace vc::harness;

// As a user enters it in GNOME's network settings. The server's name does not exist, so only the proxy can
// answer.
TEST(DesktopProxy, IsUsedForAllButTheExceptions)
{
    const Folder home;
    WebService proxy, local;
    proxy.on("http://server.invalid/page", {.body = "through the proxy"});
    local.on("/page", {.body = "direct"});
    const std::string address = proxy.url("");
    std::filesystem::create_directories(home / "glib-2.0/settings");
    std::ofstream(home / "glib-2.0/settings/keyfile")
        << "[system/proxy]\nmode='manual'\nignore-hosts=['127.0.0.0/8']\n[system/proxy/"
           "http]\nhost='127.0.0.1'\nport="
        << address.substr(address.rfind(':') + 1) << '\n';
    setenv("XDG_CONFIG_HOME", home.path().c_str(), 1);
    setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    setenv("GSETTINGS_BACKEND", "keyfile", 1);

    EXPECT_EQ(vc::fetch::perform({.url = "http://server.invalid/page"}).body, "through the proxy");
    EXPECT_EQ(vc::fetch::perform({.url = local.url("/page")}).body, "direct");
}
