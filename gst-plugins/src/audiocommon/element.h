// The frame of every audio effect element: one sink pad, one source pad, 32-bit float at 48000 Hz with
// one or two channels. An element of its own is a table of properties and an Engine; qvxaudioamp.cpp is
// the model to copy. It also gets a row in tests/audio-elements.cpp and in bench/audio.
//
// The frame promises:
// - Engine::process never runs beside another call into the same engine, and sees planar channels.
// - A property costs the sound nothing, however slow it is: numbers reach the engine between two buffers,
//   and an engine that must be built anew is built on the setter's thread and then faded in.
// - An element may come into a stream that is on air: it fades in within 10 ms. Before it is taken out, set
//   "bypass", which returns when the effect is no longer heard.
// - Setting a value that is already set does nothing.
// - An engine that works on whole blocks gets whole blocks, whatever the buffer sizes. The element then
//   reports one block of latency; samples keep their timestamps and the end of the stream is not lost.
#pragma once
#define PACKAGE "qvx-plugin"
#include "vc-config.h"
#include <gst/gst.h>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#ifndef VC_MAKER_URL // a build setting: where the maker of the plug-ins is found
#define VC_MAKER_URL "https://vireocast.invalid/"
#endif

namespace vc::audio {

constexpr int sampleRate = 48000;
constexpr size_t blockFrames = 480; // 10 ms

using Channel = std::span<float>;
using Block = std::span<const Channel>; // one span per channel, all of the same length

class Settings;

/// One row declares a property. `text` and `path` start empty; a path arrives as UTF-16 in a byte array
/// (from a command line as plain text) and is UTF-8 from there on.
struct Property {
    enum Type { flag, integer, real, choice, text, path };
    enum Access { write, readWrite, read };

    const char* name;
    Type type;
    double min = 0, max = 1, initial = 0;
    Access access = write;
    bool rebuilds = false;                       // a change needs a new engine
    GType (*choices)() = nullptr;                // choice: the enumeration's type
    double (*answer)(const Settings&) = nullptr; // read: computed whenever it is asked for
};

/// A snapshot of an element's properties; it never changes.
class Settings {
public:
    struct Value {
        double number = 0;
        std::string text;
        bool operator==(const Value&) const = default;
    };

    explicit Settings(std::span<const Property> properties);

    int channels() const { return channels_; } // 0 until the property or the caps say it
    double number(std::string_view name) const { return values_[index(name)].number; }
    const std::string& text(std::string_view name) const { return values_[index(name)].text; }

private:
    friend struct Element;
    size_t index(std::string_view name) const;

    std::span<const Property> properties_;
    std::vector<Value> values_;
    int channels_ = 0;
};

/// What an element does to its sound.
class Engine {
public:
    virtual ~Engine() = default;
    /// Once before the first block and then between two blocks whenever a property has changed. Short: on
    /// the streaming thread.
    virtual void update(const Settings&) {}
    /// In place; 1 to blockFrames frames, exactly blockFrames for an engine of whole blocks.
    virtual void process(Block block) = 0;
    virtual bool wholeBlocks() const { return false; }
    /// How many frames of silence come before its first sound.
    virtual int lag() const { return 0; }
    /// How many frames the output trails the input with the current settings; reported as latency.
    virtual int delay() const { return 0; }
};

/// For an effect that treats one channel: an engine of one for each. `update` is what remains to write.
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
    std::span<const Property> properties; // `channels` comes with the frame
    /// Called when the channel count is known, and again for each change of a property that `rebuilds`.
    /// May take its time. Without an engine (null) the sound passes unchanged.
    std::unique_ptr<Engine> (*create)(const Settings&);
};

/// `description` must outlive the process. `plugin` is null for an element that only a program itself uses.
bool registerElement(GstPlugin* plugin, const Description& description);

} // namespace vc::audio

/// The plug-in around one element; `about` is the plug-in's description, `element` a vc::audio::Description.
#define VC_AUDIO_PLUGIN(factory, about, element)                                                             \
    static gboolean registerPlugin(GstPlugin* plugin)                                                        \
    {                                                                                                        \
        return vc::audio::registerElement(plugin, element);                                                  \
    }                                                                                                        \
    GST_PLUGIN_DEFINE(1, 18, factory, about, registerPlugin, "1.14.1", VC_GST_LICENSE, "QVX Stream SDK",     \
                      VC_MAKER_URL)
