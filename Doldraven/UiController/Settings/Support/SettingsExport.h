// Writes the application's settings as text for a problem report, without secrets: stream keys and servers,
// tokens, passwords and account data are blank. Any thread may call.
#pragma once
#include <QByteArray>

// In the format of a Windows registry file, which the support tools read.
QByteArray exportAppSettings();
