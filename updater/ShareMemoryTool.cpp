#include "updater/ShareMemoryTool.h"

#include "ui/AutoLogger.h"
#include "web/QorvServerController.h"

// The newest release of exactly this sub-category; its neighbours are other products.
static std::optional<ReturnDetialInfo> newerRelease(QList<ReturnDetialInfo> releases,
                                                    const InstalledProduct& product)
{
    releases.removeIf([&](const auto& release) { return release.p_category_s != product.subCategory; });
    const QList<ReturnDetialInfo> latest = QorvServerController::filterLatestDownloads(releases);
    const auto newer = std::ranges::find_if(latest, [&](const ReturnDetialInfo& release) {
        return QorvServerController::versionCompare(release.version, product.version) == 1;
    });
    return newer == latest.end() ? std::nullopt : std::optional(*newer);
}

ShareMemoryTool::ShareMemoryTool(const IniController& settings)
    : m_results(settings.toApCheckResult), m_commands(settings.fromApCommand)
{
    connect(&m_commandTimer, &QTimer::timeout, this, &ShareMemoryTool::timeToReadCommand);
    m_commandTimer.start(500);
}

void ShareMemoryTool::checkIsNewVersion(const InstalledProduct& product, Done done)
{
    UI_LOG(Info) << "Looking for a newer version of" << product.id << product.subCategory << product.version
                 << product.culture;
    auto* catalogue = QorvServerController::getInstance();
    const auto onReleases = [this, product, done](const QString& country, const auto& releases) {
        if (!releases) {
            sendResult("1|0|-1");
            return done({});
        }
        const auto release = newerRelease(*releases, product);
        sendResult(release ? "1|1|0" : "1|0|0");
        if (!release) return done({});
        done(NewRelease{*release, country == "cn" ? release->download_ftp : release->download_global});
    };
    // Without the lists, the request only lacks the country and the system.
    catalogue->init(this, [=, this](bool) {
        const QString country = catalogue->exchangeLanguageToCountryId(product.culture);
        catalogue->sendRequestForDownloadInfo(
            this,
            {.os = catalogue->exchangeX64OsId(QSysInfo::productVersion()),
             .p_id = product.id,
             .country = country,
             .p_category_s = product.subCategory},
            [=](const QorvServerController::Releases& releases) { onReleases(country, releases); });
    });
}

void ShareMemoryTool::sendResult(const QString& text)
{
    UI_LOG(Info) << "The result is" << text;
    if (!m_results.write(text)) UI_LOG(Error) << "The result cannot be reported.";
}

// "1|product id|sub-category id|version|culture"
void ShareMemoryTool::timeToReadCommand()
{
    const QStringList words = m_commands.take().split('|');
    if (words.size() == 5 && words[0] == "1")
        checkIsNewVersion({words[1], words[2], words[3], words[4]}, [](const auto&) {});
}
