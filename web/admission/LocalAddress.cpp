#include "web/admission/LocalAddress.h"
#include <QNetworkInterface>
#include <algorithm>

namespace {

bool isVirtual(const LocalAddress::Adapter& adapter)
{
    static constexpr const char* marks[] = {"vmware", "vmnet", "vbox",    "virtualbox", "virbr",  "docker",
                                            "veth",   "wsl",   "hyper-v", "vethernet",  "virtual"};
    // A container network of Docker has a bridge such as br-5e2714cdb0aa.
    return adapter.systemName.startsWith("br-") || std::ranges::any_of(marks, [&](const char* mark) {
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

QStringList sorted(QList<QHostAddress> addresses)
{
    addresses.removeIf([](const QHostAddress& address) {
        return address.protocol() != QAbstractSocket::IPv4Protocol || address.isLoopback();
    });
    std::ranges::stable_sort(addresses, std::greater(), scoreOf);
    QStringList texts;
    for (const QHostAddress& address : std::as_const(addresses)) texts << address.toString();
    return texts;
}

} // namespace

QStringList LocalAddress::choose(const QList<Adapter>& adapters)
{
    QList<QHostAddress> real, every;
    for (const Adapter& adapter : adapters) {
        every += adapter.addresses;
        if (adapter.isUsable && !isVirtual(adapter)) real += adapter.addresses;
    }
    const QStringList reachable = sorted(real);
    return reachable.isEmpty() ? sorted(every) : reachable;
}

QStringList LocalAddress::all()
{
    QList<Adapter> adapters;
    for (const QNetworkInterface& interface : QNetworkInterface::allInterfaces()) {
        const auto flags = interface.flags();
        Adapter adapter{interface.name(),
                        interface.humanReadableName(),
                        flags.testFlag(QNetworkInterface::IsUp) &&
                            !flags.testFlag(QNetworkInterface::IsPointToPoint),
                        {}};
        for (const QNetworkAddressEntry& entry : interface.addressEntries()) adapter.addresses << entry.ip();
        adapters << adapter;
    }
    return choose(adapters);
}

QString LocalAddress::find()
{
    return all().value(0, QStringLiteral("—"));
}
