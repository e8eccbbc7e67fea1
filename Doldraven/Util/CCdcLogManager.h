// Writes what a device sends over a serial port to "DeviceLog/CDC_<port>/" beside the application's log.
// A file is replaced once it exceeds 18 MiB; the four most recent older files are kept.
//
//   manager.createLogFile(port.portName());
//   connect(&port, &QIODevice::readyRead, &manager, &CCdcLogManager::receiveLogData);
//
// The manager and the port must live on the same thread.
#pragma once
#include <QFile>

class CCdcLogManager : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    static QString portFolder(const QString& portName);
    // Closes the current file and opens a new one. An existing file is never overwritten.
    void createLogFile(const QString& portName);
    static void removeOldLogFiles(const QString& portName);

public slots:
    // Reads from the sender of the signal. Leaves the data unread while no file is open.
    void receiveLogData();

private:
    QFile m_logFile;
    QString m_portName;
};
