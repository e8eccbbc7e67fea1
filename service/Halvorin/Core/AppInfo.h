#pragma once
#include <QString>

// A program that a phone may start.
struct AppInfo {
    QString id;
    QString name;
    QString path;       // of the executable
    QString arguments;  // split by QProcess::splitCommand when the program is started
    QString iconBase64; // a PNG, or empty
    bool isManual = false;
    QString workingDirectory; // of menu entries; empty means the folder of the executable

    bool operator==(const AppInfo&) const = default;
};
