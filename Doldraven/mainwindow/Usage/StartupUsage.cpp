#include "Doldraven/mainwindow/Usage/StartupUsage.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/FillId.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "platform/products/products.h"
#include "ui/AutoLogger.h"
#include <QSet>
#include <QThreadPool>
#include <qvxsdk/QvxFormat.h>

namespace {

constexpr int defaultToneMapping = 3000, defaultZoom = 100;

Ga4Library& analytics()
{
    return *Ga4Library::getInstance();
}

QString shownName(const SettingsGroup& source)
{
    const QString product = source.get("ProductName", "");
    const bool known = !product.isEmpty() && !product.contains("Unknown", Qt::CaseInsensitive);
    return known ? product : source.get("DeviceName", "");
}

// Such as "1920x1080 59.94fps", without the rate if the stored one is unusable.
QString modeText(QSize size, int numerator, int denominator)
{
    const QString text = QString("%1x%2").arg(size.width()).arg(size.height());
    if (denominator == 0) return text;
    const int decimals = numerator % denominator ? 2 : 0;
    return text + ' ' + QString::number(double(numerator) / denominator, 'f', decimals) + "fps";
}

// Reports the sources of the profile and counts the maker's devices among them.
class SourceReport {
public:
    void reportAudio(const SettingsGroup& source)
    {
        const QString deviceName = source.get("DeviceName", "");
        if (deviceName.isEmpty()) return;
        const bool isInput =
            source.get("SceneChildType", int(GRAPH_SOURCE_AUDIO_DEVICE)) == GRAPH_SOURCE_AUDIO_DEVICE;
        analytics().sendAudioDevice(shownName(source), isInput);
        for (const char* microphone :
             {"Melquor go UQ172G2", "Castelle MIC 195", "Quorvane UQ172 USB Microphone"})
            if (isInput && deviceName.contains(microphone)) m_makersDevices << source.get("DevicePath", "");
    }

    void reportVideo(const SettingsGroup& source)
    {
        const QString deviceName = source.get("DeviceName", "");
        const int format = source.get("LastFormat", -1);
        const QSize size(source.get("LastResolutionW", -1), source.get("LastResolutionH", -1));
        const int numerator = source.get("LastFps_Numerator", -1);
        const int denominator = source.get("LastFps_Denominator", -1);
        const bool wasOpen =
            format != -1 && size.width() != -1 && size.height() != -1 && numerator != -1 && denominator != -1;
        if (source.get("SceneChildType", 0) != GRAPH_SOURCE_VIDEO_DEVICE || deviceName.isEmpty() || !wasOpen)
            return;

        const QString name = shownName(source);
        analytics().sendVideoDevice(name, format, modeText(size, numerator, denominator));
        // The second input of this card is no further device.
        const QString path = source.get("DevicePath", "");
        if (vc::products::ofPath(path.toStdString()) && !deviceName.contains("Capturo PAIRO - 2"))
            m_makersDevices << path;

        const int toneMapping = source.get("HdrToneMapping/HdrToneMapping", defaultToneMapping);
        if (format == QVXSDK::VIDEO_FORMAT_P010 && toneMapping != defaultToneMapping)
            analytics().sendHdrToneMapping(name, toneMapping);
        if (const int zoom = qRound(source.get("ZoomSize", double(defaultZoom))); zoom != defaultZoom)
            analytics().sendZoomSize(name, zoom);
        analytics().sendFillMode(name, source.get("FillMode", int(FILL_MODE_OFF)));
    }

    void finish() const
    {
        if (m_makersDevices.size() > 1) analytics().sendDevicePropertyIsOn({}, "MultiQuorvane", true);
    }

private:
    QSet<QString> m_makersDevices; // by path
};

void reportPreviousRun(const PreviousRun& run)
{
    if (run.update.shown) analytics().sendHasNewSw(run.update.clicked);
    if (run.tessly.shown) analytics().sendHasNewTessly(run.tessly.clicked);
    if (run.start && run.end)
        analytics().sendApOpenTime(unsigned(run.end - run.start));
    else
        analytics().sendApCrash(run.version);
}

void reportSources()
{
    SourceReport report;
    const SettingsGroup everywhere("Global/DefaultAudioGraph/Audio");
    for (const QString& id : everywhere.children()) report.reportAudio(everywhere.child(id));

    const auto* settings = GlobalSettingController::getInstance();
    if (const QString profile = settings->getCurrentProfile(); !profile.isEmpty()) {
        const QList<SceneSettingInfo> scenes = DeviceSettingController::getProfileInfo(profile).listSceneInfo;
        analytics().sendSceneCount(int(scenes.size()), settings->getProfileUiMode(profile));
        for (const SceneSettingInfo& scene : scenes) {
            const SettingsGroup group = SettingsGroup("Profile").child(profile).child(scene.strSceneId);
            const auto isOriginal = [](const SettingsGroup& source) {
                return !source.get("IsCopySource", false);
            };
            for (const QString& id : scene.listVideoId)
                if (const SettingsGroup source = group.group("Video").child(id);
                    !FillId::isCopy(id) && isOriginal(source))
                    report.reportVideo(source);
            for (const QString& id : scene.listAudioId)
                if (const SettingsGroup source = group.group("Audio").child(id); isOriginal(source))
                    report.reportAudio(source);
        }
    }
    report.finish();
}

// An attached device whose settings were never changed is reported with its defaults.
void reportDeviceSettings()
{
    const auto* devices = DeviceManager::singleton();
    const SettingsGroup buttons("DeviceSetting/Video/HotButton"),
        modes("DeviceSetting/Video/DeviceSetting_Mjpg4K144");
    const auto reportButton = [](const SettingsGroup& button) {
        analytics().sendHotBtnShortClick(button.get("ShortClickOnOff", true),
                                         button.get("ShortClickType", 0));
        analytics().sendHotBtnLongClick(button.get("LongClickOnOff", true));
    };
    for (const QString& id : buttons.children()) reportButton(buttons.child(id));
    if (buttons.children().isEmpty() && devices->hasDeviceOfModel("TK208")) reportButton(buttons);

    for (const QString& id : modes.children()) analytics().sendMjpg4K144(modes.child(id).get("OnOff", true));
    if (modes.children().isEmpty() &&
        (devices->hasDeviceOfModel("TK364G2") || devices->hasDeviceOfModel("TK456")))
        analytics().sendMjpg4K144(true);
}

void report(const PreviousRun& previous)
{
    auto* settings = GlobalSettingController::getInstance();
    if (!settings->getAgreeGa()) return;
    const AutoLogger trace("StartupUsage::report");
    analytics().sendNoiseNotify(settings->getAlwaysNoiseNotify());
    analytics().sendApVersion(Tool::programVersion());
    reportPreviousRun(previous);
    reportSources();
    reportDeviceSettings();
}

} // namespace

StartupUsage::StartupUsage()
{
    connect(PlatformInfoCollector::getInstance(), &PlatformInfoCollector::initFinished, this,
            &StartupUsage::sendWhenReady);
    connect(&analytics(), &Ga4Library::updateGaPointer, this, &StartupUsage::sendWhenReady);
}

// On the first run there is nothing to report before.
void StartupUsage::onScenesLoaded()
{
    m_scenesLoaded = true;
    sendWhenReady();
}

void StartupUsage::sendWhenReady()
{
    if (m_sent || !m_scenesLoaded || !PlatformInfoCollector::getInstance()->isInitFinished() ||
        !analytics().isReady())
        return;
    m_sent = true;
    QThreadPool::globalInstance()->start([previous = m_previous] { report(previous); });
}
