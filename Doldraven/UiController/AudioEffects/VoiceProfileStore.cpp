#include "Doldraven/UiController/AudioEffects/VoiceProfileStore.h"
#include "platform/products/special.h"
#include "ui/Texts.h"

namespace {

constexpr int LastProfile = 9999;

bool isSpecialMic(const SettingsGroup& source)
{
    return is(vc::products::Special::voicePresets, source.get("DevicePath", "").toStdString()) ||
           source.get("DeviceName", "").contains("Castelle MIC 195");
}

// Empty for the neutral base.
QString nameOfBase(const QString& configType)
{
    if (configType == VoiceProfileStore::Man) return uiText("LAB_MAN");
    return configType == VoiceProfileStore::Woman ? uiText("LAB_WOMAN") : QString();
}

} // namespace

VoiceProfileStore::VoiceProfileStore(const SettingsGroup& source)
    : m_profiles(source.group("AudioConfig")), m_isSpecialMic(isSpecialMic(source))
{
    for (const QString& type : builtInTypes())
        writeProfile(type.toInt(), {type == Neutral ? uiText("LAB_CUSTOM") : nameOfBase(type), type});
}

QString VoiceProfileStore::idOf(int number)
{
    return QStringLiteral("%1").arg(number, 4, 10, QChar('0'));
}

QVariantMap VoiceProfileStore::getDefaultAudioConfigAllParameters(const QString& configType)
{
    // The types of the values matter: they are stored as they stand.
    static const struct {
        const char* key;
        QVariant man, woman, neutral; // invalid where the set lacks the key
    } rows[] = {
        {"DiracIndex", 0, 1, 0},
        {"EqIndex", 1, 1, 0},
        {"DeEsserOnOff", 1, 1, 0},
        {"DeEsserThreshold", -20, -20, -20},
        {"DeEsserFreq", 3500, 3500, 3500},
        {"DeEsserRange", -16, -16, -16},
        {"NoiseGateOnOff", true, true, false},
        {"NoiseGateThreshold", -35, -35, -40},
        {"NoiseGateRange", -30, -30, -30},
        {"NoiseGateRatio", 4, 4, 4},
        {"NoiseGateAttack", 1.0, 1.0, 1.0},
        {"NoiseGateRelease", 500, 500, 500},
        {"NvidiaSuppressLevel", {}, {}, 100},
        {"NoiseRemovalType", 0, 0, 0},
        {"NoiseRemovalEnable", true, true, false},
        {"EchoCancellationEnable", false, false, false},
        {"ReverbOnOff", false, false, false},
        {"RoomSize", {}, {}, 50},
        {"Damp", {}, {}, 20},
        {"Wet", {}, {}, 50},
        {"Dry", {}, {}, 50},
        {"CompressorOnOff", false, false, false},
        {"CompressorThreshold", {}, {}, -24},
        {"CompressorAttack", {}, {}, 1},
        {"CompressorRelease", {}, {}, 200},
        {"CompressorOutput", {}, {}, 7},
        {"EffectOnOff", true, true, false},
        {"EffectPitch", 0, 0, 0},
        {"EffectAmplify", 50, 50, 0},
        {"ChangerIndex", 0, 0, 0},
    };
    QVariantMap parameters;
    for (const auto& row : rows) {
        const QVariant& value = configType == Man ? row.man : configType == Woman ? row.woman : row.neutral;
        if (value.isValid()) parameters.insert(row.key, value);
    }
    return parameters;
}

QStringList VoiceProfileStore::builtInTypes() const
{
    return m_isSpecialMic ? QStringList{Neutral, Man, Woman} : QStringList{Neutral};
}

QMap<int, VoiceProfileStore::Profile> VoiceProfileStore::loadProfileList() const
{
    QMap<int, Profile> profiles{{0, {uiText("LAB_CUSTOM"), Neutral}}};
    for (const QString& id : m_profiles.children()) {
        const SettingsGroup stored = m_profiles.child(id);
        profiles.insert(id.toInt(), {stored.get("ProfileName", ""), stored.get("ConfigType", "")});
    }
    return profiles;
}

void VoiceProfileStore::writeProfile(int number, const Profile& profile) const
{
    const SettingsGroup stored = m_profiles.child(idOf(number));
    stored.set("ProfileName", profile.name);
    stored.set("ConfigType", profile.configType);
}

void VoiceProfileStore::renameProfile(int number, const QString& name) const
{
    if (loadProfileList().contains(number)) m_profiles.child(idOf(number)).set("ProfileName", name);
}

void VoiceProfileStore::removeProfile(int number) const
{
    m_profiles.remove(idOf(number).toStdString());
}

void VoiceProfileStore::writeCurrentProfile(int number) const
{
    m_profiles.set("CurrentProfile", number);
}

std::optional<int> VoiceProfileStore::nextProfileNumber() const
{
    const QMap<int, Profile> profiles = loadProfileList();
    if (profiles.lastKey() < LastProfile) return std::max(profiles.lastKey() + 1, FirstUserProfile);
    for (int number = FirstUserProfile; number < LastProfile; ++number)
        if (!profiles.contains(number)) return number;
    return std::nullopt;
}

QString VoiceProfileStore::nextProfileName(const QString& configType) const
{
    const QString custom = uiText("LAB_CUSTOM");
    const QStringList parts = loadProfileList().last().name.split(custom);
    const qint64 previous = parts.size() > 1 ? parts.last().toInt() : 0;
    return nameOfBase(configType) + custom + QString::number(previous + 1);
}
