#include "Doldraven/Manager/Audio/AudioNotificationClient.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/DeviceManager.h"

using namespace vc::devices;

AudioNotificationClient::AudioNotificationClient()
{
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this,
            &AudioNotificationClient::readOutputs);
    // Connecting to the server can take a second.
    m_worker.post([this] {
        SoundServer::instance().onOutputChange([this] {
            QMetaObject::invokeMethod(this, &AudioNotificationClient::readOutputs, Qt::QueuedConnection);
        });
    });
}

AudioNotificationClient::~AudioNotificationClient()
{
    m_worker.wait();
    SoundServer::instance().onOutputChange(nullptr);
}

// The server also reports every step of a volume key, so the reads are coalesced.
void AudioNotificationClient::readOutputs()
{
    m_outdated = !m_worker.isIdle();
    if (m_outdated) return;
    const auto read = [outputs = DeviceManager::singleton()->getAudioSinkDeviceList()] {
        Outputs found;
        for (const AudioDeviceInfo& output : outputs)
            if (const auto answer = SoundServer::instance().output(output.strPath.toStdString()))
                found.insert(output.strId, *answer);
        return found;
    };
    m_worker.post(read, [this](const Outputs& found) {
        for (const auto& [deviceId, output] : found.asKeyValueRange()) {
            if (IsCurrentFormatChange(deviceId, output.format)) emit formatChanged(deviceId);
            AudioEndpoint::of(deviceId).setCapturedVolume(output.capturedVolume);
        }
        m_outputs = found;
        if (m_outdated) readOutputs();
    });
}

bool AudioNotificationClient::IsCurrentFormatChange(const QString& deviceId, const SoundFormat& format) const
{
    const auto known = m_outputs.constFind(deviceId);
    return known != m_outputs.cend() && known->format != format;
}
