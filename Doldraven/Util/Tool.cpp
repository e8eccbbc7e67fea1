#include "Doldraven/Util/Tool.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Settings/VideoCodec.h"
#include "ui/AutoLogger.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QComboBox>
#include <QFontDatabase>
#include <QRegularExpression>
#include <QSettings>

namespace {

const QStringList offeredLanguages{"en_US", "zh_CN", "fr_FR", "de_DE", "ja_JP",
                                   "ru_RU", "ko_KR", "es_ES", "zh_TW", "th_TH"};

// The stored language, or else the system's if `known` has it.
QString chosenLanguage(const QStringList& known)
{
    const QString stored = GlobalSettingController::getInstance()->getAppLanguage();
    if (!stored.isEmpty() && stored != "Unknown") return stored;
    const QLocale system = QLocale::system();
    if (known.contains(system.name())) return system.name();
    // Of another country: Austria's texts are German, and Hong Kong's Chinese is written as in Taiwan.
    for (const QString& name : known)
        if (const QLocale one(name); one.language() == system.language() && one.script() == system.script())
            return name;
    return "en_US";
}

template <class Widget>
void collect(const QObject* root, QObjectList& list, const std::function<bool(const Widget&)>& wanted)
{
    for (QObject* child : root->children()) {
        const auto* widget = qobject_cast<Widget*>(child);
        if (widget && wanted(*widget) && !list.contains(child)) list << child;
        collect(child, list, wanted);
    }
}

// `linkFor` gets the index and label of a placeholder; without a result the placeholder stays.
QString insertLinks(const QString& text,
                    const std::function<std::optional<QString>(int, const QString&)>& linkFor)
{
    static const QRegularExpression placeholder(R"(\{([^{}]+)\})");
    QHash<QString, QString> anchors; // Equal placeholders share the link of the first.
    QString result;
    qsizetype copied = 0;
    int index = 0;
    for (const QRegularExpressionMatch& match : placeholder.globalMatch(text)) {
        const QString label = match.captured(1);
        if (const auto link = linkFor(index++, label); link && !anchors.contains(label))
            anchors[label] = QString("<a href=\"%1\">%2</a>").arg(*link, label);
        result += text.mid(copied, match.capturedStart() - copied) + anchors.value(label, match.captured());
        copied = match.capturedEnd();
    }
    return result + text.mid(copied);
}

} // namespace

Tool::Tool()
    : comboBoxFixer(new CbbPosFixerEventFilter), menuFixer(new MenuPosFixerEventFilter),
      toolTipFixer(new ToolTipPosFixerEventFilter)
{
    AutoLogger trace("Tool::Tool");
    checkAndCreateFace2DFolder();
}

Tool* Tool::getInstance()
{
    static auto* instance = new Tool;
    return instance;
}

void Tool::initLanguage()
{
    const QString language = chosenLanguage(offeredLanguages).replace('-', '_');
    UI_LOG(Info) << "strLastLanguage =" << language;
    GlobalSettingController::getInstance()->setAppLanguage(language);
    Texts::setLanguage(language);
    updateFontList(language);
}

QString Tool::getLastLanguage()
{
    return chosenLanguage(offeredLanguages +
                          QStringList{"cs_CZ", "it_IT", "hu_HU", "pt_PT", "pl_PL", "nl_NL"});
}

void Tool::updateFontList(const QString& language)
{
    Look::setFontsFor(language);
}

QString Tool::getDefaultFont()
{
    const QStringList installed = QFontDatabase::families();
    for (const char* family : {"Apple LiGothic", "Noto Sans", "Noto Sans TC", "Noto Sans SC",
                               "Microsoft JhengHei", "微軟正黑體", "Times New Roman"})
        if (installed.contains(QString::fromUtf8(family))) return family;
    return "Arial";
}

QString Tool::getStyleSheet(const QString& skin)
{
    return Look::styleSheet(skin);
}

QString Tool::getFontSizeStyleSheet()
{
    return Look::fontSizeStyleSheet();
}

void Tool::updatePropertyStylesheet(QWidget* widget, const char* name, const QString& value)
{
    Look::setStyleProperty(widget, name, value);
}

void Tool::updateWidgetProperty(QWidget* widget, const char* name, const QVariant& value)
{
    Look::setStyleProperty(widget, name, value);
}

void Tool::updateShortcutAdjustText(QLabel* label, const QString& text, int width, bool setToolTip)
{
    label->ensurePolished();
    label->setText(label->fontMetrics().elidedText(text, Qt::ElideRight, width - 2));
    if (setToolTip) label->setToolTip(text);
}

void Tool::getAllChildObjects(const QObject* root, QObjectList& list)
{
    collect<QComboBox>(root, list, [](const QComboBox&) { return true; });
}

void Tool::getAllChildWidgets(const QObject* root, QObjectList& list)
{
    collect<QWidget>(root, list, [](const QWidget& widget) { return !widget.toolTip().isEmpty(); });
}

QString Tool::programVersion()
{
    return QCoreApplication::applicationVersion().remove("v", Qt::CaseInsensitive);
}

QString Tool::installedVersion()
{
    const QSettings info(QCoreApplication::applicationDirPath() + "/ApInfo.ini", QSettings::IniFormat);
    const QString version = info.value("Ver/version").toString();
    return version.isEmpty() ? QStringLiteral("v1.0.1.1") : version;
}

QString Tool::convertBracesToLinks(const QString& text, const QStringList& urls)
{
    return insertLinks(text, [&](int index, const QString&) {
        return index < urls.size() ? std::optional(urls[index]) : std::nullopt;
    });
}

QString Tool::convertBracesToCallbackLinks(const QString& text, const QStringList& links)
{
    return insertLinks(
        text, [&](int index, const QString& label) { return links.value(index, "callback://" + label); });
}

bool Tool::checkAv1EncoderSupported(bool record, const QString& format) const
{
    const auto* settings = GlobalSettingController::getInstance();
    if (record && settings->getIsVoiceMode(settings->getCurrentProfile())) return true; // only audio
    const bool usesAv1 = !record && format.isEmpty()
                             ? !settings->getStreamVideoFormatAv1IdList().isEmpty()
                             : codecOf(record ? settings->getRecordVideoFormat() : format) == VideoCodec::AV1;
    return !usesAv1 || (m_hasAv1Device && m_hasAv1Device());
}
