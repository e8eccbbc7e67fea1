// The common part of the two compositors: the placement of one input, and the composition of one output
// frame.
#pragma once
#include "background.h"
#include "encoder-copy.h"
#include "platform/gst/ptr.h"
#include "still.h"
#include <list>
#include <mutex>

namespace vc::elements {

// The properties of a compositor's sink pad. They may be set from any thread.
class PadLayer {
public:
    // Installs the properties with ids below firstFreeId.
    static void install(GObjectClass* type);
    static constexpr guint firstFreeId = 50;
    void set(guint id, const GValue* value);
    void get(guint id, GValue* value) const;

    struct Settings {
        int x = 0, y = 0, width = 0, height = 0;
        int cropLeft = 0, cropTop = 0, cropRight = 0, cropBottom = 0;
        int cropBaseWidth = 0, cropBaseHeight = 0;
        int flip = 0;
        double alpha = 1;
        bool ignore = false;
        bool hasImage = false; // such as rendered text, shown instead of the stream's frames

        bool isVisible() const { return !ignore && alpha > 0; }
        // Returns crop, flip, position and opacity for a frame of this size.
        texture::Layer place(int width, int height) const;
    };
    // They can change at any moment, so a frame is composed with one copy of them.
    Settings settings() const;

private:
    friend class Composition;
    void setImage(guint id, const GValue* value);

    mutable std::mutex settingsMutex_;
    Settings settings_;

    // The owner redraws the image in place between "image-lock" and "image-unlock". A copy is shown
    // meanwhile, so mixing never waits.
    std::mutex imageMutex_; // held while a composition reads the image
    GstPtr<GstBuffer> image_, imageCopy_;

    Still still_; // streaming thread only
};

// The layers of one output frame, bottom first. Images stay mapped and locked until it is destroyed.
class Composition {
public:
    ~Composition();
    // Adds the pad's image if it has one, else `frame`, which may be null and must outlive this object. It
    // was mapped with mapForMixer.
    void add(PadLayer& pad, const PadLayer::Settings& settings, const GstVideoFrame* frame);
    // Returns false if the buffer cannot be mapped.
    bool render(GstElement* owner, BackgroundSetting& background, texture::Mixer& mixer,
                EncoderCopies& copies, const GstVideoInfo& info, GstBuffer* buffer);

private:
    struct Image {
        GstVideoFrame frame;
        std::unique_lock<std::mutex> lock;
    };
    struct Streamed {
        Still* still;
        GstBuffer* buffer;
        std::size_t layer;
    };
    void addLayer(const PadLayer::Settings& settings, const GstVideoFrame& frame, texture::Alpha alpha);

    std::vector<texture::Layer> layers_;
    std::list<Image> images_;
    std::vector<Streamed> streamed_;
};

// Converts a value of the property "flip-method".
texture::Flip flipOf(int method);

} // namespace vc::elements
