// Most layers that are scaled show the same picture for a long time: a photo, a desktop where nothing moves.
// Such a picture is scaled once and not for every frame.
#pragma once
#include "texture-element.h"
#include <vector>

namespace vc::elements {

class Still { // one for each pad
public:
    Still() = default;
    ~Still() { forget(); }
    Still(const Still&) = delete;
    Still& operator=(const Still&) = delete;

    // When the layer's picture, which lies in `buffer`, comes for the third time in the same size, a scaled
    // copy takes its place in the layer.
    void replace(texture::Layer& layer, GstBuffer* buffer, texture::Format format);

private:
    void forget();

    GstMemory* memory_ = nullptr; // of a picture that came twice
    texture::Layer seen_;
    texture::Picture copy_; // no data until it is made
    std::vector<uint32_t> pixels_;
    texture::Mixer mixer_;
};

} // namespace vc::elements
