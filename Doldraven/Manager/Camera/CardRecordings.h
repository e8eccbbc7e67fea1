// The devices in a scene that record to their own SD card. Their state is read on a worker, every few seconds
// and after each command, so no operation waits. An empty device id means all of them.
#pragma once
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QElapsedTimer>
#include <QTimer>
#include <optional>

class CardRecordings : public QObject {
    Q_OBJECT

public:
    CardRecordings();

    DeviceRecordStatus status(QMap<QString, int>& remainTimes, const QString& deviceId = {},
                              const QString& excludeDeviceId = {}) const;
    std::optional<DeviceRecordState> state(const QString& deviceId) const; // nothing for other devices
    // A start for all devices also applies to those that are opened before the stop.
    void setRecording(bool record, const QString& deviceId);
    // Emits recorderChanged() for each idle device whose codec or quality was changed since it was opened.
    void checkRecorders();

signals:
    void changed();
    void recorderChanged(const QString& deviceId);

private:
    struct Reading {
        bool valid = false;
        DeviceController::StateInfo state;
        int remainingSeconds = 0;
    };
    struct Card {
        Reading reading;
        QElapsedTimer sinceStart;
        bool wanted = false; // the application started it, so it resumes after the device is opened again
        int pendingReads = 0;
    };

    void onOpened(const QString& deviceId);
    void onReleased(const QString& deviceId);
    void command(const QString& deviceId, bool record);
    void read(const QString& deviceId);
    void onRead(const QString& deviceId, const Reading& reading);

    QMap<QString, Card> m_cards;
    bool m_allWanted = false;
    QTimer m_poll;
};
