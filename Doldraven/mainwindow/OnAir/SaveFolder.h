// Looks at the folder for recordings and snapshots. Nobody waits for its drive, not even the program's end.
#pragma once
#include <QObject>
#include <QStringList>
#include <functional>

class SaveFolder {
public:
    struct Report {
        QString path;
        double freeMb = -1; // negative when the folder cannot be used
        bool lacksFile = false;
    };
    using Reported = std::function<void(const Report&)>;

    // Creates the folder that the settings name.
    void prepare(Reported reported);
    // Looks for a file and measures its folder, without creating that again.
    void measure(const QString& file, Reported reported);
    void remove(const QStringList& files);

private:
    QObject m_receiver;
};
