// Keys frames against a plate, one at a time and synchronously, on all threads. It owns the planes of the
// passes (see kernels/passes.h) and the previous frame.
#pragma once
#include "video/chromakey/kernels/passes.h"
#include <array>
#include <memory>
#include <vector>

namespace vc::video {

// A plane with its memory, which starts as zeros.
template <class T>
class OwnedPlane {
public:
    OwnedPlane() = default;
    OwnedPlane(int width, int height)
    {
        constexpr int border = Plane<T>::border, line = 16; // rows start on a cache line
        const long stride = (width + 2 * border + line - 1) / line * line;
        pixels_.resize(stride * (height + 2 * border) + line);
        const auto misaligned = reinterpret_cast<uintptr_t>(pixels_.data()) / sizeof(T) % line;
        view_ = {pixels_.data() + line - misaligned + stride * border + border, stride, width, height};
    }
    OwnedPlane(OwnedPlane&&) = default;
    OwnedPlane& operator=(OwnedPlane&&) = default;

    const Plane<T>& view() const { return view_; }

private:
    std::vector<T> pixels_;
    Plane<T> view_;
};
using Image = OwnedPlane<uint32_t>;

// Copies a picture, stretching it if its size differs.
Image imageOf(const Frame& picture, int width, int height);
Frame frameOf(const Texels& plane);
void copy(const Frame& from, const Texels& to);
void copy(const Texels& from, const Frame& to);

class Plate {
public:
    Plate(const Frame& picture, int width, int height);
    PlatePlanes planes() const
    {
        return {colour_.view(), {lab_[0].view(), lab_[1].view(), lab_[2].view()}, luminance_.view()};
    }

private:
    Image colour_;
    OwnedPlane<float> lab_[3], luminance_;
};

// Everything besides the frame that decides the result. The pictures are immutable, so a copy is a snapshot.
struct KeySetup {
    ChromaKeyProcessorConfig config;
    std::shared_ptr<const Plate> plate, adjustedPlate;
    std::shared_ptr<const Image> staticRegion, dynamicRegion, colourRegions[5];
};

// Up to eight clusters among the hues of the green pixels, in three rounds of k-means. Unused ones are 0.
std::array<float, hueClusters> findHueClusters(const Texels& frame);

class Keyer {
public:
    Keyer(int width, int height, KernelSet set = bestKernelSet());

    // Where the next frame goes.
    const Texels& input() const { return frames_[next_].view(); }
    // Keys it and returns all planes. `output` stays unchanged until the next call but one.
    KeyJob key(const KeySetup& setup);

private:
    KeyJob prepare(const KeySetup& setup);

    const KernelSet set_;
    Image frames_[2], outputs_[2];
    int next_ = 0;
    // Allocated when a mode first needs them.
    Image keyed_, holes_, eroded_, main_, hair_, edges_, restored_;
    OwnedPlane<float> lightness_;
};

} // namespace vc::video
