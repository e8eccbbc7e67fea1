// Frames in system memory and the operations on them: crop, rotate, scale, mix.
//
//   texture::Mixer mixer;                           // one per stream: it keeps scratch memory
//   mixer.mix(out, {}, {&layer, 1});                // on all threads, see platform/rows
//
// A Picture is a non-owning view. This library does not depend on GStreamer.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <span>
#include <vector>

namespace vc::texture {

// Four bytes a pixel each. bgra: blue first. rgb10a2: red in the lowest ten bits, alpha in the top two.
enum class Format : uint8_t { bgra, rgb10a2 };

// How alpha is stored. The mixer's output is premultiplied, so consumers that ignore alpha (an encoder, a
// camera client) see the right colours on black.
enum class Alpha : uint8_t { straight, premultiplied, ignored };

// The numbers are GStreamer's. The last two mirror along a diagonal.
enum class Flip : uint8_t { none, right, half, left, horizontal, vertical, upperLeft, upperRight };
constexpr bool turnsSideways(Flip flip)
{
    return flip == Flip::right || flip == Flip::left || flip >= Flip::upperLeft;
}

struct MixAxis; // in kernels/mix.h

struct Rect {
    int x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
};

struct Picture {
    uint8_t* data = nullptr;
    int stride = 0; // bytes from row to row
    int width = 0, height = 0;
    Format format = Format::bgra;
};

// A frame in the format of a camera or an encoder: 8 bits, chroma at half the width. A non-owning view.
// `step` is the distance between samples in bytes: 1 planar, 2 interleaved (chroma of NV12, luma of YUY2),
// or 4.
struct Yuv {
    uint8_t *luma, *u, *v;
    int lumaStride, chromaStride;
    int lumaStep, chromaStep;
    int width, height;
    bool halfHeight; // chroma has half the rows, too
};

// The luma weights of red and blue, and whether the range is full (0 to 255) or limited (16 to 235).
struct YuvColours {
    double red = .2126, blue = .0722;
    bool full = false;
    bool operator==(const YuvColours&) const = default;
};

// One layer of the mix: cropped to `crop` (in its own pixels), then flipped, then scaled to `place` (in
// output pixels; it may extend outside). Enlarging is linear. When reducing, each output pixel is the mean of
// the area that it covers, so that thin lines stay.
struct Layer {
    Picture picture;
    Rect crop;
    Flip flip = Flip::none;
    Rect place;
    double opacity = 1;
    Alpha alpha = Alpha::straight;
    // With samples, this frame takes the place of the picture. Its rows are converted while they are mixed,
    // which saves the way of a whole picture through memory.
    Yuv yuv{};
    YuvColours colours;
};

// The background: a colour (0 to 1 each, straight alpha) or an image of the output's size.
struct Background {
    float red = 0, green = 0, blue = 0, alpha = 1;
    const Picture* picture = nullptr;
};

// A frame of the output's size for an encoder.
struct YuvCopy {
    Yuv frame;
    YuvColours colours;
};

class Mixer {
public:
    // Layers from the bottom up. The result is premultiplied. `copy` receives what toYuv would make of a BGRA
    // result, but is written while the rows are still in the cache.
    VC_API void mix(const Picture& out, const Background& background, std::span<const Layer> layers,
                    const YuvCopy* copy = nullptr);

private:
    struct Axis { // see MixAxis
        int halvings = 0;
        bool hasThird = false;
        std::vector<int32_t> first, second, third;
        void fill(int source, int length, int from, int end, bool mirrored);
        MixAxis weights() const;
    };
    struct Prepared {
        std::vector<uint32_t> turned;    // a layer that had to be transposed or repacked first
        std::vector<uint32_t> converted; // a YUV layer that had to be converted before that
        Axis across, down;
    };
    std::vector<Prepared> prepared_;
};

class Blur {
public:
    // Gaussian blur with this standard deviation in pixels. Both frames have the same size and format. The
    // result is premultiplied; returns true when it is opaque.
    VC_API bool apply(const Picture& in, Alpha alpha, const Picture& out, double spread);

private:
    void soften(const Picture& picture, double spread);

    Mixer mixer_;
    std::vector<uint32_t> small_;
    std::vector<float> between_;
};

// From HDR (BT.2020 colours on the PQ curve, always rgb10a2) to SDR (sRGB) and back.
class ToneCurve {
public:
    // A luminance of `most` nits becomes white; everything up to reference white keeps its brightness.
    VC_API static ToneCurve toSdr(float most);
    // Maps SDR white to this luminance.
    VC_API static ToneCurve toHdr(float white);

    // Both frames have the same size; the SDR one may have either format.
    VC_API void apply(const Picture& in, const Picture& out) const;

private:
    std::vector<float> decode_;  // code value to linear light
    std::vector<float> squeeze_; // the gain for a pixel whose brightest channel has this luminance
    std::vector<uint32_t> encode_;
    float colours_[9], brightest_ = 1;
    bool steep_ = false;
};

// Copies into a frame of the same size, converting the format if needed.
VC_API void copy(const Picture& in, const Picture& out);

// The largest rectangle of this shape inside (or, when it covers, around) a frame, centred.
VC_API Rect fit(double width, double height, int frameWidth, int frameHeight, bool cover = false);

} // namespace vc::texture
