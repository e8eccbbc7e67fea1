// A `.desktop` file, the shortcut of a Linux desktop. Any thread may read one.
#pragma once
#include <QHash>
#include <QStringList>

class DesktopEntry {
public:
    // A file that cannot be read gives an entry without values.
    explicit DesktopEntry(const QString& file);

    QString value(const QString& key) const;
    QString name() const; // in the system's language
    // Whether the menu of the current desktop shows it.
    bool isInMenu() const;

    struct Command {
        QString program;   // an absolute path; empty when it is not installed
        QString arguments; // in the form that QProcess::splitCommand reads
    };
    Command command() const;

private:
    QHash<QString, QString> m_values;
};
