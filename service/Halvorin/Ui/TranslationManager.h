// Chooses the service's language, once at start-up. GUI thread only.
//
// The built-in texts are the tables of ui/Texts.h. A Qt translation file "i18n/lang_<code>.qm" beside the
// program takes precedence, with the class names as contexts; "i18n/qtbase_<code>.qm" does so for Qt's own.
#pragma once
#include <QStringList>
#include <QTranslator>

class TranslationManager {
public:
    static TranslationManager& instance();

    // An empty code means the system language. "de_AT" falls back to "de" and then to English. Returns false
    // if a translation file exists but is unreadable; the built-in texts are used then.
    bool loadLanguage(const QString& code);
    // The codes of the built-in languages.
    static QStringList availableLanguages();

private:
    TranslationManager() = default;
    void loadQtTexts(const QString& language);

    QTranslator m_appTranslator;
    QTranslator m_qtTranslator;
};
