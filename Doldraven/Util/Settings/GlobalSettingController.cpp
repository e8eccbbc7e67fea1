#include "Doldraven/Util/Settings/GlobalSettingController.h"

#include "Doldraven/Util/Settings/FillId.h"
#include "Doldraven/Util/Settings/VideoCodec.h"
#include "platform/log/log.h"
#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <QUuid>
#include <algorithm>
#include <mutex>

namespace {

constexpr int PLUGIN_UPDATE_DELAY_MS = 10;
constexpr int AUDIO_CAPTURE_DEVICE = 6;
constexpr int BALLOON_NAME_DIGITS = 5;

// Serialises the operations that read a value and then write depending on it.
std::mutex updateMutex;

SettingsGroup avatarHotkeys(std::string_view group)
{
    return SettingsGroup("VTuberSetting").group(group);
}

// Balloon entries share "Global" with the profiles and are told apart by their numeric names.
QList<SettingsGroup> balloonEntries(const SettingsGroup& global)
{
    QList<SettingsGroup> entries;
    for (const QString& name : global.children())
        if (name.size() >= BALLOON_NAME_DIGITS &&
            std::ranges::all_of(name, [](QChar c) { return c.isDigit(); }))
            entries << global.child(name);
    return entries;
}

bool isEntryOf(const SettingsGroup& entry, const MESSAGE_INFO& message)
{
    const int type = entry.get("Type", 0);
    if (type != message.messageType || entry.get("Version", "") != message.versionText) return false;
    return type == 0 || (type == 1 && entry.get("DeviceId", "") == message.deviceId);
}

} // namespace

GlobalSettingController* GlobalSettingController::getInstance()
{
    // Never destroyed: worker threads may read settings while the process ends.
    static auto* const instance = new GlobalSettingController;
    return instance;
}

// Accessors run for every mouse move of a drag, so they trace at the lowest type, which is off by default.
#define TRACE(accessor) VC_TRACE("GlobalSettingController::" #accessor, 0)
#define READ_ONLY(Type, key, otherwise, getter)                                                              \
    Type GlobalSettingController::getter() const                                                             \
    {                                                                                                        \
        TRACE(getter);                                                                                       \
        return m_global.get(key, Type(otherwise));                                                           \
    }
#define SETTING(Type, key, otherwise, getter, setter)                                                        \
    READ_ONLY(Type, key, otherwise, getter)                                                                  \
    void GlobalSettingController::setter(const Type& value)                                                  \
    {                                                                                                        \
        TRACE(setter);                                                                                       \
        m_global.set(key, value);                                                                            \
    }
#define CHECKED(key, otherwise, condition, getter, setter)                                                   \
    int GlobalSettingController::getter() const                                                              \
    {                                                                                                        \
        TRACE(getter);                                                                                       \
        const int value = m_global.get(key, int(otherwise));                                                 \
        return (condition) ? value : int(otherwise);                                                         \
    }                                                                                                        \
    void GlobalSettingController::setter(const int& value)                                                   \
    {                                                                                                        \
        TRACE(setter);                                                                                       \
        m_global.set(key, value);                                                                            \
    }
#define PER_PROFILE(Type, key, otherwise, getter, setter)                                                    \
    Type GlobalSettingController::getter(const QString& profile) const                                       \
    {                                                                                                        \
        TRACE(getter);                                                                                       \
        return profileGroup(profile).get(key, Type(otherwise));                                              \
    }                                                                                                        \
    void GlobalSettingController::setter(const QString& profile, const Type& value)                          \
    {                                                                                                        \
        TRACE(setter);                                                                                       \
        profileGroup(profile).set(key, value);                                                               \
    }
