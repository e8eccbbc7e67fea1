// The kinds of profile, the built-in profiles, and the rule for profile names.
#pragma once
#include <QStringList>
#include <array>

// Stored as "ProfileUiMode". Also the row in the new-profile wizard and the id of the mode button.
enum ProfileUiMode { PROFILE_LANDSCAPE = 0, PROFILE_PORTRAIT = 1, PROFILE_DUAL = 2, PROFILE_VOICE = 3 };

// The built-in profile of each ProfileUiMode. The names are text ids.
inline constexpr std::array<const char*, 4> BUILT_IN_PROFILES = {"LAB_COMPUTER_LIVE", "LAB_MOBILE_LIVE",
                                                                 "LAB_DUAL_MODE", "LAB_VOICE_MODE"};

// The ProfileUiMode of a built-in profile, or -1 for any other name.
int builtInProfileMode(const QString& name);

// False for a blank name and for the names of the store's own groups, which lie beside the profiles.
bool isValidProfileName(const QString& name);

// Whether a new profile may take this name. Letter case is ignored, as it is in the store.
bool isFreeProfileName(const QString& name, const QStringList& existing);

// Whether settings may be copied or moved from one name to the other.
bool areDistinctProfileNames(const QString& from, const QString& to);
