// The SDK calls for audio sources. Those that take a graph belong on its worker.
#pragma once
#include "Doldraven/Manager/Audio/AudioRules.h"

class SdkGraph;

namespace AudioSdk {

struct Volume {
    int percent = 100;
    bool mute = false;
};

struct Opened {
    int sourceId = -1; // -1 on failure
    AudioRules::CaptureFormat format;
};

// The format that openMicrophone() would choose now; nothing for a device that is gone.
std::optional<AudioRules::CaptureFormat> microphoneFormat(const QString& deviceId);

Opened openMicrophone(SdkGraph& graph, const QString& deviceId, Volume volume);
Opened openSpeaker(SdkGraph& graph, const QString& deviceId, Volume volume);
// Reads a source of another running graph, after that source's volume.
Opened openCopy(SdkGraph& graph, SdkGraph& original, const Opened& source);

// These log a failure. They do nothing for a copy.
void setVolume(SdkGraph& graph, int sourceId, Volume volume); // leaves the other processors as they are
bool setMonitor(SdkGraph& graph, int sourceId, bool on);      // blocks while it connects to the output
void setNoiseDetector(SdkGraph& graph, int sourceId, bool on);

} // namespace AudioSdk
