#include "Doldraven/UiController/Settings/Remote/LocalAddress.h"
#include <QNetworkInterface>
#include <optional>

namespace {

bool isVirtual(const LocalAddress::Adapter& adapter)
{
    static constexpr const char* marks[] = {"vmware", "vbox",    "virtualbox", "docker", "veth",
                                            "wsl",    "hyper-v", "vethernet",  "virtual"};
    return std::ranges::any_of(marks, [&](const char* mark) {
        return adapter.systemName.contains(mark, Qt::CaseInsensitive) ||
               adapter.displayName.contains(mark, Qt::CaseInsensitive);
    });
}

int scoreOf(const QHostAddress& address)
{
    static const QList<std::pair<const char*, int>> networks = {
        {"192.168.0.0/16", 3}, {"10.0.0.0/8", 2}, {"172.16.0.0/12", 1}, {"169.254.0.0/16", -1}};
    for (const auto& [network, score] : networks)
        if (address.isInSubnet(QHostAddress::parseSubnet(network))) return score;
    return 0;
}

std::optional<QHostAddress> best(QList<QHostAddress> addresses)
{
    addresses.removeIf([](const QHostAddress& address) {
        return address.protocol() != QAbstractSocket::IPv4Protocol || address.isLoopback();
    });
    const auto found = std::ranges::max_element(addresses, {}, scoreOf);
    return found == addresses.end() ? std::nullopt : std::optional(*found);
}

} // namespace

QString LocalAddress::choose(const QList<Adapter>& adapters)
{
    QList<QHostAddress> real, all;
    for (const Adapter& adapter : adapters) {
        all += adapter.addresses;
        if (adapter.isUp && !isVirtual(adapter)) real += adapter.addresses;
    }
    auto address = best(real);
    if (!address) address = best(all);
    return address ? address->toString() : QStringLiteral("—");
}

QString LocalAddress::find()
{
    QList<Adapter> adapters;
    for (const QNetworkInterface& interface : QNetworkInterface::allInterfaces()) {
        Adapter adapter{interface.name(),
                        interface.humanReadableName(),
                        interface.flags().testFlag(QNetworkInterface::IsUp),
                        {}};
        for (const QNetworkAddressEntry& entry : interface.addressEntries()) adapter.addresses << entry.ip();
        adapters << adapter;
    }
    return choose(adapters);
}
