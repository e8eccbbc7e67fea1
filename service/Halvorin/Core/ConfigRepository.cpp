#include "service/Halvorin/Core/ConfigRepository.h"
#include "platform/secrets/secrets.h"
#include "service/Halvorin/Core/Identity.h"
#include "web/admission/Admission.h"

namespace {

constexpr char passwordKey[] = "app_password";

vc::settings::Store& store()
{
    return vc::settings::store(Identity::application);
}

bool flush()
{
    if (store().flush()) return true;
    qWarning("[ConfigRepository] The settings could not be saved.");
    return false;
}

QString readText(const char* key, const char* otherwise)
{
    return QString::fromStdString(store().get(key, otherwise));
}

void write(const char* key, const auto& value)
{
    store().set(key, value);
    flush();
}

} // namespace

ConfigRepository& ConfigRepository::instance()
{
    static ConfigRepository repository;
    return repository;
}

bool ConfigRepository::isSaved()
{
    const std::lock_guard lock(m_passwordMutex);
    return m_unsavedPassword.isEmpty() && flush();
}

bool ConfigRepository::takeRestored()
{
    return store().takeRestored();
}

QString ConfigRepository::getAppPassword()
{
    const std::lock_guard lock(m_passwordMutex);
    if (!m_unsavedPassword.isEmpty()) return m_unsavedPassword;
    QString password = QString::fromStdString(vc::secrets::get(store(), passwordKey));
    if (password.isEmpty()) {
        if (!readText(passwordKey, "").isEmpty())
            qWarning("[ConfigRepository] The password cannot be read. Phones must be paired again.");
        password = Admission::randomPassword();
        storePassword(password);
    }
    return password;
}

void ConfigRepository::setAppPassword(const QString& password)
{
    const std::lock_guard lock(m_passwordMutex);
    storePassword(password);
}

void ConfigRepository::storePassword(const QString& password)
{
    if (!vc::secrets::set(store(), passwordKey, password.toStdString())) {
        qWarning("[ConfigRepository] The password could not be encrypted and is not saved.");
        m_unsavedPassword = password;
        return;
    }
    m_unsavedPassword.clear();
    flush();
}

// clang-format off
QString ConfigRepository::getAppLanguage() const { return readText("app_language", "default"); }
QString ConfigRepository::getServerPort() const { return readText("server_port", "12345"); }
bool ConfigRepository::isPasswordEnabled() const { return store().get("password_enabled", true); }
bool ConfigRepository::isDevMode() const { return store().get("dev_mode", false); }
bool ConfigRepository::isMockFeatureEnabled() const { return store().get("enable_mock_feature", isDevMode()); }
bool ConfigRepository::isShowDevConsole() const { return store().get("show_dev_console", isMockFeatureEnabled()); }
bool ConfigRepository::isFirstLaunch() const { return store().get("first_launch", true); }
bool ConfigRepository::isBlackboxEnabled() const { return store().get("enable_blackbox", false); }
bool ConfigRepository::isExitOnClose() const { return store().get("exit_on_close", false); }
bool ConfigRepository::isShowMainWindow() const { return store().get("show_main_window", false); }
bool ConfigRepository::isShowMockWindow() const { return store().get("show_mock_window", false); }

void ConfigRepository::setAppLanguage(const QString& language) { write("app_language", language.toStdString()); }
void ConfigRepository::setServerPort(const QString& port) { write("server_port", port.toStdString()); }
void ConfigRepository::setPasswordEnabled(bool enabled) { write("password_enabled", enabled); }
void ConfigRepository::setShowDevConsole(bool show) { write("show_dev_console", show); }
void ConfigRepository::setFirstLaunch(bool first) { write("first_launch", first); }
void ConfigRepository::setBlackboxEnabled(bool enabled) { write("enable_blackbox", enabled); }
void ConfigRepository::setExitOnClose(bool exit) { write("exit_on_close", exit); }
void ConfigRepository::setShowMainWindow(bool show) { write("show_main_window", show); }
// clang-format on
