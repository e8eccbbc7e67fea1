// Looks at the folder for recordings and snapshots on a worker, because a network drive can take seconds.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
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
    bool isIdle() const { return m_worker.isIdle(); } // no report is pending

private:
    SerialWorker m_worker;
};
