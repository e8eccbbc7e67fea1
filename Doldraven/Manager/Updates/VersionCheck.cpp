#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/Manager/Device/CapabilityTable.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Updates/TrevikonInstallation.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/Util/Updates/ShareMemoryComunication.h"
#include "ui/AutoLogger.h"
#include "ui/Texts.h"
#include "web/QorvServerController.h"

namespace {

constexpr auto productId = ShareMemoryComunication::productId,
               subCategoryId = ShareMemoryComunication::subCategoryId;
constexpr char trevikonCategoryId[] = "2", trevikonSubCategoryId[] = "45";

QorvServerController* catalogue()
{
    return QorvServerController::getInstance();
}

} // namespace

VersionCheck* VersionCheck::singleton()
{
    static VersionCheck* instance = nullptr;
    if (!instance) {
        instance = new VersionCheck;
        // Requests must end before the program does.
        qAddPostRoutine([] { delete std::exchange(instance, nullptr); });
    }
    return instance;
}

VersionCheck::VersionCheck()
{
    connect(ShareMemoryComunication::getInstance(), &ShareMemoryComunication::toolEnded, this, [this] {
        if (!hasNewApVersion()) emit onApHasNewVersion(false); // the tool has installed it
    });
}

void VersionCheck::detectNewSwVersion()
{
    const AutoLogger trace("VersionCheck::detectNewSwVersion");
    const auto onAnswer = [this](const QorvServerController::Releases& releases) {
        // A service that is silent now would only delay the answer about Trevikon.
        if (!releases) return onTrevikonReleases({}, {});
        fetchDeviceList();
        onReleases(*releases);
    };
    catalogue()->requestSuitableReleases(this, {.p_id = productId, .p_category_s = subCategoryId},
                                         Texts::languageTag(), onAnswer);
}

void VersionCheck::fetchDeviceList()
{
    if (std::exchange(m_hasDeviceList, true)) return;
    const auto onList = [this](bool success) {
        m_hasDeviceList = success;
        if (success) emit catalogue()->initFinished();
    };
    catalogue()->init(this, [=, this](bool ready) {
        if (!ready) return onList(false);
        QStringList products;
        for (const DeviceSupportInfo& product :
             DeviceManager::singleton()->capabilities().getDeviceSupportList())
            products << product.strProductKey;
        catalogue()->updateDeviceList(this, products, onList);
    });
}

bool VersionCheck::hasNewApVersion() const
{
    return !m_newApVersion.isEmpty() &&
           QorvServerController::versionCompare(m_newApVersion, Tool::installedVersion().remove('v')) == 1;
}

void VersionCheck::onReleases(const QList<ReturnDetialInfo>& releases)
{
    const QString installed = Tool::programVersion();
    const auto release = QorvServerController::newerRelease(releases, subCategoryId, installed);
    GlobalSettingController::getInstance()->setHasNewApVersion(release.has_value());
    if (release) {
        UI_LOG(Info) << "Version" << release->version << "replaces" << installed;
        m_newApVersion = release->version;
        if (QorvServerController::versionCompare(release->force_version, installed) == 1)
            return emit needForceUpdateMsg();
        emit onApHasNewVersion(true);
    }
    detectNewTrevikonVersion();
}

void VersionCheck::detectNewTrevikonVersion()
{
    if (std::exchange(m_asksForTrevikon, true)) return;
    QString path, version;
    if (!isInstallTrevikon(path, version)) version = "0.0.0";
    version.remove("v", Qt::CaseInsensitive);
    catalogue()->requestSuitableReleases(
        this, {.p_category = trevikonCategoryId, .p_category_s = trevikonSubCategoryId}, Texts::languageTag(),
        [this, version](const QorvServerController::Releases& releases) {
            m_asksForTrevikon = false;
            onTrevikonReleases(releases.value_or(QList<ReturnDetialInfo>()), version);
        });
}

void VersionCheck::onTrevikonReleases(QList<ReturnDetialInfo> releases, const QString& installedVersion)
{
    releases.removeIf([](const ReturnDetialInfo& release) {
        return !release.download_global.contains("Tesslymark", Qt::CaseInsensitive) &&
               !release.download_ftp.contains("Tesslymark", Qt::CaseInsensitive);
    });
    const auto release =
        QorvServerController::newerRelease(releases, trevikonSubCategoryId, installedVersion);
    m_hasNewTrevikon = release.has_value();
    if (release) m_trevikon = *release;
    GlobalSettingController::getInstance()->setHasNewTesslyVersion(m_hasNewTrevikon);
    emit onTrHasNewVersion(m_hasNewTrevikon);
}

QString VersionCheck::trevikonAddress() const
{
    return m_trevikon.packageFor(Texts::language());
}
