// The application's settings, with one typed accessor for each key.
//
//   auto* settings = GlobalSettingController::getInstance();
//   settings->setGridLineOnOff(true);
//   settings->getCurrentScene(settings->getCurrentProfile())
//
// Most accessors are rows of GlobalSettings.def; those of the stream targets are in StreamTargetStore.h.
// Scenes and sources are kept by DeviceSettingController. Any thread may call. No accessor waits for the
// disk: values are saved within 200 ms and at exit. An empty profile name means the current profile.
#pragma once
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/MessageInfo.h"
#include "Doldraven/Util/Settings/Profiles.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include "ui/SettingsGroup.h"
#include <atomic>

class GlobalSettingController : public StreamTargetStore {
public:
    static GlobalSettingController* getInstance();

#define READ_ONLY(Type, key, otherwise, getter) Type getter() const;
#define SETTING(Type, key, otherwise, getter, setter)                                                        \
    Type getter() const;                                                                                     \
    void setter(const Type& value);
#define CHECKED(key, otherwise, condition, getter, setter) SETTING(int, key, otherwise, getter, setter)
#define PER_PROFILE(Type, key, otherwise, getter, setter)                                                    \
    Type getter(const QString& profile) const;                                                               \
    void setter(const QString& profile, const Type& value);
#define HOTKEY(Name, defaultKey, keyGetter)                                                                  \
    int keyGetter() const;                                                                                   \
    int get##Name##Modifiers() const;                                                                        \
    void set##Name(int key, int modifiers);                                                                  \
    bool get##Name##Allow() const;                                                                           \
    void set##Name##Allow(const bool& allow);
#include "Doldraven/Util/Settings/GlobalSettings.def"

    // ---- General

    // Consent to analytics. The installer's answer in "GA.ini" beside the program is applied once.
    bool getAgreeGa();
    void setAgreeGa(bool agree);
    // The analytics client id, created on first use.
    QString getUserId();

    // Always false: the stored value is not read back.
    bool getApStartUp() const
    {
        return false;
    }
    void setApStartUp(bool enable);

    void removeCurrentNoiseNotify();
    void removeEnableAiNs();
    void removeOpenApTime();

    // Encrypted in the file. The setter returns false when it could not be.
    QString getWebSocketPassword() const;
    bool setWebSocketPassword(const QString& password);

    QString getVirtualMicId() const;
    void setVirtualMicId(const QString& id);
    // How long to pause after a plug-in has re-applied its values to this source.
    int getPluginUpdateDelayMs(const QString& deviceId) const;

    // Whether the running recording also records on the device. Not stored.
    bool getIsCurrentSyncDeviceRecord() const
    {
        return m_bIsCurrentSyncDeviceRecord;
    }
    void setIsCurrentSyncDeviceRecord(bool sync)
    {
        m_bIsCurrentSyncDeviceRecord = sync;
    }

    // Whether getCultureVersion() was 1 at start; set by the program. Not stored.
    std::atomic<bool> m_bCultureVersion = false;

    // ---- Profiles

    // The main window's mode switch: 1 on, 0 off. Always 0 for a dual-stream profile.
    int getCurrentMode(const QString& profile) const;
    void setCurrentMode(const QString& profile, int mode);
    void setCurrentSeletecedAudioDeviceId(const QString& profile, const QString& deviceId, bool isDefault);

    bool getIsDualStreamMode(const QString& profile) const;
    bool getIsVoiceMode(const QString& profile) const;
    // Stores the mode together with the portrait flag that belongs to it.
    void setProfileKind(const QString& profile, ProfileUiMode mode);
    // Puts the built-in profiles at the head of the profile list and stores their kinds.
    void ensureBuiltInProfiles();

    // These cover "Global/<profile>" only; DeviceSettingController has the same for the scenes. They do
    // nothing, and the first two return false, for empty, reserved or equal names.
    static bool copyProfile(const QString& from, const QString& to);
    static bool editProfile(const QString& from, const QString& to);
    void deleteProfile(const QString& profile);
    void deleteGlobalProfileSetting(const QString& profile)
    {
        deleteProfile(profile);
    }

    // The child id of the default audio graph's microphone; empty when it has none.
    QString getDefaultAudioGraphMicId() const;
    // The number of groups in "Global/<group>/<subGroup>".
    int getChildGroupCount(const QString& group, const QString& subGroup) const;

    // The enabled targets that stream AV1; portrait targets only while the profile is dual-stream.
    QStringList getStreamVideoFormatAv1IdList() const;

    // ---- Hotkeys of the avatar component, which writes them. Qt::Key_unknown means no key.

    int getHotkeyVTuberModelKey(const QString& model) const;
    int getHotkeyVTuberModelModifiers(const QString& model) const;
    int getHotkeyVTuberActionKey(const QString& action) const;
    int getHotkeyVTuberActionModifiers(const QString& action) const;
    int getHotkeyVTuberFacialExpressionKey(const QString& model, const QString& expression) const;
    int getHotkeyVTuberFacialExpressionModifiers(const QString& model, const QString& expression) const;
    QStringList getHotkeyVTuberAllModelName() const;
    QStringList getHotkeyVTuberAllActionName() const;
    QStringList getHotkeyVTuberAllFacialExpressionName(const QString& model) const;

    // ---- Notifications and downloads

    // Records whether pop-ups of a message are shown today. Only messages of type 0 and 1 are recognised
    // again; any other type adds an entry.
    void addMessageForBalloon(const MESSAGE_INFO& message, bool showToday);
    QList<MESSAGE_INFO> getMessageForBalloon() const;

    // The last download for each device. The date is in milliseconds since the epoch.
    QStringList getAllDeviceNameInHistory() const;
    void getDownloadHistory(const QString& deviceName, QString& productName, QString& date, QString& type,
                            QString& url, QString& targetFolder) const;
    void setDownloadHistory(const QString& deviceName, const QString& productName, const QString& date,
                            const QString& type, const QString& url, const QString& targetFolder);

    // Adds the folders that are to be removed at exit, by module name. Both always return true.
    bool getRemoveModuleList(QMap<QString, QString>& folders) const;
    bool removeRemoveModuleList();

private:
    GlobalSettingController() = default;
    SettingsGroup profileGroup(const QString& profile) const;

    const SettingsGroup m_global{"Global"};
    std::atomic<bool> m_bIsCurrentSyncDeviceRecord = false;
};
