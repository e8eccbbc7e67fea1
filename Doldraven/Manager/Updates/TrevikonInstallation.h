// Finds the companion program Trevikon. Its installer registers it in the settings of the user, in the file
// "Tesslymark.conf" beside ours: ApplicationPath is its folder, ApplicationName its file name.
#pragma once
#include <QString>

// Returns false if the program is not installed; `version` is what was registered all the same.
[[nodiscard]] bool isInstallTrevikon(QString& path, QString& version);
