#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Endpoints.h"
#include <QCoreApplication>
#include <QDateTime>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QTimer>

namespace {

QJsonObject userProperties(const Ga4UserInfo& user)
{
    const std::pair<const char*, QString> texts[] = {
        {"Application_Name", user.applicationName},
        {"Application_Version", user.applicationVersion},
        {"Cpu_Vender", user.cpuName},
        {"Main_DisplayCard_Vender", user.displayAdapter},
        {"OS_System_Info", user.operatingSystem},
        {"Mother_Board_Vendor", user.boardMaker},
        {"Current_Language", user.language},
        {"Country_Name", user.country},
    };
    QJsonObject properties;
    for (const auto& [name, text] : texts)
        if (!text.isEmpty()) properties[name] = QJsonObject{{"value", text}};
    if (user.memory > 0) properties["Memory_Capacity"] = QJsonObject{{"value", user.memory}};
    return properties;
}

QByteArray requestBody(const Ga4UserInfo& user, const QString& publicIp, const Ga4EventInfo& event)
{
    QJsonObject params{
        {"engagement_time_msec", 100},
        {"session_id", QDateTime::currentMSecsSinceEpoch()},
        {"Device_Name", event.device_Name},
        {"Event_Description", event.event_Description},
        {"Event_Description_2", event.event_Description_2},
        {"Event_Value", event.event_Value},
    };
    if (event.event_Value_Text != "None") params["Event_Value"] = event.event_Value_Text;
    if (event.value_2_As_String)
        params["Event_Value_2_String"] = event.event_Value_2_String;
    else
        params["Event_Value_2"] = event.event_Value_2;

    QJsonObject body{{"client_id", user.clientId}, {"user_id", user.user_id}};
    if (!publicIp.isEmpty()) body["ip_override"] = publicIp;
    body["events"] = QJsonArray{QJsonObject{{"name", event.event_Name}, {"params", params}}};
    if (const QJsonObject properties = userProperties(user); !properties.isEmpty())
        body["user_properties"] = properties;
    return QJsonDocument(body).toJson(QJsonDocument::Compact);
}

Ga4EventInfo described(const QString& name, const QString& description, int value = 0)
{
    return {.event_Name = name, .event_Description = description, .event_Value = value};
}

Ga4EventInfo ofDevice(const QString& device, Ga4EventInfo event)
{
    event.device_Name = device;
    return event;
}

Ga4EventInfo withText(Ga4EventInfo event, const QString& label, const QString& text)
{
    if (!label.isEmpty()) event.event_Description_2 = label;
    event.value_2_As_String = true;
    event.event_Value_2_String = text;
    return event;
}

QString onOff(bool on)
{
    return on ? "On" : "Off";
}

QString timeBucket(unsigned seconds)
{
    constexpr std::pair<unsigned, const char*> buckets[] = {
        {600, "0 - 10 minutes"}, {1800, "10 - 30 minutes"}, {3600, "0.5 - 1 hour"}, {7200, "1 - 2 hour"}};
    for (const auto& [limit, text] : buckets)
        if (seconds <= limit) return text;
    return "over 2 hours";
}

QString videoFormatKey(int format)
{
    const QStringList keys{"UNKNOWN", "YUY2", "UYVY", "I420", "YV12", "NV12", "NV21", "P010", "RGB",
                           "BGR",     "JPEG", "H264", "H265", "TS",   "RGBA", "BGRA", "BGRX", "RGB10_A2"};
    return format >= 0 && format < keys.size() ? "VIDEO_FORMAT_" + keys[format] : QString();
}

} // namespace

Ga4Library* Ga4Library::getInstance()
{
    static auto* instance = new Ga4Library;
    return instance;
}

Ga4Library::Ga4Library()
{
    connect(
        this, &Ga4Library::eventAccepted, this, [this](const QByteArray& body) { m_sender.sendData(body); },
        Qt::DirectConnection);
    // On the first run nothing is known about the computer before this.
    connect(PlatformInfoCollector::getInstance(), &PlatformInfoCollector::initFinished, this,
            &Ga4Library::collectUserInfo);
    // The instance is never destroyed, but no request may outlive main().
    qAddPostRoutine([] { getInstance()->m_sender.stop(); });
}

Ga4Library* Ga4Library::init(const QString& measurementId, const QString& apiSecret, const Ga4UserInfo& user)
{
    Ga4Library* client = getInstance();
    if (client->m_sender.setIdAndApi(measurementId, apiSecret)) client->updateUserInfo(user);
    return client;
}

