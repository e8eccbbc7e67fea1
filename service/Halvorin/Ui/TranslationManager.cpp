#include "service/Halvorin/Ui/TranslationManager.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QCoreApplication>
#include <QFile>
#include <QLibraryInfo>
#include <QLocale>

namespace {

// The service's language codes and their text tables.
constexpr std::pair<const char*, const char*> languages[] = {
    {"zh_TW", "zh_TW"}, {"zh_CN", "zh_CN"}, {"es", "es_ES"}, {"fr", "fr_FR"}, {"de", "de_DE"},
    {"en", "en_US"},    {"th", "th_TH"},    {"ru", "ru_RU"}, {"ja", "ja_JP"}, {"ko", "ko_KR"},
};

// Empty if the language is not built in.
QString builtInTable(const QString& language)
{
    for (const auto& [code, table] : languages)
        if (language == code && Texts::hasLanguage(table)) return table;
    return {};
}

QString externalFile(const QString& prefix, const QString& language)
{
    return QCoreApplication::applicationDirPath() + "/i18n/" + prefix + language + ".qm";
}

QString resolveFallback(const QString& language)
{
    for (const QString& code : {language, language.section(language.contains('_') ? '_' : '-', 0, 0)})
        if (QFile::exists(externalFile("lang_", code)) || !builtInTable(code).isEmpty()) return code;
    qWarning() << "[TranslationManager] No translation file found for" << language;
    return "en";
}

} // namespace

TranslationManager& TranslationManager::instance()
{
    static TranslationManager manager;
    return manager;
}

bool TranslationManager::loadLanguage(const QString& code)
{
    const QString language = code.isEmpty() ? QLocale::system().name() : code;
    qInfo() << "[TranslationManager] Attempting to load language:" << language;
    QCoreApplication::removeTranslator(&m_appTranslator);
    QCoreApplication::removeTranslator(&m_qtTranslator);

    const QString chosen = resolveFallback(language);
    const QString table = builtInTable(chosen);
    Texts::setLanguage(table.isEmpty() ? "en_US" : table);
    Look::setFontsFor(Texts::language());
    loadQtTexts(language);

    const QString file = externalFile("lang_", chosen);
    const bool external = QFile::exists(file);
    if (external && !(m_appTranslator.load(file) && QCoreApplication::installTranslator(&m_appTranslator))) {
        qWarning() << "[TranslationManager] Cannot load" << file;
        return false;
    }
    qInfo() << "[TranslationManager] Successfully loaded translation:" << (external ? file : chosen);
    return true;
}

void TranslationManager::loadQtTexts(const QString& language)
{
    const QString file = externalFile("qtbase_", language);
    if (QFile::exists(file) && m_qtTranslator.load(file))
        qInfo() << "[TranslationManager] Loaded external Qt base translation:" << file;
    else if (!m_qtTranslator.load("qtbase_" + language, QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        return;
    QCoreApplication::installTranslator(&m_qtTranslator);
}

QStringList TranslationManager::availableLanguages()
{
    QStringList codes;
    for (const auto& [code, table] : languages)
        if (Texts::hasLanguage(table)) codes << code;
    return codes;
}
