// Describes the computer, for usage events and problem reports. There is one; the getters may be called from
// any thread.
//
//   PlatformInfoCollector::getInstance()->GetCpuName()
//
// The first call of getInstance() starts to collect the facts in the background. Until they are there, the
// getters return those of the previous run. What is unknown is an empty text, or -1.
#pragma once
#include <QList>
#include <QMutex>
#include <QObject>
#include <QString>
#include <atomic>

struct vgaInfo {
    QString Name;
    QString DriverVersion;
    bool StatusOk = false;
    double RamSize = 0; // in GiB
    QString Provider;   // of the driver
};

class PlatformInfoCollector : public QObject {
    Q_OBJECT
public:
    static PlatformInfoCollector* getInstance();

    QString GetCpuName();
    double GetMemorySize(); // in GiB
    QString GetMotherBoard();
    QString GetVgaName();
    QList<vgaInfo> GetAllVgaInfo();
    bool isInitFinished() const;

signals:
    // Emitted once, on the GUI thread.
    void initFinished();

private:
    PlatformInfoCollector();
    void collect();

    QMutex m_mutex;
    QList<vgaInfo> m_adapters;
    std::atomic<bool> m_isInitFinished = false;
};
