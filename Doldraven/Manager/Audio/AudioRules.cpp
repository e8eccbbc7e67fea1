#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <algorithm>
#include <cmath>
#include <ranges>

namespace AudioRules {
namespace {

using QVXSDK::Device::QvxAudioDeviceCapability;

// The input's own channel count, else the last larger one; 0 when there is neither.
int fittingChannels(const QvxAudioDeviceCapability& capability, int inputChannels)
{
    int fitting = 0;
    for (const int channels : capability.mChannels) {
        if (channels == inputChannels) return channels;
        if (channels > inputChannels) fitting = channels;
    }
    return fitting;
}

} // namespace

float volumePercentToDb(int percent)
{
    struct Point {
        float percent, db;
    };
    static constexpr Point curve[] = {{0, -150}, {2.5, -60}, {7.5, -50}, {15, -40},
                                      {30, -30}, {50, -20},  {75, -9},   {100, 0}};
    const Point* upper = curve + 1;
    while (upper->percent < float(percent) && upper + 1 != std::end(curve)) ++upper;
    const Point* const lower = upper - 1;
    const float share = (float(percent) - lower->percent) / (upper->percent - lower->percent);
    return std::max(SilenceDb, lower->db + share * (upper->db - lower->db));
}

int volumeDbToPercent(float db)
{
    return *std::ranges::min_element(std::views::iota(0, 101), {},
                                     [db](int percent) { return std::abs(volumePercentToDb(percent) - db); });
}

int appliedDb(int percent)
{
    return int(volumePercentToDb(std::min(percent, 100)));
}

bool isBitstreamEndpoint(const QString& name)
{
    return name.contains("Not To Use", Qt::CaseInsensitive);
}

bool isOffered(const QString& name)
{
    return !name.contains("Brindlemoor") && !name.contains("Vireocast") && !isBitstreamEndpoint(name);
}

QString displayName(QString deviceName)
{
    return deviceName.replace("Quorvane UQ172 USB Microphone", "UQ172 USB Microphone");
}

std::optional<AudioDeviceInfo> siblingOf(const QList<AudioDeviceInfo>& devices, const AudioDeviceInfo& device)
{
    for (const AudioDeviceInfo& other : devices)
        if (!other.strContainerId.isEmpty() && other.strContainerId == device.strContainerId &&
            isBitstreamEndpoint(other.strName) != isBitstreamEndpoint(device.strName))
            return other;
    return std::nullopt;
}

QList<Choice> unusedInputs(const QList<AudioDeviceInfo>& inputs, const QStringList& used)
{
    QList<Choice> choices;
    for (const AudioDeviceInfo& input : inputs)
        if (isOffered(input.strName) && !used.contains(input.strId))
            choices.append({input.strId, displayName(input.strName)});
    return choices;
}

QList<Choice> unusedOutputs(const QList<AudioDeviceInfo>& outputs, const QString& defaultId, QStringList used)
{
    if (used.contains(DefaultSpeakerId) || used.contains(defaultId)) used << DefaultSpeakerId << defaultId;
    QList<Choice> choices;
    if (!defaultId.isEmpty()) choices.append({DefaultSpeakerId, {}});
    for (const AudioDeviceInfo& output : outputs)
        if (isOffered(output.strName)) choices.append({output.strId, output.strName});
    choices.removeIf([&](const Choice& choice) { return used.contains(choice.deviceId); });
    return choices;
}

QStringList microphoneCandidates(const QList<AudioDeviceInfo>& devices, const QString& storedId)
{
    QStringList stored, systemDefault, others;
    for (const AudioDeviceInfo& device : devices) {
        if (device.strId == storedId)
            stored.append(device.strId);
        else if (isOffered(device.strName) && !device.strName.contains("Doldraven"))
            (device.bIsDefault ? systemDefault : others).append(device.strId);
    }
    return stored + systemDefault + others;
}

bool isNoiseNotifyDevice(const AudioDeviceInfo& device)
{
    // The group of ordinary webcams matches every USB device, so only a product's own group counts.
    if (!device.pInfo || !device.pInfo->strGroupName.contains("&pid_")) return false;
    const QString icon = device.pInfo->text("IconType");
    return icon == "WebCam" || icon == "Mic" || device.pInfo->flag("NoiseNotify");
}

CaptureFormat captureFormat(const QVXSDK::QvxList<QvxAudioDeviceCapability>& capabilities,
                            const std::optional<InputSignal>& input)
{
    if (capabilities.size() == 0 || (input && !input->present)) return {};
    for (const QvxAudioDeviceCapability& capability : capabilities) {
        if (!input || (input->sampleRate != 0 && input->sampleRate != capability.mSampleRate)) continue;
        // A card that does not report its channel count delivers stereo.
        if (const int channels = fittingChannels(capability, std::max(input->channels, 2)))
            return {capability.mFormat, capability.mSampleRate, channels};
    }
    const QvxAudioDeviceCapability& first = capabilities.at(0);
    return {first.mFormat, first.mSampleRate, first.mChannels.size() > 0 ? first.mChannels.at(0) : 2};
}

} // namespace AudioRules
