// The voice profiles of one audio source: a numbered list of names and base types. The values of a profile
// are stored by the plug-ins, each below its own group. Profile 0 is the user's; 1 and 2 are the presets of
// the UQ195 microphone and stay reserved on other sources.
//
//     <source>/AudioConfig/<0000>/ProfileName, ConfigType
#pragma once
#include "ui/SettingsGroup.h"
#include <QMap>
#include <QVariantMap>
#include <optional>

class VoiceProfileStore {
public:
    static inline const QString Neutral = QStringLiteral("0000");
    static inline const QString Man = QStringLiteral("0001");
    static inline const QString Woman = QStringLiteral("0002");
    static constexpr int FirstUserProfile = 3;

    struct Profile {
        QString name;
        QString configType;
    };

    // Writes the built-in profiles, with their names in the current language.
    explicit VoiceProfileStore(const SettingsGroup& source);

    static QString idOf(int number); // "0003"
    // By property name. Any type but Man and Woman gives the neutral set.
    static QVariantMap getDefaultAudioConfigAllParameters(const QString& configType);

    // The types of the built-in profiles, which are also their ids.
    QStringList builtInTypes() const;
    QMap<int, Profile> loadProfileList() const;
    void writeProfile(int number, const Profile& profile) const;
    void renameProfile(int number, const QString& name) const; // does nothing for an unknown number
    void removeProfile(int number) const;
    void writeCurrentProfile(int number) const;

    // Nothing when all numbers are taken.
    std::optional<int> nextProfileNumber() const;
    // "Custom4" after "Custom3", or "ManCustom4" for the base Man.
    QString nextProfileName(const QString& configType) const;

private:
    SettingsGroup m_profiles;
    bool m_isSpecialMic;
};
