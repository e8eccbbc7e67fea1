// Finds the address of this computer that another device in the local network most likely reaches.
#pragma once
#include <QHostAddress>
#include <QList>

namespace LocalAddress {

struct Adapter {
    QString systemName; // "eth0"
    QString displayName;
    bool isUp;
    QList<QHostAddress> addresses;
};

// Prefers home networks, and skips the adapters of virtual machines and containers unless there are only
// those. Returns "—" when there is no IPv4 address besides the loopback's.
QString choose(const QList<Adapter>& adapters);
QString find();

} // namespace LocalAddress
