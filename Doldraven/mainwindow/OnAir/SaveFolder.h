// Looks at the folder for recordings and snapshots on a worker, because a network drive can take seconds.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include <QString>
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
    // Measures the folder of a file in use, without creating it again. Does nothing while a request is
    // pending.
    void measure(const QString& file, Reported reported);

private:
    SerialWorker m_worker;
};
