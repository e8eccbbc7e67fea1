// Tells the user about trouble with a device: missing on air, held by another program, too slow, a bad cable,
// a microphone that is missing or noisy, a captured window that closed, an error of the media engine. No
// notice blocks the window, and each exists at most once.
#pragma once
#include "Doldraven/mainwindow/Devices/FrameRateWatch.h"
#include "Doldraven/mainwindow/MessageBoxes.h"
#include <QMap>
#include <QTimer>

class Notices;

class DeviceNotices : public QObject {
    Q_OBJECT

public:
    DeviceNotices(QWidget& window, Notices& toasts);

    // `code` is the default audio graph's. A microphone that arrives soon prevents the message that there is
    // none, and a later one closes it.
    void showMicrophoneProblem(int code);
    // Call this when the user goes on air, or another scene does.
    void addMissingMicrophones();

private:
    struct LostDevice {
        QString name;
        bool isConfirmed = false; // the user has closed the box that named it
    };

    void showDeviceOccupied();
    void showMicrophoneMessage(const QString& text, const QString& advice = {});
    void onWindowLost(const QString& graphId, const QString& deviceId);
    void addLostDevice(const QString& deviceId);
    void forgetLostDevice(const QString& deviceId);
    void forgetLostDevices();
    void showLostDevices();
    void onFrameRate(const QString& deviceId, const QString& fps);
    void showNoiseDetectMessage(const QString& deviceId, const QString& graphId);
    void showErrorMessage(int code);

    QWidget& m_window;
    Notices& m_toasts;
    FrameRateWatch m_frameRates;
    MessageBoxes m_boxes;
    QTimer m_microphoneTimer;
    QMap<QString, LostDevice> m_lostDevices; // by id, until they are back or the program is off air
};
