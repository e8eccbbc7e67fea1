// The part of QorvServerController that decides which of the returned releases are the newest.
#include "web/QorvServerController.h"

#include <QVersionNumber>
#include <climits>

int QorvServerController::versionCompare(const QString& a, const QString& b)
{
    const int order = QVersionNumber::compare(QVersionNumber::fromString(a), QVersionNumber::fromString(b));
    return (order > 0) - (order < 0);
}

QList<ReturnDetialInfo> QorvServerController::filterLatestDownloads(const QList<ReturnDetialInfo>& releases)
{
    // Categories of 30 and more hold one product per ten numbers; the others tell products apart by their id.
    const auto product = [](const ReturnDetialInfo& release) {
        const int category = release.p_category_s.toInt();
        return category < 30 ? release.p_id : QString::number(category / 10 % 1000);
    };
    QList<ReturnDetialInfo> latest;
    for (const auto& [first, last] : {std::pair(20, 29), std::pair(10, 19), std::pair(30, INT_MAX)}) {
        QList<ReturnDetialInfo> kept;
        for (const ReturnDetialInfo& release : releases) {
            if (const int category = release.p_category_s.toInt(); category < first || category > last)
                continue;
            const auto older = std::ranges::find(kept, product(release), product);
            if (older != kept.end()) {
                if (versionCompare(release.version, older->version) != 1) continue;
                kept.erase(older);
            }
            kept << release;
        }
        latest << kept;
    }
    return latest;
}

std::optional<ReturnDetialInfo> QorvServerController::newerRelease(QList<ReturnDetialInfo> releases,
                                                                   const QString& subCategory,
                                                                   const QString& installedVersion)
{
    releases.removeIf([&](const auto& release) {
        return release.p_category_s != subCategory || release.download_global.isEmpty();
    });
    const QList<ReturnDetialInfo> latest = filterLatestDownloads(releases);
    const auto newer = std::ranges::find_if(latest, [&](const ReturnDetialInfo& release) {
        return versionCompare(release.version, installedVersion) == 1;
    });
    return newer == latest.end() ? std::nullopt : std::optional(*newer);
}
