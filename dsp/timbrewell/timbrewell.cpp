#include "dsp/timbrewell/timbrewell.h"
#include "dsp/presets/preset.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"
#include <filesystem>
#include <fstream>
#include <iterator>

AudioEffect::AudioEffect() : folder_(vc::paths::program() / "voices") {}
AudioEffect::~AudioEffect() = default;

void AudioEffect::setResourcePath(const char16_t* folder)
{
    folder_ = vc::text::toUtf8(std::u16string_view(folder));
}

bool AudioEffect::loadConfigFile(const char16_t* file)
{
    const std::filesystem::path path =
        std::filesystem::path(folder_) / vc::text::toUtf8(std::u16string_view(file));
    std::ifstream stream(path, std::ios::binary);
    const std::string text(std::istreambuf_iterator<char>(stream), {});
    try {
        if (!stream) throw std::runtime_error("cannot be read");
        voice_ = std::make_unique<VoicePreset>(text, "", sampleRate, 2);
        return true;
    } catch (const std::runtime_error& error) {
        VC_LOG(Warning, "%s: %s", path.c_str(), error.what());
        return false;
    }
}

void AudioEffect::process(AudioTrack* track)
{
    if (!voice_ || track->sampleRate != sampleRate || track->channels > 2) return;
    for (int i = 0; i < track->channels; ++i)
        voice_->process({track->data[i], size_t(track->samples)}, size_t(i));
}

int AudioEffect::getLatency() const
{
    return voice_ ? voice_->latency() : 0;
}
