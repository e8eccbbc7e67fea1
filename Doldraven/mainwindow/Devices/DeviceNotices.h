// Tells the user about trouble with a device: missing on air, held by another program, too slow, a bad cable,
// a noisy microphone, speakers that are turned down, a captured window that closed, an error of the media
// engine. No notice blocks the window, and each exists at most once.
#pragma once
#include "Doldraven/mainwindow/Devices/FrameRateWatch.h"
#include <QMap>
#include <QPointer>

class MessageDialog;
class Notices;

class DeviceNotices : public QObject {
    Q_OBJECT

public:
    DeviceNotices(QWidget& window, Notices& toasts);

private:
    void showDeviceOccupied();
    void addMissingMicrophones();
    void onWindowLost(const QString& graphId, const QString& deviceId);
    void checkSpeaker(const QString& graphId, const QString& deviceId);
    void addLostDevice(const QString& deviceId);
    void forgetLostDevice(const QString& deviceId);
    void showLostDevices();
    void onFrameRate(const QString& deviceId, const QString& fps);
    void showNoiseDetectMessage(const QString& deviceId, const QString& graphId);
    void showErrorMessage(int code);
    // Returns null while a box with this text is open.
    MessageDialog* createBox(const QString& title, const char* textId, const char* buttonId, int mode);

    QWidget& m_window;
    Notices& m_toasts;
    FrameRateWatch m_frameRates;
    QMap<QString, QPointer<MessageDialog>> m_boxes; // by text id
    QPointer<MessageDialog> m_lostBox;              // open until each lost device is back
    QMap<QString, QString> m_lostDevices;           // device id to name
};
