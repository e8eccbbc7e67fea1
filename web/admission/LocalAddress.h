// Finds the addresses of this computer that a phone in the local network reaches.
#pragma once
#include "platform/api.h"
#include <QHostAddress>
#include <QList>

namespace LocalAddress {

struct Adapter {
    QString systemName; // "eth0"
    QString displayName;
    bool isUsable; // up, and no tunnel such as a VPN
    QList<QHostAddress> addresses;
};

// IPv4 addresses without the loopback's, the most likely first: that of a home network. Adapters of virtual
// machines and containers are left out unless there are only those.
VC_API QStringList choose(const QList<Adapter>& adapters);
VC_API QStringList all();
// The first of them, or "—".
VC_API QString find();

} // namespace LocalAddress
