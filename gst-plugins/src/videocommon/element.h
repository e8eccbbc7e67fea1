// The base class of every video effect element: a GstVideoFilter over BGRA, RGBA and RGB10A2_LE frames with
// the caps feature memory:D3D11Memory. A concrete element is a table of properties and an Effect; copy
// qvxd3d11nr.cpp, and add a row to tests/video-elements.cpp and bench/video.
//
// Guarantees:
// - Effect::update and Effect::process run on the streaming thread, never concurrently with start or stop.
// - Setting a property never waits for a frame. A frame sees one immutable snapshot of all properties.
// - No lock of the base class is held while update or process runs, so they may emit signals.
#pragma once
#include "gst-plugins/src/elementcommon/plugin.h"
#include "gst-plugins/src/elementcommon/properties.h"
#include "video/frame.h"
#include <gst/video/video.h>
#include <memory>
#include <span>
#include <string_view>

namespace vc::video {

using elements::Label;
using elements::Property;
using elements::Settings;

struct Size {
    int width = 0, height = 0;
    bool operator==(const Size&) const = default;
};

/// The image processing of an element. It lives as long as the element.
class Effect {
public:
    virtual ~Effect() = default;

    /// Called on the setter's thread for every assignment, in order, concurrently with the streaming thread.
    /// For properties that are commands, that point to short-lived memory, or that need slow preparation.
    virtual void assigned(std::string_view name, const Settings&) {}
    /// A fixed output size, or an empty one for the input's. Called on any thread.
    virtual Size outputSize(const Settings&) const { return {}; }

    virtual void start() {}
    virtual void stop() {}
    /// Called before the first frame after start, and before the next frame after a property was assigned.
    virtual void update(const Settings&) {}
    /// Both frames have the same format; size and format may change from call to call. For an in-place
    /// element they are the same frame. `buffer` holds `in`; take a reference to keep its pixels.
    virtual void process(const Frame& in, const Frame& out, GstBuffer* buffer) = 0;
};

/// For Description::create. The effect's constructor may take the element, for example to emit its signals.
template <class Made>
std::unique_ptr<Effect> make(GstElement* element)
{
    if constexpr (std::is_constructible_v<Made, GstElement*>)
        return std::make_unique<Made>(element);
    else
        return std::make_unique<Made>();
}

struct Description {
    const char* factory;  // "qvxd3d11nr"
    const char* typeName; // "GstQvxD3D11NR"
    const char* longName;
    const char* description;
    std::span<const Property> properties; // the base class adds `adapter`
    std::unique_ptr<Effect> (*create)(GstElement*);
    bool inPlace = false;
    void (*addSignals)(GType type) = nullptr;
};

/// `description` must have static lifetime. `plugin` is null for an element that is private to a program.
bool registerElement(GstPlugin* plugin, const Description& description);

/// A view of a mapped frame in one of the three formats.
Frame viewOf(const GstVideoFrame& frame);

} // namespace vc::video
