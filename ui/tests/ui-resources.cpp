// Checks the texts, icons and colours of the whole source tree against what the build collected.
#include "tests/ui/UiTest.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QDirIterator>
#include <QImageReader>
#include <QLabel>
#include <QLineEdit>
#include <QRawFont>
#include <QRegularExpression>
#include <set>

namespace {

const QString sourceRoot = qEnvironmentVariable("VC_SOURCE");

QString readFile(const QString& path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path.toStdString();
    return QString::fromUtf8(file.readAll());
}

// Maps each first capture of `pattern` in the Qt programs' code, without comments and tests, to its file.
std::map<QString, std::string> findInSources(const QString& pattern)
{
    const QRegularExpression expression(pattern);
    const QRegularExpression comment(R"((^|\s)//.*$)", QRegularExpression::MultilineOption);
    std::map<QString, std::string> found;
    for (const char* layer : {"ui", "Doldraven", "plugins", "service", "updater", "tools"}) {
        QDirIterator files(sourceRoot + '/' + layer, {"*.cpp", "*.h", "*.def", "*.ui", "*.qss"}, QDir::Files,
                           QDirIterator::Subdirectories);
        while (files.hasNext()) {
            const QString name = files.next().mid(sourceRoot.size() + 1);
            if (name.contains("/tests/")) continue;
            const QString code = readFile(files.filePath()).remove(comment);
            for (const QRegularExpressionMatch& match : expression.globalMatch(code))
                found.emplace(match.captured(1), name.toStdString());
        }
    }
    EXPECT_FALSE(found.empty());
    return found;
}

std::map<QString, QString> textsOf(const QString& path)
{
    const QRegularExpression id("^(LAB|DESKTOP)_");
    std::map<QString, QString> texts;
    for (const QString& row : readFile(path).split('\n').filter(QRegularExpression("^[^#]"))) {
        const QStringList cells = row.split('\t');
        EXPECT_TRUE(cells.size() == 2 && cells[0].contains(id) && !cells[1].trimmed().isEmpty())
            << "Malformed row: " << row.toStdString();
        const auto entry = texts.emplace(cells[0], cells.value(1)).first;
        EXPECT_EQ(entry->second, cells.value(1)) << cells[0].toStdString() << " has two different texts";
    }
    return texts;
}

// Placeholders and link marks. The words inside a link's marks are translated.
QStringList marksOf(const QString& text)
{
    const QRegularExpression mark(R"(%\d+|\{[\d:]+\}|[{}\[\]]|<[^>]*>|\\n)");
    QStringList marks;
    for (const QRegularExpressionMatch& match : mark.globalMatch(text)) marks << match.captured();
    marks.sort();
    return marks;
}

} // namespace

TEST(Texts, EveryIdInTheCodeHasAnEnglishText)
{
    const auto texts = textsOf(":/Ts/en_US.tsv");
    for (const auto& [id, file] : findInSources(R"([">]((?:LAB|DESKTOP)_\w+)(?:"(?!\s*\+)|<))"))
        EXPECT_TRUE(texts.contains(id)) << id.toStdString() << " in " << file;
}

TEST(Texts, TranslationsKeepTheIdsPlaceholdersAndLinksOfEnglish)
{
    const auto english = textsOf(":/Ts/en_US.tsv");
    QDirIterator tables(":/Ts", {"*.tsv"});
    while (tables.hasNext()) {
        SCOPED_TRACE(tables.next().toStdString());
        for (const auto& [id, text] : textsOf(tables.filePath())) {
            const auto original = english.find(id);
            if (original == english.end())
                ADD_FAILURE() << id.toStdString() << " has no English text";
            else
                EXPECT_EQ(marksOf(text).join(' '), marksOf(original->second).join(' '))
                    << id.toStdString() << ": " << text.toStdString();
        }
    }
}

