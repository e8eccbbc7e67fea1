#include "Doldraven/Manager/Audio/AudioNotificationClient.h"
#include "Doldraven/Manager/DeviceManager.h"

using namespace vc::devices;

AudioNotificationClient::AudioNotificationClient()
{
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this,
            &AudioNotificationClient::readFormats);
    // Connecting to the server can take a second.
    m_worker.post([this] {
        SoundServer::instance().onOutputChange([this] {
            QMetaObject::invokeMethod(this, &AudioNotificationClient::readFormats, Qt::QueuedConnection);
        });
    });
}

AudioNotificationClient::~AudioNotificationClient()
{
    m_worker.wait();
    SoundServer::instance().onOutputChange(nullptr);
}

// The server also reports every step of a volume key, so the reads are coalesced.
void AudioNotificationClient::readFormats()
{
    m_outdated = !m_worker.isIdle();
    if (m_outdated) return;
    const auto read = [outputs = DeviceManager::singleton()->getAudioSinkDeviceList()] {
        Formats formats;
        for (const AudioDeviceInfo& output : outputs)
            if (const auto format =
                    SoundServer::instance().formatOf(SoundKind::Sink, output.strPath.toStdString()))
                formats.insert(output.strId, *format);
        return formats;
    };
    m_worker.post(read, [this](const Formats& formats) {
        for (const auto& [deviceId, format] : formats.asKeyValueRange())
            if (IsCurrentFormatChange(deviceId, format)) emit formatChanged(deviceId);
        m_formats = formats;
        if (m_outdated) readFormats();
    });
}

bool AudioNotificationClient::IsCurrentFormatChange(const QString& deviceId, const SoundFormat& format) const
{
    return m_formats.value(deviceId, format) != format;
}
