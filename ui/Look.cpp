#include "ui/Look.h"
#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include "ui/Clicks.h"
#include "ui/PopupFixers.h"
#include <QAbstractButton>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QDir>
#include <QFile>
#include <QFontDatabase>
#include <QLineEdit>
#include <QRegularExpression>
#include <QStyle>
#include <QWidget>
#include <mutex>

namespace {

const char defaultSizeRule[] = "QWidget{ font-size:16px; }";

QString textSizeRules()
{
    QString rules;
    for (const int size : {10, 12, 14, 16, 18, 20, 22, 24, 32})
        rules += QString("QWidget[DefaultTextSize=\"txt%1\"] { font-size:%1px; }").arg(size);
    return rules;
}

QString readText(const QString& path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly | QIODevice::Text) ? QString::fromUtf8(file.readAll()) : QString();
}

QHash<QByteArray, QColor> readPalette()
{
    QHash<QByteArray, QColor> colors;
    const QString sheet = readText(":/Resource/Skin00/allStyle.qss");
    const QRegularExpression row("^ +([a-z-]+) +(#[0-9A-F]{6}) ", QRegularExpression::MultilineOption);
    for (const QRegularExpressionMatch& match : row.globalMatch(sheet))
        colors.insert(match.captured(1).toUtf8(), QColor(match.captured(2)));
    return colors;
}

// For what the sheet does not reach: links, placeholders and Qt's own dialogs.
QPalette darkPalette()
{
    constexpr std::pair<QPalette::ColorRole, const char*> roles[] = {
        {QPalette::WindowText, "text"},      {QPalette::Text, "text"},
        {QPalette::ButtonText, "text"},      {QPalette::Base, "ground"},
        {QPalette::AlternateBase, "row"},    {QPalette::Highlight, "control-down"},
        {QPalette::HighlightedText, "text"}, {QPalette::Link, "chosen"},
        {QPalette::LinkVisited, "chosen"},   {QPalette::ToolTipBase, "row"},
        {QPalette::ToolTipText, "text"},     {QPalette::PlaceholderText, "text-off"},
    };
    QPalette palette(Look::color("control"), Look::color("panel"));
    for (const auto& [role, name] : roles) palette.setColor(role, Look::color(name));
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, Look::color("text-off"));
    return palette;
}

// All of them at the start: texts in scenes use them too, and must look the same each time.
void registerBundledFonts()
{
    const QDir folder(QString::fromStdString(vc::paths::program() / "fonts"));
    for (const QFileInfo& font : folder.entryInfoList(QDir::Files))
        if (QFontDatabase::addApplicationFont(font.filePath()) < 0)
            UI_LOG(Warning) << "Cannot register the font" << font.fileName();
}

QStringList familiesFor(const QString& language)
{
    if (language.contains("jp", Qt::CaseInsensitive)) return {"Noto Sans JP"};
    // The first family draws what both have, such as the comma, which differs in its place.
    if (language.contains("cn", Qt::CaseInsensitive)) return {"Noto Sans SC", "Noto Sans TC"};
    if (language.contains("tw", Qt::CaseInsensitive)) return {"Noto Sans TC", "Arial"};
    QStringList families{"Microsoft JhengHei", "微軟正黑體", "Noto Sans"};
    if (language.contains("kr", Qt::CaseInsensitive)) families << "Noto Sans KR";
    if (language.contains("th", Qt::CaseInsensitive)) families << "Noto Sans Thai";
    return families << "Arial";
}

// Draws Qt's own dialogs with the icons of the program, and lets a typed value count before a button acts:
// most buttons leave the focus where it is when they are clicked, and a field ends its input when it loses
// the focus.
class AppStyle : public clickPositionSliderStyle {
public:
    using clickPositionSliderStyle::clickPositionSliderStyle;

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* returnData) const override
    {
        if (hint == SH_UnderlineShortcut) return false; // no other dialog has them
        return clickPositionSliderStyle::styleHint(hint, option, widget, returnData);
    }

    QIcon standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const override
    {
        static constexpr std::pair<StandardPixmap, const char*> icons[] = {
            {SP_ArrowBack, "ic_back"},
            {SP_ArrowForward, "ic_next"},
            {SP_FileDialogToParent, "ic_parent_folder"},
            {SP_FileDialogNewFolder, "ic_new_folder"},
            {SP_FileDialogListView, "ic_icon_list"},
            {SP_FileDialogDetailedView, "ic_detail_list"},
            {SP_DirIcon, "ic_folder"},
            {SP_DirHomeIcon, "ic_folder"},
            {SP_FileIcon, "ic_file"},
            {SP_ComputerIcon, "ic_screen"},
        };
        for (const auto& [standard, name] : icons)
            if (standard == icon) return Look::icon(name);
        return clickPositionSliderStyle::standardIcon(icon, option, widget);
    }

    using clickPositionSliderStyle::polish;
    void polish(QWidget* widget) override
    {
        clickPositionSliderStyle::polish(widget);
        if (qobject_cast<QAbstractButton*>(widget)) widget->installEventFilter(this);
    }

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::MouseButtonPress) return false;
        QWidget* const field = QApplication::focusWidget();
        const bool isField = qobject_cast<QLineEdit*>(field) || qobject_cast<QAbstractSpinBox*>(field);
        // A button inside the field belongs to it.
        if (isField && !field->isAncestorOf(static_cast<QWidget*>(watched))) field->clearFocus();
        return false;
    }
};

} // namespace

