// Stores the service's settings in $XDG_CONFIG_HOME/Quorvane/Halvorin.conf.
//
//   ConfigRepository::instance().setServerPort("4455");
//
// Any thread may call. A setter has written the file when it returns, unless that is impossible.
#pragma once
#include <QString>
#include <mutex>

class ConfigRepository {
public:
    static ConfigRepository& instance();

    // Whether the file holds all changes. Those that it lacks last until the service ends.
    bool isSaved();
    // Whether the file was damaged and a copy is used; true once.
    bool takeRestored();

    QString getAppLanguage() const; // "default" means the system language
    void setAppLanguage(const QString& language);

    // Never empty: when no password is stored, or its key is lost, a random one is generated.
    QString getAppPassword();
    // Stored encrypted.
    void setAppPassword(const QString& password);
    bool isPasswordEnabled() const;
    void setPasswordEnabled(bool enabled);

    QString getServerPort() const;
    void setServerPort(const QString& port);

    // Each of these three is the default of the next.
    bool isDevMode() const;
    bool isMockFeatureEnabled() const;
    bool isShowDevConsole() const;
    void setShowDevConsole(bool show);

    bool isFirstLaunch() const;
    void setFirstLaunch(bool first);
    bool isBlackboxEnabled() const; // whether the service log takes debug lines
    void setBlackboxEnabled(bool enabled);
    bool isExitOnClose() const;
    void setExitOnClose(bool exit);
    bool isShowMainWindow() const;
    void setShowMainWindow(bool show);
    bool isShowMockWindow() const;

private:
    ConfigRepository() = default;
    void storePassword(const QString& password);

    std::mutex m_passwordMutex;
    QString m_unsavedPassword; // set only while the password cannot be encrypted
};
