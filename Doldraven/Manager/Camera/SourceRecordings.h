// Recordings of single capture cards, each into a file of its own, independent of the program output.
// The SDK calls run on the worker of the card's graph. A recording ends when its device is closed, and
// before the save folder is full. An empty device id means every card that can be recorded.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Manager/Output/EncoderLagDetector.h"
#include <QElapsedTimer>
#include <QMap>
#include <QTimer>

class Camera;
class CameraSource;

class SourceRecordings : public QObject {
    Q_OBJECT

public:
    enum { Failed = -2000, NoFolder, StorageFull, Incomplete }; // the last one after a stop
    // Receives 0 or the first failure, later, on the GUI thread. May be empty.
    using Done = std::function<void(int code)>;

    struct Format {
        QSize resolution;
        QSize frameRate; // numerator and denominator
        int audioChannels = 2;
        bool vrr = false; // the rate follows the device
    };

    SourceRecordings();

    void start(const QString& deviceId, const Format& format, Done done);
    void stop(const QString& deviceId, Done done);
    VrrRecordStatus status(QMap<QString, int>& remainTimes, const QString& deviceId = {},
                           const QString& excludeDeviceId = {}) const;
    DeviceRecordState state(const QString& deviceId) const;

signals:
    void stateChanged(const QString& graphId, const QString& deviceId, bool recording);
    void aborted();
    // The device was disconnected, or opens again for a new signal.
    void interrupted(const QString& graphId, const QString& deviceId);
    void lagging();     // at most every three seconds
    void lostData();    // the disk is too slow; once for each recording
    void stillSaving(); // a stop waits for the disk; every two seconds until saved()
    void saved();

private:
    class Outcome;
    struct Recording {
        int number = 0;
        const CameraSource* source = nullptr;
        QString graphId;
        double expectedFps = 0;   // 0 when it varies
        QElapsedTimer sinceStart; // invalid while it starts
        EncoderLagDetector lag;
        bool hasGap = false;
    };

    void startOne(const Camera& camera, const Format& format, const QString& fileName,
                  const std::shared_ptr<Outcome>& outcome);
    void onEnded(const QString& deviceId);
    void onClosed(const QString& deviceId);
    void check();
    void checkFile(const Camera& camera);
    void abort(const QString& deviceId);
    bool isCurrent(const QString& deviceId, int number) const;

    QMap<QString, Recording> m_recordings; // by device id
    int m_lastNumber = 0;
    std::optional<double> m_freeMb;
    QElapsedTimer m_sinceLagWarning;
    QTimer m_tick;
    int m_stops = 0; // that have not finished
    QTimer m_savingTick;
    bool m_isMeasuring = false;
};