#define HOTKEY(Name, defaultKey, keyGetter)                                                                  \
    READ_ONLY(int, #Name "Key", defaultKey, keyGetter)                                                       \
    READ_ONLY(int, #Name "Modifiers", 0, get##Name##Modifiers)                                               \
    SETTING(bool, #Name "Allow", false, get##Name##Allow, set##Name##Allow)                                  \
    void GlobalSettingController::set##Name(int key, int modifiers)                                          \
    {                                                                                                        \
        TRACE(set##Name);                                                                                    \
        m_global.set(#Name "Key", key);                                                                      \
        m_global.set(#Name "Modifiers", modifiers);                                                          \
    }
#include "Doldraven/Util/Settings/GlobalSettings.def"

// ---- General

bool GlobalSettingController::getAgreeGa()
{
    const std::lock_guard lock(updateMutex);
    QFile file(QCoreApplication::applicationDirPath() + "/GA.ini");
    if (file.exists()) {
        // The program folder is usually read-only, so the file may stay. Its time stamp keeps it from
        // overriding the user's later choice.
        const qint64 stamp = QFileInfo(file).lastModified().toMSecsSinceEpoch();
        if (stamp != m_global.get("AgreeGaFileTime", qint64(-1))) {
            setAgreeGa(file.open(QIODevice::ReadOnly) && file.readAll().contains("true"));
            m_global.set("AgreeGaFileTime", stamp);
        }
        file.remove();
    }
    return m_global.get("AgreeGa", false);
}

void GlobalSettingController::setAgreeGa(bool agree)
{
    m_global.set("AgreeGa", agree);
}

QString GlobalSettingController::getUserId()
{
    const std::lock_guard lock(updateMutex);
    const SettingsGroup analytics("", "GA");
    if (analytics.get("userId", "").isEmpty()) analytics.set("userId", QUuid::createUuid().toString());
    return analytics.get("userId", "");
}

void GlobalSettingController::setApStartUp(bool enable)
{
    m_global.set("ApStartUp", enable);
}

void GlobalSettingController::removeCurrentNoiseNotify()
{
    m_global.remove("CurrentNoiseNotify");
}

void GlobalSettingController::removeEnableAiNs()
{
    m_global.remove("EnableAiNs");
}

void GlobalSettingController::removeOpenApTime()
{
    m_global.remove("OpenApStartTime");
    m_global.remove("OpenApEndTime");
}

QString GlobalSettingController::getWebSocketPassword() const
{
    return m_global.getSecret("WebSocketPassword");
}

bool GlobalSettingController::setWebSocketPassword(const QString& password)
{
    return m_global.setSecret("WebSocketPassword", password);
}

QString GlobalSettingController::getVirtualMicId() const
{
    return SettingsGroup().get("VirtualMic", "");
}

void GlobalSettingController::setVirtualMicId(const QString& id)
{
    SettingsGroup().set("VirtualMic", id);
}

int GlobalSettingController::getPluginUpdateDelayMs(const QString& deviceId) const
{
    return FillId::isCopy(deviceId) ? 0 : PLUGIN_UPDATE_DELAY_MS;
}

// ---- Profiles

SettingsGroup GlobalSettingController::profileGroup(const QString& profile) const
{
    return m_global.child(profile.isEmpty() ? getCurrentProfile() : profile);
}

int GlobalSettingController::getCurrentMode(const QString& profile) const
{
    return getIsDualStreamMode(profile) ? 0 : profileGroup(profile).get("CurrentMode", 0);
}

void GlobalSettingController::setCurrentMode(const QString& profile, int mode)
{
    profileGroup(profile).set("CurrentMode", mode);
}

void GlobalSettingController::setCurrentSeletecedAudioDeviceId(const QString& profile,
                                                               const QString& deviceId, bool isDefault)
{
    const SettingsGroup group = profileGroup(profile);
    group.set("CurrentSelectedAudioDeviceId", deviceId);
    group.set("CurrentSelectedAudioIsDefault", isDefault);
}

bool GlobalSettingController::getIsDualStreamMode(const QString& profile) const
{
    return getProfileUiMode(profile) == PROFILE_DUAL;
}

bool GlobalSettingController::getIsVoiceMode(const QString& profile) const
{
    return getProfileUiMode(profile) == PROFILE_VOICE;
}

void GlobalSettingController::setProfileKind(const QString& profile, ProfileUiMode mode)
{
    setProfileUiMode(profile, mode);
    setIsPortraitMode(profile, mode == PROFILE_PORTRAIT);
}

void GlobalSettingController::ensureBuiltInProfiles()
{
    const std::lock_guard lock(updateMutex);
    QStringList profiles;
    for (const char* name : BUILT_IN_PROFILES) {
        setProfileKind(name, ProfileUiMode(profiles.size()));
        profiles << name;
    }
    for (const QString& name : getProfileList())
        if (isFreeProfileName(name, profiles)) profiles << name;
    setProfileList(profiles);
}

bool GlobalSettingController::copyProfile(const QString& from, const QString& to)
{
    VC_TRACE("GlobalSettingController::copyProfile");
    if (!areDistinctProfileNames(from, to)) return false;
    getInstance()->profileGroup(from).copyTo(getInstance()->profileGroup(to));
    return true;
}

bool GlobalSettingController::editProfile(const QString& from, const QString& to)
{
    if (!copyProfile(from, to)) return false;
    getInstance()->deleteProfile(from);
    return true;
}

void GlobalSettingController::deleteProfile(const QString& profile)
{
    VC_TRACE("GlobalSettingController::deleteProfile");
    if (isValidProfileName(profile)) profileGroup(profile).clear();
}

QString GlobalSettingController::getDefaultAudioGraphMicId() const
{
    const SettingsGroup audio = m_global.group("DefaultAudioGraph/Audio");
    for (const QString& id : audio.children()) {
        const SettingsGroup source = audio.child(id);
        if (source.get("SceneChildType", 0) == AUDIO_CAPTURE_DEVICE &&
            !source.get("DeviceName", "").contains("Not To Use", Qt::CaseInsensitive))
            return id;
    }
    return {};
}

int GlobalSettingController::getChildGroupCount(const QString& group, const QString& subGroup) const
{
    return int(m_global.child(group).child(subGroup).children().size());
}

QStringList GlobalSettingController::getStreamVideoFormatAv1IdList() const
{
    QStringList ids = getVerticalProfileList(false);
    if (getIsDualStreamMode(getCurrentProfile())) ids += getVerticalProfileList(true);
    ids.removeIf([this](const QString& id) {
        const StreamProfileInfo2 target = getStreamProfileInfo2(id);
        return !target.enable || codecOf(target.encoder) != VideoCodec::AV1;
    });
    return ids;
}

// ---- Avatar hotkeys

int GlobalSettingController::getHotkeyVTuberModelKey(const QString& model) const
{
    return avatarHotkeys("HotkeyVTuberModelKey").get(model.toStdString(), int(Qt::Key_unknown));
}

int GlobalSettingController::getHotkeyVTuberModelModifiers(const QString& model) const
{
    return avatarHotkeys("HotkeyVTuberModelModifiers").get(model.toStdString(), 0);
}

int GlobalSettingController::getHotkeyVTuberActionKey(const QString& action) const
{
    return avatarHotkeys("HotkeyVTuberActionKey").get(action.toStdString(), int(Qt::Key_unknown));
}

int GlobalSettingController::getHotkeyVTuberActionModifiers(const QString& action) const
{
    return avatarHotkeys("HotkeyVTuberActionModifiers").get(action.toStdString(), 0);
}

int GlobalSettingController::getHotkeyVTuberFacialExpressionKey(const QString& model,
                                                                const QString& expression) const
{
    // These default to the keys 1 to 6.
    static const QStringList standard = {"Neutral", "Joy", "Angry", "Sorrow", "Fun", "Surprised"};
    if (expression.isEmpty()) return Qt::Key_unknown;
    const int index = int(standard.indexOf(expression));
    return avatarHotkeys("HotkeyVTuberFacialExpressionKey")
        .child(model)
        .get(expression.toStdString(), index < 0 ? int(Qt::Key_unknown) : Qt::Key_1 + index);
}

int GlobalSettingController::getHotkeyVTuberFacialExpressionModifiers(const QString& model,
                                                                      const QString& expression) const
{
    return avatarHotkeys("HotkeyVTuberFacialExpressionModifiers")
        .child(model)
        .get(expression.toStdString(), 0);
}

QStringList GlobalSettingController::getHotkeyVTuberAllModelName() const
{
    return avatarHotkeys("HotkeyVTuberModelKey").keys();
}

QStringList GlobalSettingController::getHotkeyVTuberAllActionName() const
{
    return avatarHotkeys("HotkeyVTuberActionKey").keys();
}

QStringList GlobalSettingController::getHotkeyVTuberAllFacialExpressionName(const QString& model) const
{
    const SettingsGroup models = avatarHotkeys("HotkeyVTuberFacialExpressionKey");
    return models.children().contains(model) ? models.child(model).keys() : QStringList();
}

// ---- Notifications and downloads

void GlobalSettingController::addMessageForBalloon(const MESSAGE_INFO& message, bool showToday)
{
    const std::lock_guard lock(updateMutex);
    const auto recordChoice = [showToday](const SettingsGroup& entry) {
        entry.set("ShowPopupsMessageToday", showToday);
        entry.set("ShowPopupsMessageTime", QDateTime::currentDateTime().toString(Qt::TextDate));
    };
    for (const SettingsGroup& entry : balloonEntries(m_global))
        if (isEntryOf(entry, message)) return recordChoice(entry);

    const int number = m_global.get("BalloomMessageFinalIndex", 0) + 1;
    const SettingsGroup entry =
        m_global.child(QString::number(number).rightJustified(BALLOON_NAME_DIGITS, '0'));
    entry.set("Type", message.messageType);
    entry.set("Version", message.versionText);
    entry.set("DeviceId", message.deviceId);
    recordChoice(entry);
    m_global.set("BalloomMessageFinalIndex", number);
}

QList<MESSAGE_INFO> GlobalSettingController::getMessageForBalloon() const
{
    QList<MESSAGE_INFO> messages;
    for (const SettingsGroup& entry : balloonEntries(m_global))
        messages.append({
            .messageType = entry.get("Type", 0),
            .versionText = entry.get("Version", ""),
            .deviceId = entry.get("DeviceId", ""),
            .showPopupsToday = entry.get("ShowPopupsMessageToday", false),
            .showPopupsTime = QDateTime::fromString(entry.get("ShowPopupsMessageTime", ""), Qt::TextDate),
        });
    return messages;
}

QStringList GlobalSettingController::getAllDeviceNameInHistory() const
{
    return SettingsGroup("History").children();
}

void GlobalSettingController::getDownloadHistory(const QString& deviceName, QString& productName,
                                                 QString& date, QString& type, QString& url,
                                                 QString& targetFolder) const
{
    const SettingsGroup entry = SettingsGroup("History").child(deviceName);
    productName = entry.get("deviceProductName", "");
    date = entry.get("date", "0");
    type = entry.get("type", "WebCam");
    url = entry.get("url", "");
    targetFolder = entry.get("lastTargetFolder", "");
}

void GlobalSettingController::setDownloadHistory(const QString& deviceName, const QString& productName,
                                                 const QString& date, const QString& type, const QString& url,
                                                 const QString& targetFolder)
{
    const SettingsGroup entry = SettingsGroup("History").child(deviceName);
    entry.set("deviceProductName", productName);
    entry.set("date", date);
    entry.set("type", type);
    entry.set("url", url);
    entry.set("lastTargetFolder", targetFolder);
}

bool GlobalSettingController::getRemoveModuleList(QMap<QString, QString>& folders) const
{
    const SettingsGroup modules = m_global.group("RemoveModule");
    for (const QString& name : modules.keys())
        if (const QString folder = modules.get(name.toStdString(), ""); !folder.isEmpty())
            folders[name] = folder;
    return true;
}

bool GlobalSettingController::removeRemoveModuleList()
{
    m_global.remove("RemoveModule");
    return true;
}
