#include "Doldraven/Manager/Device/DeviceRegistry.h"
#include "Doldraven/Manager/Device/CapabilityTable.h"

using namespace QVXSDK::Device;

namespace {

bool isSameDevice(const DeviceRecord& a, const DeviceRecord& b)
{
    return !a.strContainerId.isEmpty() && a.strContainerId == b.strContainerId;
}

// A card with several inputs has several video functions; the names tell which one belongs to the audio.
const VideoDeviceInfo* findCompanion(const AudioDeviceInfo& audio,
                                     const std::vector<AttachedVideoDevice>& devices)
{
    const VideoDeviceInfo* first = nullptr;
    for (const auto& [video, controller] : devices) {
        if (!video.pInfo || !isSameDevice(audio, video)) continue;
        if (audio.strName.contains(video.strName)) return &video;
        if (!first) first = &video;
    }
    return first;
}

AudioDeviceInfo completeSource(AudioDeviceInfo audio, const VideoDeviceInfo* video,
                               const CapabilityTable& table)
{
    if (video && audio.nTransportType == TRANSPORT_TYPE_PCI)
        std::tie(audio.nVid, audio.nPid, audio.nSubsys) = std::tie(video->nVid, video->nPid, video->nSubsys);
    const QString key = CapabilityTable::productKey(audio);
    if (audio.nVid != 0) audio.strVidPid = key;
    audio.pInfo = table.record(audio.strVidPid, audio.strName, audio.strPath);

    const DeviceInfoController& info = video ? *video->pInfo : *audio.pInfo;
    audio.bSupportDolby = info.bSupportDolby;
    audio.bSupportPcmMulti = info.bSupportPcmMulti;
    audio.bPcmMultiOnOtherPort = info.bPcmMultiOnOtherPort;
    audio.bDolbyEnabled = video ? video->bDolbyEnabled : info.bSupportDolby;
    if (video) audio.strVideoDeviceId = video->strId;
    audio.bIsCaptureCard = audio.pInfo->bIsCaptureCard || audio.bSupportDolby || audio.bSupportPcmMulti ||
                           audio.bPcmMultiOnOtherPort || table.namesCaptureCard(audio.strName);
    audio.bRelinksWithVideo = audio.pInfo->bDeviceSetting4K144 || table.namesSwitchedCard(audio.strName);
    return audio;
}

auto hasId(const QString& id)
{
    return [&id](const auto& device) { return device.info.strId == id; };
}

} // namespace

QList<AttachedVideoDevice> DeviceRegistry::videoDevices() const
{
    const std::lock_guard lock(m_mutex);
    return {m_video.begin(), m_video.end()};
}

std::optional<AttachedVideoDevice> DeviceRegistry::videoDevice(const QString& id) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_video, hasId(id));
    return found == m_video.end() ? std::nullopt : std::optional(*found);
}

bool DeviceRegistry::hasProduct(const std::function<bool(const DeviceInfoController&)>& test) const
{
    return std::ranges::any_of(videoDevices(), [&](const AttachedVideoDevice& device) {
        return device.info.pInfo && test(*device.info.pInfo);
    });
}

QList<AudioDeviceInfo> DeviceRegistry::audioSources() const
{
    const std::lock_guard lock(m_mutex);
    QList<AudioDeviceInfo> sources;
    for (const Audio& audio : m_audio)
        if (audio.info.nType == DEVICE_TYPE_AUDIO_SOURCE) sources.append(audio.info);
    return sources;
}

QList<AudioDeviceInfo> DeviceRegistry::audioSinks() const
{
    const std::lock_guard lock(m_mutex);
    QList<AudioDeviceInfo> sinks;
    for (const Audio& audio : m_audio) {
        const AudioDeviceInfo& sink = audio.info;
        if (sink.nType != DEVICE_TYPE_AUDIO_SINK) continue;
        const auto isSibling = [&](const AudioDeviceInfo& listed) { return isSameDevice(listed, sink); };
        const bool redundant = sink.nTransportType == TRANSPORT_TYPE_USB &&
                               (audio.besideMicrophone || std::ranges::any_of(sinks, isSibling));
        if (!redundant || sink.bIsDefault) sinks.append(sink);
    }
    return sinks;
}

std::optional<AudioDeviceInfo> DeviceRegistry::audioDevice(const QString& id) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_audio, hasId(id));
    return found == m_audio.end() ? std::nullopt : std::optional(found->info);
}

bool DeviceRegistry::add(const AttachedVideoDevice& device)
{
    const std::lock_guard lock(m_mutex);
    if (std::ranges::any_of(m_video, hasId(device.info.strId))) return false;
    m_video.push_back(device);
    completeAudio();
    return true;
}

bool DeviceRegistry::add(const AudioDeviceInfo& device, bool atStart)
{
    const std::lock_guard lock(m_mutex);
    bool besideMicrophone = false;
    for (const Audio& listed : std::as_const(m_audio)) {
        if (listed.found.nType == device.nType && listed.found.strId == device.strId) return false;
        besideMicrophone |=
            listed.found.nType == DEVICE_TYPE_AUDIO_SOURCE && isSameDevice(listed.found, device);
    }
    m_audio.append({device, device, atStart && besideMicrophone});
    completeAudio();
    return true;
}

std::optional<AttachedVideoDevice> DeviceRegistry::takeVideoDevice(const QString& id)
{
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_video, hasId(id));
    if (found == m_video.end()) return std::nullopt;
    AttachedVideoDevice device = std::move(*found);
    m_video.erase(found);
    completeAudio();
    return device;
}

void DeviceRegistry::removeAudioDevice(QvxDeviceType type, const QString& id)
{
    const std::lock_guard lock(m_mutex);
    m_audio.removeIf(
        [&](const Audio& audio) { return audio.found.nType == type && audio.found.strId == id; });
}

void DeviceRegistry::setDefaults(const DefaultEndpoints& defaults)
{
    const std::lock_guard lock(m_mutex);
    m_defaults = defaults;
    completeAudio();
}

void DeviceRegistry::setVersions(const QString& id, const DeviceController::Versions& versions)
{
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_video, hasId(id));
    if (found == m_video.end()) return;
    VideoDeviceInfo& info = found->info;
    info.strFirmwareVersion = versions.firmware.isEmpty() ? info.strRevision : versions.firmware;
    info.strSubFirmwareVersion = versions.sub;
    info.strTotalFirmwareVersion = info.strFirmwareVersion + versions.sub;
    if (info.strTotalFirmwareVersion.isEmpty() && info.nTransportType != TRANSPORT_TYPE_USB)
        info.strTotalFirmwareVersion = "0.0.0.0";
}

void DeviceRegistry::completeAudio()
{
    for (auto& [found, info, besideMicrophone] : m_audio) {
        if (found.nType == DEVICE_TYPE_AUDIO_SOURCE) {
            info = completeSource(found, findCompanion(found, m_video), m_table);
            // A microphone's path is "interface&&endpoint".
            info.bIsDefault = !m_defaults.input.isEmpty() && found.strPath.endsWith("&&" + m_defaults.input);
        } else {
            info.bIsDefault = found.strPath == m_defaults.output;
        }
    }
}
