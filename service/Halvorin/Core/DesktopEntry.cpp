#include "service/Halvorin/Core/DesktopEntry.h"
#include "service/Halvorin/Core/Launcher.h"
#include <QFile>
#include <QFileInfo>
#include <QLocale>
#include <QRegularExpression>
#include <QStandardPaths>

namespace {

constexpr qint64 largestFile = 1 << 20;

QString unescaped(const QString& value)
{
    static const QHash<QChar, QChar> escapes{{'s', ' '}, {'n', '\n'}, {'t', '\t'}, {'r', '\r'}, {'\\', '\\'}};
    QString text;
    for (qsizetype i = 0; i < value.size(); ++i) {
        const bool isEscape = value[i] == '\\' && i + 1 < value.size() && escapes.contains(value[i + 1]);
        text += isEscape ? escapes[value[++i]] : value[i];
    }
    return text;
}

// Splits the value of "Exec" into words. Field codes such as %U stand for files to open and are dropped.
// Single quotes are not in the standard, but are common and every desktop accepts them.
QStringList splitExec(const QString& exec)
{
    QStringList words;
    QString word;
    QChar quote;
    const auto endWord = [&] {
        if (!word.isEmpty()) words << word;
        word.clear();
    };
    for (qsizetype i = 0; i < exec.size(); ++i) {
        const QChar c = exec[i], next = i + 1 < exec.size() ? exec[i + 1] : QChar();
        if (c == '%' && QStringView(u"%fFuUdDnNickvm").contains(next)) {
            if (exec[++i] == '%') word += '%';
        } else if (c == '\\' && !next.isNull() &&
                   (quote.isNull() || (quote == '"' && QStringView(u"\"`$\\").contains(next)))) {
            word += exec[++i];
        } else if (c == quote) {
            quote = QChar();
        } else if (quote.isNull() && (c == '"' || c == '\'')) {
            quote = c;
        } else if (quote.isNull() && c.isSpace()) {
            endWord();
        } else {
            word += c;
        }
    }
    endWord();
    return words;
}

// The inverse of QProcess::splitCommand, in which three quotes stand for one.
QString joinArguments(QStringList words)
{
    static const QRegularExpression blank("\\s");
    for (QString& word : words) {
        word.replace('"', "\"\"\"");
        if (word.contains(blank)) word = '"' + word + '"';
    }
    return words.join(' ');
}

QString findProgram(const QString& name)
{
    return name.isEmpty() ? QString() : QStandardPaths::findExecutable(name);
}

} // namespace

DesktopEntry::DesktopEntry(const QString& file)
{
    QFile source(file);
    if (!QFileInfo(file).isFile() || !source.open(QIODevice::ReadOnly)) return;
    bool inMainGroup = false;
    for (const QByteArray& rawLine : source.read(largestFile).split('\n')) {
        const QByteArray line = rawLine.trimmed();
        const qsizetype equals = line.indexOf('=');
        if (line.startsWith('['))
            inMainGroup = line == "[Desktop Entry]";
        else if (inMainGroup && equals > 0 && !line.startsWith('#'))
            m_values.insert(line.left(equals).trimmed(), line.mid(equals + 1).trimmed());
    }
}

QString DesktopEntry::value(const QString& key) const
{
    return unescaped(m_values.value(key));
}

QString DesktopEntry::name() const
{
    const QString locale = QLocale::system().name();
    for (const QString& language : {locale, locale.section('_', 0, 0)})
        if (const QString name = value("Name[" + language + ']'); !name.isEmpty()) return name;
    return value("Name");
}

bool DesktopEntry::isInMenu() const
{
    const QStringList desktops = qEnvironmentVariable("XDG_CURRENT_DESKTOP").split(':', Qt::SkipEmptyParts);
    const auto namesThisDesktop = [&](const QString& key) {
        return std::ranges::any_of(value(key).split(';'),
                                   [&](const QString& desktop) { return desktops.contains(desktop); });
    };
    if (value("NoDisplay") == "true" || value("Hidden") == "true") return false;
    if (m_values.contains("TryExec") && findProgram(value("TryExec")).isEmpty()) return false;
    return m_values.contains("OnlyShowIn") ? namesThisDesktop("OnlyShowIn") : !namesThisDesktop("NotShowIn");
}

DesktopEntry::Command DesktopEntry::command() const
{
    QStringList words = splitExec(value("Exec"));
    if (value("Type") != "Application" || findProgram(words.value(0)).isEmpty()) return {};
    if (value("Terminal") == "true") words = Launcher::inTerminal(words);
    const QString program = findProgram(words.takeFirst());
    return program.isEmpty() ? Command{} : Command{program, joinArguments(words)};
}
