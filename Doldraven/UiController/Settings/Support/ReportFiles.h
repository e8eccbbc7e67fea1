// Collects the files that go with a problem report: logs, settings, the list of installed software and, if
// the user wants it, a description of the computer. All functions block, so they belong on a worker thread; a
// stop request ends the tools that they run.
//
//   ReportFiles::createSystemInfo(stop);
//   const QByteArray zip = ReportFiles::pack(true, stop);
#pragma once
#include <QByteArray>
#include <QString>
#include <stop_token>

namespace ReportFiles {

// Writes "Dxdiag.txt" and "UsbTreeView.txt" into the log folder.
void createSystemInfo(const std::stop_token& stop);

// Copies all files into a folder. Files of the same name are kept side by side.
void copyDebugInfo(const QString& folder, bool withSystemInfo, const std::stop_token& stop);

// The same files as a zip file; empty if it cannot be made.
QByteArray pack(bool withSystemInfo, const std::stop_token& stop);

// Replaces the folder in which the user can look at the files. Returns its path.
QString fillSaveFolder(const std::stop_token& stop);
// Removes that folder and what createSystemInfo() wrote.
void removeGeneratedFiles();

} // namespace ReportFiles
