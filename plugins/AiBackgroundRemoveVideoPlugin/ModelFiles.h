// The files that background removal may download, and where they go. The built-in engine needs none; the
// folder also holds the pictures of the background.
#pragma once
#include "Doldraven/Interface/DownloadDetail.h"

namespace ModelFiles {

inline constexpr char Name[] = "QvxAiBackgroundRemove";

// The folder for everything that effects download; it is created if it is missing.
QString targetPath();

// Reads a JSON object that describes one download in each member, by the names of DownloadDetail's fields. In
// its paths, "AI_MODEL_NAME" stands for Name, "strRoot" for `target` and "strFolder" for Name in `target`. A
// Chinese user gets the address "urlSource_cn" if there is one. An unreadable file is logged.
QMap<QString, DownloadDetail> read(const QString& file, const QString& target, const QString& language);

} // namespace ModelFiles