void Ga4Library::collectUserInfo()
{
    auto* settings = GlobalSettingController::getInstance();
    Ga4UserInfo user;
    user.clientId = user.user_id = settings->getUserId().remove('{').remove('}');
    user.applicationName = QCoreApplication::applicationName();
    user.applicationVersion = QCoreApplication::applicationVersion();
    auto* computer = PlatformInfoCollector::getInstance();
    user.cpuName = computer->GetCpuName();
    user.displayAdapter = computer->GetVgaName();
    user.boardMaker = computer->GetMotherBoard();
    user.memory = computer->GetMemorySize();
    user.operatingSystem = QSysInfo::productType() + QSysInfo::productVersion().section('.', 0, 0);
    user.language = settings->getAppLanguage().replace('_', '-');
    if (const auto territory = QLocale::system().territory(); territory != QLocale::AnyTerritory)
        user.country = QLocale::territoryToString(territory);
    init(Endpoints::value("Analytics/MeasurementId"), Endpoints::value("Analytics/ApiSecret"), user);
}

void Ga4Library::initUserInfoTask()
{
    Ga4Library* client = getInstance();
    // By then the start-up has chosen the language.
    QTimer::singleShot(1000, client, [client] {
        collectUserInfo();
        client->m_ready = true;
        emit client->updateGaPointer();
    });
}

void Ga4Library::updateUserInfo(const Ga4UserInfo& user)
{
    const QMutexLocker lock(&m_mutex);
    mUserInfo = user;
}

void Ga4Library::updateLanguage(const QString& language)
{
    const QMutexLocker lock(&m_mutex);
    mUserInfo.language = language;
}

void Ga4Library::getPublicIp()
{
    const QMutexLocker lock(&m_mutex);
    if (!m_publicIp.isEmpty()) return;
    m_sender.findPublicIp([this](const QString& address) {
        const QMutexLocker lock(&m_mutex);
        m_publicIp = address;
    });
}

bool Ga4Library::sendEventInfo(const Ga4EventInfo& event)
{
    if (!m_ready || !GlobalSettingController::getInstance()->getAgreeGa()) return false;
    QMutexLocker lock(&m_mutex);
    const Ga4UserInfo user = mUserInfo;
    const QString publicIp = m_publicIp;
    lock.unlock();
    if (event.event_Name.isEmpty() || user.user_id.isEmpty()) return false;
    emit eventAccepted(requestBody(user, publicIp, event));
    return true;
}

void Ga4Library::sendApCrash(const QString& note)
{
    sendEventInfo(described("ApCrash", note));
}

void Ga4Library::sendApOpenTime(unsigned seconds)
{
    sendEventInfo(described("ApOpenTime", timeBucket(seconds)));
}

void Ga4Library::sendApRecordTime(unsigned seconds)
{
    sendEventInfo(described("ApRecordTime", timeBucket(seconds)));
}

void Ga4Library::sendApStreamTime(unsigned seconds)
{
    sendEventInfo(described("ApStreamTime", timeBucket(seconds)));
}

void Ga4Library::sendApVersion(const QString& version)
{
    sendEventInfo(described("ApVersion", version));
}

void Ga4Library::sendAskForUpdate(bool on)
{
    sendEventInfo(described("Auto_Ask_Update ", onOff(on)));
}

void Ga4Library::sendAudioDevice(const QString& device, bool on)
{
    sendEventInfo(described("AudioDevice", device, on));
}

void Ga4Library::sendAutoStartUp(bool on)
{
    sendEventInfo(described("Auto_Start_AP", onOff(on)));
}

void Ga4Library::sendClickEvent(const QString& button)
{
    sendEventInfo(described("BtnClickEvent", button));
}

void Ga4Library::sendDevicePropertyIsOn(const QString& device, const QString& eventName, bool on)
{
    sendEventInfo(ofDevice(device, described(eventName, onOff(on))));
}

void Ga4Library::sendDirectorMode()
{
    sendEventInfo(described("DirectorMode", "On"));
}

void Ga4Library::sendFillMode(const QString& device, int mode)
{
    const QString name = QStringList{"Fill", "Blur", "Triple"}.value(mode - 1);
    if (!name.isEmpty()) sendEventInfo(ofDevice(device, described("FillMode", name)));
}

