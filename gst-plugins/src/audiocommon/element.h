// The base class of every audio effect element: one sink pad, one source pad, 32-bit float at 48000 Hz with
// one or two channels. A concrete element is a table of properties and an Engine; copy qvxaudioamp.cpp, and
// add a row to tests/audio-elements.cpp and bench/audio.
//
// Guarantees:
// - Engine::process never runs concurrently with another call into the same engine, and gets planar channels.
// - Setting a property never stalls the stream. Values reach the engine between two buffers; an engine that
//   must be rebuilt is built on the setter's thread and then crossfaded in.
// - An element inserted into a running stream fades in within 10 ms. Before removing it, set "bypass", which
//   returns after the fade-out, or after 100 ms if the stream stalls. "bypass" reads TRUE once the effect is
//   no longer heard; removing the element earlier clicks.
// - Setting an unchanged value does nothing.
// - A block-based engine gets whole blocks, whatever the buffer sizes. The element then reports one block of
//   latency; timestamps are preserved and the tail is drained at the end of the stream.
#pragma once
#include "gst-plugins/src/elementcommon/plugin.h"
#include "gst-plugins/src/elementcommon/properties.h"
#include <memory>
#include <span>
#include <vector>

namespace vc::audio {

constexpr int sampleRate = 48000;
constexpr size_t blockFrames = 480; // 10 ms

using Channel = std::span<float>;
using Block = std::span<const Channel>; // one span per channel, all of the same length

using elements::Property;

/// A snapshot of the element's properties.
class Settings : public elements::Settings {
public:
    using elements::Settings::Settings;
    int channels() const { return channels_; } // 0 until the property or the caps set it

private:
    friend struct Element;
    int channels_ = 0;
};

/// The signal processing of an element.
class Engine {
public:
    virtual ~Engine() = default;
    /// Called before the first block, and between two blocks after a property change. It runs on the
    /// streaming thread, so keep it short.
    virtual void update(const Settings&) {}
    /// Processes 1 to blockFrames frames in place; exactly blockFrames if wholeBlocks() is true.
    virtual void process(Block block) = 0;
    virtual bool wholeBlocks() const { return false; }
    /// Frames of silence before its first output; the fade-in waits for them.
    virtual int lag() const { return 0; }
    /// How many frames the output trails the input with the current settings; reported as latency.
    virtual int delay() const { return 0; }
};

/// Runs one instance of a mono effect per channel. Subclasses implement `update`.
template <class Effect>
class PerChannel : public Engine {
public:
    template <class... Arguments>
    explicit PerChannel(int channels, const Arguments&... arguments)
    {
        for (int i = 0; i < channels; ++i) effects.emplace_back(arguments...);
    }
    void process(Block block) override
    {
        for (size_t i = 0; i < block.size(); ++i) effects[i].process(block[i]);
    }

protected:
    std::vector<Effect> effects;
};

/// For Description::create.
template <class Made>
std::unique_ptr<Engine> make(const Settings& settings)
{
    return std::make_unique<Made>(settings);
}

struct Description {
    const char* factory;  // "qvxaudioamp"
    const char* typeName; // "GstAudioAMP"
    const char* longName;
    const char* description;
    std::span<const Property> properties; // the base class adds `channels`
    /// Called when the channel count is known, and on each change of a property that `rebuilds`. May block.
    /// If it returns null, the audio passes through. If it throws, the present engine stays.
    std::unique_ptr<Engine> (*create)(const Settings&);
};

/// `description` must have static lifetime. `plugin` is null for an element that is private to a program.
bool registerElement(GstPlugin* plugin, const Description& description);

} // namespace vc::audio