void Look::apply()
{
    QApplication::setAttribute(Qt::AA_DontUseNativeDialogs); // they would not have this look
    QApplication::setStyle(new AppStyle("Fusion"));
    QApplication::setPalette(darkPalette());
    setFontsFor("en_US");
    qApp->setStyleSheet(styleSheet());
    Clicks::dropStray();
}

QString Look::styleSheet(const QString& skin)
{
    const QStringList sources{"allStyle.qss", "release/allStyle.qss", ":/Resource/" + skin + "/allStyle.qss"};
    const auto source =
        std::ranges::find_if(sources, [](const QString& path) { return QFile::exists(path); });
    // Qt adds a rule's position to its weight. At the end of a long sheet, the size for all widgets would
    // outweigh more specific rules, so it comes first.
    return defaultSizeRule + (source == sources.end() ? QString() : readText(*source)) + textSizeRules();
}

QString Look::fontSizeStyleSheet()
{
    return defaultSizeRule + textSizeRules();
}

void Look::setStyleProperty(QWidget* widget, const char* name, const QVariant& value)
{
    const QVariant current = widget->property(name);
    if (!current.isNull() && current == value) return;
    widget->setProperty(name, value);
    // A widget that was never shown is polished later anyway.
    if (!widget->testAttribute(Qt::WA_WState_Polished)) return;
    widget->style()->unpolish(widget);
    widget->style()->polish(widget);
    widget->update();
}

void Look::setClass(QWidget* widget, const QString& cssClass)
{
    setStyleProperty(widget, "cssClass", cssClass);
}

QColor Look::color(const char* name)
{
    static const QHash<QByteArray, QColor> palette = readPalette();
    const QColor color = palette.value(name);
    if (!color.isValid()) qWarning("The palette has no colour \"%s\"", name);
    return color;
}

QIcon Look::icon(const QString& name)
{
    static constexpr struct {
        const char* suffix;
        QIcon::Mode mode;
        QIcon::State state;
    } variants[] = {
        {"", QIcon::Normal, QIcon::Off},           {"_n", QIcon::Normal, QIcon::Off},
        {"_h", QIcon::Active, QIcon::Off},         {"_d", QIcon::Disabled, QIcon::Off},
        {"_select_n", QIcon::Normal, QIcon::On},   {"_select_h", QIcon::Active, QIcon::On},
        {"_select_d", QIcon::Disabled, QIcon::On},
    };
    QIcon icon;
    for (const auto& variant : variants)
        if (const QString path = iconPath(name + variant.suffix); QFile::exists(path))
            icon.addFile(path, {}, variant.mode, variant.state);
    if (icon.isNull()) qWarning("There is no icon \"%s\"", qPrintable(name));
    return icon;
}

QString Look::iconPath(const QString& file)
{
    return ":/Resource/Skin00/UIKit/" + file + ".svg";
}

void Look::setFontsFor(const QString& language)
{
    static std::once_flag registered;
    std::call_once(registered, registerBundledFonts);
    QStringList families = familiesFor(language);
    families.removeIf([all = QFontDatabase::families()](const QString& name) { return !all.contains(name); });
    QFont font = QApplication::font();
    font.setStyleStrategy(QFont::PreferAntialias);
    font.setPointSize(12);
    if (!families.isEmpty()) font.setFamilies(families);
    QApplication::setFont(font);
    // Widgets that the style sheet has given a font keep its families until they are polished again.
    if (!qApp->styleSheet().isEmpty()) qApp->setStyleSheet(qApp->styleSheet());
    UI_LOG(Info) << "Font families:" << families.join(", ");
}
