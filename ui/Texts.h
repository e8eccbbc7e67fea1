// Translates the texts that users see. Each has an id "LAB_…" and a row in a file `texts.tsv` beside the code
// that uses it: the id, a tab, the English text ("\n" is a line break). The build collects all of these
// files. The other languages have one file each, such as `ui/languages/texts.de_DE.tsv`. Names of products
// are not in it: what it lacks falls back to English. Placeholders may change places, but links ("{support}")
// keep their order.
//
//   uiText("LAB_OK")                       anywhere; tr("LAB_OK") and ids in .ui forms work as well
//   Texts::bind(label, "LAB_OK");          sets the text now and again whenever the language changes
//
// Ids are global: the translation context does not matter. An unknown id is returned unchanged.
// Halvorin's ids begin with "DESKTOP_".
// Lookups are thread-safe; everything else belongs to the GUI thread.
#pragma once
#include "platform/api.h"
#include <QString>
#include <functional>

class QObject;

VC_API QString uiText(const char* id);
VC_API QString uiText(const QString& id);
VC_API QString clockText(qint64 seconds); // "01:02:03"

namespace Texts {

// Installs the texts of a language such as "de_DE" on the application, which retranslates all widgets.
VC_API void setLanguage(const QString& language);
VC_API QString language();
VC_API QString languageTag(); // the same as web services write it, such as "de-DE"
// Whether there is a table for this language, which may still be empty.
VC_API bool hasLanguage(const QString& language);

// Keeps the "text" property of a label, button or action translated. Binding again replaces the id.
VC_API void bind(QObject* target, const QString& id);
// The same for the tool tip and, on widgets, the accessible name.
VC_API void bindToolTip(QObject* target, const QString& id);
// Calls `retranslate` now and after every change of language, as long as `owner` exists.
VC_API void onLanguageChange(QObject* owner, std::function<void()> retranslate);

} // namespace Texts
