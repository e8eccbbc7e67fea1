// Reports when the sample rate or the channel layout of an audio output changes, after which its capture must
// be opened again. One per process, on the GUI thread; the sound server is asked on a worker.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include "platform/devices/sound.h"
#include <QMap>

class AudioNotificationClient : public QObject {
    Q_OBJECT

public:
    AudioNotificationClient();
    ~AudioNotificationClient() override;

signals:
    void formatChanged(const QString& deviceId);

private:
    using Formats = QMap<QString, vc::devices::SoundFormat>; // by device id

    void readFormats();
    // The first format of a device is only remembered.
    bool IsCurrentFormatChange(const QString& deviceId, const vc::devices::SoundFormat& format) const;

    Formats m_formats;
    bool m_outdated = false; // another change arrived during the read
    SerialWorker m_worker;
};