void Ga4Library::sendHasNewSw(bool clicked)
{
    sendEventInfo(described("HasNewSw", clicked ? "Click" : "Unclick"));
}

void Ga4Library::sendHasNewTessly(bool clicked)
{
    sendEventInfo(described("HasNewTessly", clicked ? "Click" : "Unclick"));
}

void Ga4Library::sendHdrToneMapping(const QString& device, int value)
{
    sendEventInfo({.event_Name = "HdrToneMapping", .device_Name = device, .event_Value = value});
}

void Ga4Library::sendHotBtnLongClick(bool on)
{
    sendDevicePropertyIsOn("TK208", "HotBtnLongClick", on);
}

void Ga4Library::sendHotBtnShortClick(bool on, int kind)
{
    sendDevicePropertyIsOn("TK208", "HotBtnShortClick", on);
    if (on) sendEventInfo(ofDevice("TK208", described("HotBtnShortClcikType", kind ? "Stream" : "Record")));
}

void Ga4Library::sendHotKeyKeyValue(const QString& eventName, const QString& keys)
{
    sendEventInfo(described(eventName, keys));
}

void Ga4Library::sendMjpg4K144(bool on)
{
    sendEventInfo(described("Mjpg4K144", onOff(on)));
}

void Ga4Library::sendMultiCdn(int count, const QString& platforms)
{
    sendEventInfo(withText(described("MultiCDN", onOff(count > 1), count), "Platforms", platforms));
}

void Ga4Library::sendNoiseNotify(bool on)
{
    sendEventInfo(described("NoiseNotify", onOff(on)));
}

void Ga4Library::sendPlatformStreamSetting(const QString& platform, int bitrate, const QString& resolutionFps)
{
    sendEventInfo(
        withText(described("PlatForm_" + platform, "VideoBitrate", bitrate), "ResolutionFps", resolutionFps));
}

void Ga4Library::sendRecordAudioBitrate(const QString& bitrate)
{
    sendEventInfo(described("RecordAudioBitrate", bitrate));
}

void Ga4Library::sendRecordAudioCh(int channels)
{
    sendEventInfo(described("RecordAudioCh", channels == 6 ? "5.1" : "2"));
}

void Ga4Library::sendRecordResolutionFps(const QString& resolutionFps)
{
    sendEventInfo(described("RecordResolutionFps", resolutionFps));
}

void Ga4Library::sendRecordType(bool hdr)
{
    sendEventInfo(described("RecordType", hdr ? "HDR" : "SDR", 1));
}

void Ga4Library::sendRecordVideoBitrate(const QString& bitrate)
{
    sendEventInfo(described("RecordVideoBitrate", bitrate));
}

void Ga4Library::sendSceneCount(int count, int kind)
{
    sendEventInfo(
        described("SceneCount", QStringList{"Horizontal", "Vertical", "Dual", "Voice"}.value(kind), count));
}

void Ga4Library::sendSourceRecordType(const QString& device, bool vrr)
{
    sendEventInfo(ofDevice(device, described("SourceRecordType", vrr ? "Vrr" : "NoneVrr")));
}

void Ga4Library::sendUpdateSwButton()
{
    sendEventInfo(described("UpdateSwButton", "Click", 1));
}

void Ga4Library::sendVideoDevice(const QString& device, int format, const QString& resolutionFps)
{
    Ga4EventInfo event = withText(described("VideoDevice", device, format), "ResolutionFps", resolutionFps);
    event.event_Value_Text = videoFormatKey(format);
    sendEventInfo(event);
}

void Ga4Library::sendZoomSize(const QString& device, int zoom)
{
    sendEventInfo({.event_Name = "ZoomSize", .device_Name = device, .event_Value = zoom});
}

void Ga4Library::sendDllPropertyValue(const QString& eventName, const QString& deviceName, bool on, int value,
                                      const QString& description2, int value2)
{
    Ga4EventInfo event = ofDevice(deviceName, described(eventName, onOff(on), value));
    if (!description2.isEmpty()) event.event_Description_2 = description2;
    event.event_Value_2 = value2;
    sendEventInfo(event);
}

void Ga4Library::sendDllPropertyStringValue(const QString& eventName, const QString& deviceName, bool on,
                                            int value, const QString& description2, const QString& value2)
{
    sendEventInfo(
        withText(ofDevice(deviceName, described(eventName, onOff(on), value)), description2, value2));
}
