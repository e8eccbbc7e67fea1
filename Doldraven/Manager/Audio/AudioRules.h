// The rules about audio devices as plain functions: the volume scale, which devices are offered and chosen,
// and the format in which they are captured.
#pragma once
#include "Doldraven/Manager/DeviceManager.h"
#include <QStringList>
#include <optional>

namespace AudioRules {

constexpr float SilenceDb = -96;

// Piecewise linear: 100 % is 0 dB, 50 % is -20 dB, 0 % is SilenceDb.
float volumePercentToDb(int percent);
int volumeDbToPercent(float db); // the nearest whole one
// The gain that is applied and shown: the above in whole decibels.
int appliedDb(int percent);

// The second audio endpoint of a Dolby card, which carries the HDMI bitstream.
bool isBitstreamEndpoint(const QString& name);
// Whether users may choose this input. The suite's own virtual devices would feed the output back.
bool isOffered(const QString& name);
QString displayName(QString deviceName);
// The other audio endpoint of the same card: the bitstream endpoint of a regular one, and the reverse.
std::optional<AudioDeviceInfo> siblingOf(const QList<AudioDeviceInfo>& devices,
                                         const AudioDeviceInfo& device);

// A device that users can choose.
struct Choice {
    QString deviceId;
    QString name;
    bool operator==(const Choice&) const = default;
};

// Those of the attached devices that are not `used` already.
QList<Choice> unusedInputs(const QList<AudioDeviceInfo>& inputs, const QStringList& used);
// They start with DefaultSpeakerId, which has no name of its own and stands for the output `defaultId`; that
// is empty if there is none. One output under both of its ids would be in the mix twice.
QList<Choice> unusedOutputs(const QList<AudioDeviceInfo>& outputs, const QString& defaultId,
                            QStringList used);

// The ids of the microphones to try, best first: the stored one, the system's default, then the others.
QStringList microphoneCandidates(const QList<AudioDeviceInfo>& devices, const QString& storedId);

// The maker's microphones and webcams, and its cards that have a microphone input.
bool isNoiseNotifyDevice(const AudioDeviceInfo& device);

struct CaptureFormat {
    QVXSDK::QvxAudioFormat format = QVXSDK::AUDIO_FORMAT_S16LE;
    int sampleRate = 48000;
    int channels = 2;
    bool operator==(const CaptureFormat&) const = default;
};

// The audio at a card's HDMI input.
struct InputSignal {
    bool present = false;
    int sampleRate = 0; // 0 when the card does not know it
    int channels = 0;
};

// The first format that the device lists or, for a card with multi-channel PCM, the one that fits its input.
CaptureFormat captureFormat(const QVXSDK::QvxList<QVXSDK::Device::QvxAudioDeviceCapability>& capabilities,
                            const std::optional<InputSignal>& input);

} // namespace AudioRules
