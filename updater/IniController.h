// Reads the settings of the update tool from Resource/<product folder>/<sub folder>/UpdateIni in the program
// folder. The comments in that file explain them. Missing ones have the defaults below.
#pragma once
#include <QSettings>

class IniController {
public:
    explicit IniController(const QString& productFolder, const QString& subFolder);

private:
    QString text(const char* key, const char* otherwise = "") const;

    const QSettings m_file;

public:
    const QString toApCheckResult = text("Key_ToApCheckResult", "VistrelleApCheckResult");
    const QString fromApCommand = text("Key_FromApCommand", "VistrelleApCommand");
    const QString installerState = text("Key_FromInstallerUpdateState", "VistrelleInstallerUpdateState");
    const QString installerProgress =
        text("Key_FromInstallerUpdateProgress", "VistrelleInstallerUpdateProgress");
    const QString installerText =
        text("Key_FromInstallerInstallProgressText", "VistrelleInstallerInstallText");

    const QString productName = text("Setting_ProductName", "Quorvane Vistrelle 4");
    const QString silentInstallCommand = text("Setting_SilentInstallCommand", "s");
    const QString afterUnZipInstallerPath = text("Setting_AfterUnZipInstallerPath", "./");
    const QString installerExtension = text("Setting_InstallerExtension", "exe");

    const QString defaultProductId = text("Setting_DefaultProductId", "36");
    const QString defaultActivationId = text("Setting_DefaultActivationId", "71");
    const QString defaultVersion = text("Setting_DefaultVersion", "1.0.0.0");
    const QString defaultCulture = text("Setting_DefaultCulture", "en");

    // Empty unless the test mode is on.
    const QString testInstaller = m_file.value("Windows/Setting_IsTestMode").toBool()
                                      ? text("Setting_ForTestInstallerPath")
                                      : QString();
};
