// Names that the whole application shares.
#pragma once
#include <QMap>
#include <QString>

inline const QString PRODUCT_DISPLAY_NAME = QStringLiteral("Quorvane Vireocast");
inline const QString PRODUCT_SHORT_NAME = QStringLiteral("Vireocast");

// Shown in place of the device's own name for the system's default output.
inline const QString DEFAULT_AUDIO_OUTPUT_NAME = QStringLiteral("Default Audio Output");

// English country names by lower-case ISO 3166-1 alpha-2 code.
extern const QMap<QString, QString> COUNTRY_NAMES;

// The user's Videos folder, where files go by default. It may not exist.
QString videosFolder();
