// The usage-analytics client. One instance for the process; any thread may report.
//
//   Ga4Library::getInstance()->sendClickEvent("SnapShot");
//
// Reporting never blocks and never fails. An event is dropped unless the user has agreed, a service is
// configured in "endpoints.ini" and the client is ready.
#pragma once
#include "Doldraven/Interface/IDllPluginInterface.h"
#include "Doldraven/Util/Analytics/SendingFunction.h"
#include <QMutex>
#include <QObject>
#include <atomic>

struct Ga4EventInfo {
    QString event_Name = QStringLiteral("None");
    bool value_2_As_String = false; // Selects event_Value_2_String instead of event_Value_2.
    QString device_Name = QStringLiteral("None");
    QString event_Description = QStringLiteral("None");
    QString event_Description_2 = QStringLiteral("None");
    int event_Value = 0;
    int event_Value_2 = 0;
    QString event_Value_2_String = QStringLiteral("None");
    QString event_Value_Text = QStringLiteral("None"); // Replaces event_Value unless it is "None".
};

struct Ga4UserInfo {
    QString clientId;
    QString user_id;
    QString applicationName;
    QString applicationVersion;
    QString cpuName;
    QString displayAdapter;
    QString operatingSystem;
    QString boardMaker;
    QString language;
    QString country;
    double memory = 0;
};

class Ga4Library : public QObject, public IDllPluginInterface {
    Q_OBJECT
public:
    static Ga4Library* getInstance();

    // Sets the identity of this installation. Does nothing if a credential or the service's address is empty.
    static Ga4Library* init(const QString& measurementId, const QString& apiSecret, const Ga4UserInfo& user);
    // Calls init() with the credentials of "endpoints.ini" and the current user information.
    static void collectUserInfo();
    // Collects the user information and makes the client ready. Call it once at start; it does not block.
    static void initUserInfoTask();
    void updateUserInfo(const Ga4UserInfo& user);
    void updateLanguage(const QString& language);
    // Finds out the public address of this network, unless it is known. Events carry it from then on.
    void getPublicIp();
    // False until initUserInfoTask() is done; updateGaPointer() marks the change.
    bool isReady() const { return m_ready; }

    // Returns false if the event was dropped.
    bool sendEventInfo(const Ga4EventInfo& event);

    void sendApCrash(const QString& note);
    void sendApOpenTime(unsigned seconds);
    void sendApRecordTime(unsigned seconds);
    void sendApStreamTime(unsigned seconds);
    void sendApVersion(const QString& version);
    void sendAskForUpdate(bool on);
    void sendAudioDevice(const QString& device, bool on);
    void sendAutoStartUp(bool on);
    void sendClickEvent(const QString& button);
    void sendDevicePropertyIsOn(const QString& device, const QString& eventName, bool on);
    void sendDirectorMode();
    void sendFillMode(const QString& device, int mode);
    void sendHasNewSw(bool clicked);
    void sendHasNewTessly(bool clicked);
    void sendHdrToneMapping(const QString& device, int value);
    void sendHotBtnLongClick(bool on);
    void sendHotBtnShortClick(bool on, int kind);
    void sendHotKeyKeyValue(const QString& eventName, const QString& keys);
    void sendMjpg4K144(bool on);
    void sendMultiCdn(int count, const QString& platforms);
    void sendNoiseNotify(bool on);
    void sendPlatformStreamSetting(const QString& platform, int bitrate, const QString& resolutionFps);
    void sendRecordAudioBitrate(const QString& bitrate);
    void sendRecordAudioCh(int channels);
    void sendRecordResolutionFps(const QString& resolutionFps);
    void sendRecordType(bool hdr);
    void sendRecordVideoBitrate(const QString& bitrate);
    void sendSceneCount(int count, int kind);
    void sendSourceRecordType(const QString& device, bool vrr);
    void sendUpdateSwButton();
    void sendVideoDevice(const QString& device, int format, const QString& resolutionFps);
    void sendZoomSize(const QString& device, int zoom);

    void sendDllPropertyValue(const QString& eventName, const QString& deviceName, bool on, int value,
                              const QString& description2, int value2) override;
    void sendDllPropertyStringValue(const QString& eventName, const QString& deviceName, bool on, int value,
                                    const QString& description2, const QString& value2) override;

signals:
    // The client is ready; hand its IDllPluginInterface to the plug-ins.
    void updateGaPointer();
    // The JSON request body of an event that will be sent. Emitted on the reporting thread.
    void eventAccepted(const QByteArray& body);

private:
    Ga4Library();

    SendingFunction m_sender;
    QMutex m_mutex;
    Ga4UserInfo mUserInfo;
    QString m_publicIp;
    std::atomic<bool> m_ready = false;
};