TEST(Texts, ReachTrInAnyContextAndFallBackToEnglish)
{
    QLabel label;
    Texts::bind(&label, "LAB_OK");
    Texts::bind(&label, "LAB_BTN_CANCEL");
    label.clear();
    Texts::setLanguage("xx_XX");
    EXPECT_EQ(label.text(), "Cancel");
    EXPECT_EQ(QCoreApplication::translate("AnyClass", "LAB_BTN_CANCEL"), "Cancel");
    EXPECT_EQ(QObject::tr("not an id"), "not an id");
    EXPECT_EQ(uiText("not an id"), "not an id");
    Texts::setLanguage("de_DE");
    EXPECT_EQ(QCoreApplication::translate("QFileDialog", "Look in:"), "Suchen in:");
    Texts::setLanguage("en_US");
}

TEST(Look, EveryResourceAndIconThatIsNamedExists)
{
    for (const auto& [path, file] : findInSources(R"((:/Resource/[\w/]+\.\w+))"))
        EXPECT_TRUE(QFile::exists(path)) << path.toStdString() << " in " << file;
    for (const auto& [name, file] :
         findInSources(R"re((?:Look::icon(?:Path)?\("|"(?=ic_))(\w+)"(?!\s*\+))re"))
        EXPECT_FALSE(Look::icon(name).isNull()) << name.toStdString() << " in " << file;
}

TEST(Look, NoIconIsBlank)
{
    QDirIterator icons(":/Resource", {"*.svg"}, QDir::Files, QDirIterator::Subdirectories);
    ASSERT_TRUE(icons.hasNext());
    while (icons.hasNext()) {
        const QImage image = QImageReader(icons.next()).read();
        QImage blank = image;
        blank.fill(Qt::transparent);
        EXPECT_NE(image, blank) << icons.filePath().toStdString();
    }
}

TEST(Look, EveryColourNameIsInThePalette)
{
    for (const auto& [name, file] : findInSources(R"re(Look::color\("([\w-]+)"\))re"))
        EXPECT_TRUE(Look::color(qPrintable(name)).isValid()) << name.toStdString() << " in " << file;
}

// Qt ignores everything after a syntax error, and the text-size rules come last.
TEST(Look, TheWholeSheetParsesAndRestylesOnAPropertyChange)
{
    QLabel label("text");
    label.ensurePolished();
    EXPECT_EQ(label.font().pixelSize(), 16);
    Look::setStyleProperty(&label, "DefaultTextSize", "txt32");
    EXPECT_EQ(label.font().pixelSize(), 32);
    const auto* field = new QLineEdit(&label);
    field->ensurePolished();
    EXPECT_EQ(field->font().pixelSize(), 14);
}

TEST(Look, AWindowTakesTheBundledFontsOfEachLanguage)
{
    const std::pair<const char*, QStringList> cases[] = {{"ja_JP", {"Noto Sans JP"}},
                                                         {"zh_CN", {"Noto Sans TC", "Noto Sans SC"}},
                                                         {"ko_KR", {"Noto Sans KR"}},
                                                         {"th_TH", {"Noto Sans Thai"}},
                                                         {"en_US", {"Noto Sans"}}};
    QWidget window;
    const auto* const label = new QLabel("text", &window);
    uitest::show(window);
    for (const auto& [language, families] : cases) {
        Look::setFontsFor(language);
        for (const QString& family : families)
            EXPECT_TRUE(label->font().families().contains(family)) << language;
        EXPECT_EQ(label->font().pixelSize(), 16) << language;
    }
}

TEST(Look, TheFontsOfEachLanguageHaveAllItsCharacters)
{
    // Qt finds their scripts in the fonts of the other languages.
    const QRegularExpression languageNames("LAB_(CHINA|JAPAN|SOUTH|TAIWAN|THAILAND)\t.*");
    for (const QString& table : QDir(":/Ts").entryList()) {
        Look::setFontsFor(table.section('.', 0, 0));
        QList<QRawFont> fonts;
        for (const QString& family : QApplication::font().families())
            fonts << QRawFont::fromFont(QFont(family), QFontDatabase::Any);
        const std::u32string text =
            readFile(":/Ts/" + table).remove(languageNames).remove('\n').remove('\t').toStdU32String();
        for (const char32_t character : std::set(text.begin(), text.end()))
            EXPECT_TRUE(std::ranges::any_of(
                fonts, [&](const QRawFont& font) { return font.supportsCharacter(character); }))
                << table.toStdString() << " has " << QString::fromUcs4(&character, 1).toStdString();
    }
}
