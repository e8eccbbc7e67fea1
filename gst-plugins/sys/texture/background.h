// The properties "background", "custom-colors" and "background-image", which the compositors and the
// transformation share:
//
//   background        1 black, 3 transparent, 6 the colour, 7 the image; anything else is black
//   custom-colors     a structure of that name with the floats red, green, blue and alpha, 0 to 1
//   background-image  the path of an image file as UTF-16 with its terminating zero; it fills the frame
#pragma once
#include "texture-element.h"
#include <future>
#include <memory>
#include <mutex>

namespace vc::elements {

class BackgroundSetting {
public:
    enum Kind { black = 1, transparent = 3, colour = 6, picture = 7 };

    // Installs three properties with ids from 100 on. set and get return false for other ids.
    static void install(GObjectClass* type);
    bool set(guint id, const GValue* value);
    bool get(guint id, GValue* value);

    // Returns the background for a frame of this size, valid until the next call. Streaming thread only.
    // An image is loaded on a worker thread, and the old background stays until then. An unreadable image
    // gives black and a warning on the bus of `owner`. `hdr` selects the colours of an HDR frame.
    texture::Background under(GstElement* owner, const texture::Picture& out, bool hdr = false);

private:
    struct Image {
        int width = 0, height = 0;
        std::vector<uint32_t> pixels; // BGRA
    };
    using File = std::shared_future<std::shared_ptr<const Image>>;
    static std::shared_ptr<const Image> read(const std::string& path);

    std::mutex mutex_;
    Kind kind_ = black;
    float colour_[4] = {0, 0, 0, 1};
    std::string path_;
    File file_;
    std::vector<File> replaced_; // not awaited until the end

    texture::Background last_;
    bool first_ = true;
    std::string unreadable_;
    std::shared_ptr<const Image> shown_;
    std::vector<uint32_t> scaled_;
    texture::Picture fitted_;
    texture::Mixer mixer_;
};

} // namespace vc::elements
