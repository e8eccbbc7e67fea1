#include "updater/ShareMemoryTool.h"

#include "ui/AutoLogger.h"
#include "web/QorvServerController.h"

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
    const auto onReleases = [this, catalogue, product,
                             done = std::move(done)](const QorvServerController::Releases& releases) {
        if (!releases) {
            sendResult("1|0|-1");
            return done({});
        }
        const auto release =
            QorvServerController::newerRelease(*releases, product.subCategory, product.version);
        sendResult(release ? "1|1|0" : "1|0|0");
        if (!release) return done({});
        const bool isChina = catalogue->exchangeLanguageToCountryId(product.culture) == "cn";
        done(NewRelease{*release, isChina ? release->download_ftp : release->download_global});
    };
    catalogue->requestSuitableReleases(this, {.p_id = product.id, .p_category_s = product.subCategory},
                                       product.culture, onReleases);
}

void ShareMemoryTool::sendResult(const QString& text)
{
    UI_LOG(Info) << "The result is" << text;
    if (!m_results.write(text)) UI_LOG(Error) << "The result cannot be reported.";
}

// "1|product id|sub-category id|version|culture" asks for a check.
void ShareMemoryTool::timeToReadCommand()
{
    const QStringList words = m_commands.take().split('|');
    if (words.size() == 5 && words[0] == "1")
        checkIsNewVersion({words[1], words[2], words[3], words[4]}, [](const auto&) {});
    else if (words[0] == TextChannel::showWindow)
        emit windowRequested();
}
