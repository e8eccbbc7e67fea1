#include "Doldraven/UiController/Settings/Remote/DialogWebSocketQrCode.h"
#include "Doldraven/UiController/Settings/Remote/WidgetAboutRemoteControlPage.h"
#include "tests/ui/UiTest.h"
#include "web/admission/LocalAddress.h"
#include <QLineEdit>

namespace {

LocalAddress::Adapter adapter(const char* name, const char* displayName, QStringList addresses,
                              bool isUp = true)
{
    LocalAddress::Adapter adapter{name, displayName, isUp, {}};
    for (const QString& address : addresses) adapter.addresses << QHostAddress(address);
    return adapter;
}

TEST(LocalAddress, PrefersTheHomeNetwork)
{
    const auto ethernet = adapter("eth0", "eth0", {"fe80::1", "10.0.0.5"});
    const auto wifi = adapter("wlan0", "Wi-Fi", {"192.168.1.20", "192.168.1.21"});
    const auto docker = adapter("docker0", "docker0", {"192.168.7.1"});
    const auto hyperV = adapter("ethernet_32769", "vEthernet (WSL)", {"192.168.8.1"});
    const auto loopback = adapter("lo", "lo", {"127.0.0.1", "::1"});
    const struct {
        QList<LocalAddress::Adapter> adapters;
        const char* expected;
    } cases[] = {
        {{loopback, ethernet, docker, hyperV, wifi}, "192.168.1.20"},
        {{docker, ethernet}, "10.0.0.5"},
        {{adapter("virbr0", "virbr0", {"192.168.122.1"}), adapter("br-5e27", "br-5e27", {"192.168.9.1"}),
          adapter("tun0", "tun0", {"192.168.6.2"}, false), ethernet},
         "10.0.0.5"},
        {{adapter("eth0", "eth0", {"169.254.10.1"}), adapter("ppp0", "ppp0", {"80.1.2.3"})}, "80.1.2.3"},
        {{adapter("eth0", "eth0", {"169.254.10.1"})}, "169.254.10.1"},
        {{adapter("eth0", "eth0", {"192.168.1.20"}, false), ethernet}, "10.0.0.5"},
        {{loopback, docker}, "192.168.7.1"},
        {{loopback}, "—"},
    };
    for (const auto& c : cases) EXPECT_EQ(LocalAddress::choose(c.adapters).value(0, "—"), c.expected);
}

TEST(WidgetAboutRemoteControlPage, KeepsTheSelectedAddressUntilItIsCopied)
{
    WidgetAboutRemoteControlPage page;
    uitest::show(page);
    auto& address = uitest::find<QLineEdit>(page, "lineEditIpValue");
    address.selectAll();
    QSignalSpy checks(page.findChild<QTimer*>(), &QTimer::timeout);
    ASSERT_TRUE(uitest::waitFor([&] { return !checks.isEmpty(); }));
    EXPECT_EQ(address.selectedText(), address.text());
}

TEST(DialogWebSocketQrCode, TellsThePasswordOnlyWhenItIsNeeded)
{
    const auto text = [](bool required, const char* password) {
        return DialogWebSocketQrCode::connectionText("192.168.1.20", 43668, required, password);
    };
    EXPECT_EQ(text(true, "a-Z_0.9~/% ü"), "vcws://192.168.1.20:43668/a-Z_0.9~%2F%25%20%C3%BC");
    EXPECT_EQ(text(false, "secret"), "vcws://192.168.1.20:43668");
    EXPECT_EQ(text(true, ""), "vcws://192.168.1.20:43668");
}

} // namespace
