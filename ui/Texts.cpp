#include "ui/Texts.h"
#include <QCoreApplication>
#include <QFile>
#include <QHash>
#include <QLibraryInfo>
#include <QReadWriteLock>
#include <QRegularExpression>
#include <QTranslator>
#include <QWidget>

namespace {

const char english[] = "en_US";

using Table = QHash<QByteArray, QString>;

QString tablePath(const QString& language)
{
    return ":/Ts/" + language + ".tsv";
}

void readTable(const QString& language, Table& table)
{
    QFile file(tablePath(language));
    if (!file.open(QIODevice::ReadOnly)) return;
    for (const QByteArray& row : file.readAll().split('\n')) {
        const QList<QByteArray> cells = row.split('\t');
        if (cells.size() >= 2 && !row.startsWith('#') && !cells[1].isEmpty())
            table.insert(cells[0], QString::fromUtf8(cells[1]).replace("\\n", "\n"));
    }
}

// Serves the text tables to tr() and to forms, whatever their context.
class Catalog : public QTranslator {
    Q_OBJECT
public:
    // Never destroyed: threads may look texts up until the process ends.
    static Catalog& instance()
    {
        static auto* catalog = new Catalog;
        return *catalog;
    }

    void select(const QString& language)
    {
        Table table;
        readTable(english, table);
        if (language != english) readTable(language, table);
        const QWriteLocker lock(&m_lock);
        m_table.swap(table);
        m_language = language;
        // Qt has no texts for some languages.
        std::ignore = m_qtTexts.load(QLocale(language), "qtbase", "_",
                                     QLibraryInfo::path(QLibraryInfo::TranslationsPath));
    }

    QString language() const
    {
        const QReadLocker lock(&m_lock);
        return m_language;
    }

    QString translate(const char* context, const char* id, const char* disambiguation = nullptr,
                      int n = -1) const override
    {
        const QReadLocker lock(&m_lock);
        const auto text = m_table.constFind(QByteArray::fromRawData(id, qstrlen(id)));
        if (text != m_table.cend()) return *text;
        // Some languages append the shortcut, as in "開く(&O)". No other dialog shows one.
        static const QRegularExpression appendedShortcut("\\(&\\w\\)");
        return m_qtTexts.translate(context, id, disambiguation, n).remove(appendedShortcut);
    }

    bool isEmpty() const override { return false; }

signals:
    void languageChanged();

private:
    Catalog() { select(english); }

    mutable QReadWriteLock m_lock;
    Table m_table;
    QTranslator m_qtTexts; // of Qt's own dialogs and menus
    QString m_language;
};

// The id is stored on the target, so binding again needs no second connection.
void bindProperty(QObject* target, const char* property, const QString& id)
{
    const QByteArray idProperty = QByteArray(property) + "Id";
    const bool bound = target->property(idProperty).isValid();
    target->setProperty(idProperty, id);
    const auto apply = [=] {
        target->setProperty(property, uiText(target->property(idProperty).toString()));
    };
    if (bound)
        apply();
    else
        Texts::onLanguageChange(target, apply);
}

} // namespace

QString uiText(const char* id)
{
    const QString text = Catalog::instance().translate(nullptr, id);
    return text.isNull() ? QString::fromUtf8(id) : text;
}

QString uiText(const QString& id)
{
    return uiText(id.toUtf8().constData());
}

QString clockText(qint64 seconds)
{
    return QString::asprintf("%02lld:%02lld:%02lld", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

void Texts::setLanguage(const QString& language)
{
    Catalog& catalog = Catalog::instance();
    QCoreApplication::removeTranslator(&catalog);
    catalog.select(language);
    QCoreApplication::installTranslator(&catalog);
    emit catalog.languageChanged();
}

QString Texts::language()
{
    return Catalog::instance().language();
}

QString Texts::languageTag()
{
    return language().replace('_', '-');
}

bool Texts::hasLanguage(const QString& language)
{
    return QFile::exists(tablePath(language));
}

void Texts::bind(QObject* target, const QString& id)
{
    bindProperty(target, "text", id);
}

void Texts::bindToolTip(QObject* target, const QString& id)
{
    bindProperty(target, "toolTip", id);
    if (target->isWidgetType()) bindProperty(target, "accessibleName", id);
}

void Texts::onLanguageChange(QObject* owner, std::function<void()> retranslate)
{
    retranslate();
    QObject::connect(&Catalog::instance(), &Catalog::languageChanged, owner, std::move(retranslate));
}

#include "Texts.moc"
