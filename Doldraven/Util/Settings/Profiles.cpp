#include "Doldraven/Util/Settings/Profiles.h"

#include <QRegularExpression>

int builtInProfileMode(const QString& name)
{
    for (int mode = 0; mode < int(BUILT_IN_PROFILES.size()); ++mode)
        if (name == QLatin1String(BUILT_IN_PROFILES[mode])) return mode;
    return -1;
}

bool isValidProfileName(const QString& name)
{
    // Every fixed group directly below "Global" belongs here. The numbers are the balloon entries.
    static const QRegularExpression reserved(
        QRegularExpression::anchoredPattern(
            "RecordProfile|StreamProfile|DefaultAudioGraph|RemoveModule|Vrr|\\d{5,}"),
        QRegularExpression::CaseInsensitiveOption);
    return !name.trimmed().isEmpty() && !reserved.match(name).hasMatch();
}

bool isFreeProfileName(const QString& name, const QStringList& existing)
{
    return isValidProfileName(name) && !existing.contains(name, Qt::CaseInsensitive);
}

bool areDistinctProfileNames(const QString& from, const QString& to)
{
    return isValidProfileName(from) && isFreeProfileName(to, {from});
}
