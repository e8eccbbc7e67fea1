// Gives all windows their look: style sheet, palette, icons and fonts. GUI thread only.
//
//   Look::apply();                              once, after the QApplication is created
//   Look::setClass(button, "redBtn");           selects the rules for [cssClass="redBtn"]
//   button->setIcon(Look::icon("ic_add"));
//   painter.fillRect(area, Look::color("ok"));
//
// The sheet is ui/resources/vireocast.qss followed by every file `style.qss` in the source tree. An icon is a
// row in ui/resources/icons.tsv or in any other `icons.tsv`; the build generates its files.
#pragma once
#include "platform/api.h"
#include <QColor>
#include <QIcon>
#include <QVariant>

class QWidget;

namespace Look {

// Sets the base style, the palette, the default font and the style sheet on the application, and how it takes
// clicks (Clicks.h).
VC_API void apply();

// The sheet of a skin with the text-size rules. A file "allStyle.qss" in the working folder, or in its
// sub-folder "release", replaces the built-in sheet.
VC_API QString styleSheet(const QString& skin = QStringLiteral("Skin00"));
// The rules for the property DefaultTextSize ("txt10" to "txt24" in steps of 2, and "txt32").
VC_API QString fontSizeStyleSheet();

// Sets a property that the sheet selects on and restyles the widget, unless the value is unchanged.
VC_API void setStyleProperty(QWidget* widget, const char* name, const QVariant& value);
VC_API void setClass(QWidget* widget, const QString& cssClass);

// A colour of the palette at the top of the sheet, by name: "panel", "text-quiet", "chosen", "on-air", …
VC_API QColor color(const char* name);

// An icon by its base name ("ic_add"), with the disabled and checked variants that exist for it.
VC_API QIcon icon(const QString& name);
// The resource path of one file, for example iconPath("ic_add_n").
VC_API QString iconPath(const QString& file);

// Sets the application font to the families that suit a language, registering bundled fonts as needed.
VC_API void setFontsFor(const QString& language);

} // namespace Look
