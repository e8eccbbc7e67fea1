// A cache for a scaled layer whose frame does not change, such as a photo or a static desktop. The frame is
// scaled once instead of for every output frame.
#pragma once
#include "texture-element.h"
#include <vector>

namespace vc::elements {

class Still { // one for each pad
public:
    // From the third time that the frame in `buffer` is shown at the same size, replaces it in the layer with
    // a scaled copy.
    void replace(texture::Layer& layer, GstBuffer* buffer, texture::Format format);

private:
    void reset();

    GstPtr<GstBuffer> held_; // a frame that was seen twice
    texture::Layer seen_;
    texture::Picture copy_; // no data until it is scaled
    std::vector<uint32_t> pixels_;
    texture::Mixer mixer_;
};

} // namespace vc::elements
