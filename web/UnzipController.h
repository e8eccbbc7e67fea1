// Packs folders into zip files and unpacks zip files. Thread-safe; both calls block until they are done.
//
//   if (!UnzipController::extractArchive(package, folder, true)) …
#pragma once
#include "platform/api.h"
#include <QString>
#include <stop_token>

class VC_API UnzipController {
public:
    // Packs all files below a folder, under their paths relative to it. Replaces an existing zip file.
    [[nodiscard]] static bool compressDir(const QString& folder, const QString& zipFile);

    // Unpacks into `destination`, or into a folder in it that is named like the archive up to its first dot,
    // and replaces existing files. Returns false if anything is missing afterwards. A file that cannot be
    // unpacked whole is not written, and none is written outside of the folder; the others are still
    // unpacked. A stop request ends the call early and keeps the files that are complete.
    [[nodiscard]] static bool extractArchive(const QString& archive, const QString& destination,
                                             bool intoSubfolder, const std::stop_token& stop = {});
};
