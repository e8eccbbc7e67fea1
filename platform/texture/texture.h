// Pictures in ordinary memory, and what is done with them: crop, turn, scale, mix.
//
//   texture::Mixer mixer;                           // one per stream: it keeps scratch memory
//   mixer.mix(out, {}, {&layer, 1});                // on all threads, see platform/rows
//
// A Picture is a view and owns nothing. Nothing here knows GStreamer.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <span>
#include <vector>

namespace vc::texture {

// Four bytes a pixel each. bgra: blue first. rgb10a2: red in the lowest ten bits, alpha in the top two.
enum class Format : uint8_t { bgra, rgb10a2 };

// How colour and alpha belong together. The mixer's own pictures are premultiplied: whoever ignores
// their alpha (an encoder, a camera client) still sees the right colours, on black.
enum class Alpha : uint8_t { straight, premultiplied, ignored };

// The numbers are GStreamer's. The last two mirror along a diagonal.
enum class Flip : uint8_t { none, right, half, left, horizontal, vertical, upperLeft, upperRight };
constexpr bool turnsSideways(Flip flip)
{
    return flip == Flip::right || flip == Flip::left || flip >= Flip::upperLeft;
}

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

// One picture in the mix: first cut to `crop` (in its own pixels), then turned, then scaled to `place`
// (in pixels of the output; it may lie outside). A picture is halved while it is more than twice too
// large, then scaled linearly.
struct Layer {
    Picture picture;
    Rect crop;
    Flip flip = Flip::none;
    Rect place;
    double opacity = 1;
    Alpha alpha = Alpha::straight;
};

// What lies under the layers: a colour (0 to 1 each, straight alpha) or a picture of the output's size.
struct Background {
    float red = 0, green = 0, blue = 0, alpha = 1;
    const Picture* picture = nullptr;
};

class Mixer {
public:
    // Layers from the bottom up. The result is premultiplied.
    VC_API void mix(const Picture& out, const Background& background, std::span<const Layer> layers);

private:
    // Where the pixels of a scaled row or column come from: the source pixel before each, and how much (of
    // 256) the next one counts. The source is halved first, so many times.
    struct Axis {
        int halvings = 0;
        std::vector<int32_t> before, share;
        void fill(int source, int length, int first, int end, bool mirrored);
    };
    struct Prepared {
        std::vector<uint32_t> turned; // a picture that had to be turned or repacked first
        Axis across, down;
    };
    std::vector<Prepared> prepared_;
};

class Blur {
public:
    // Spreads the light of each pixel like a bell curve with this standard deviation, in pixels. Both
    // pictures have the same size and format. The result is premultiplied; true when it is opaque.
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
    // Light of `most` nits becomes white, everything up to a fair white stays as bright as it was.
    VC_API static ToneCurve toSdr(float most);
    // SDR white gets so many nits.
    VC_API static ToneCurve toHdr(float white);

    // Both pictures have the same size; an SDR picture may have either format.
    VC_API void apply(const Picture& in, const Picture& out) const;

private:
    std::vector<float> decode_;  // a channel's value to light
    std::vector<float> squeeze_; // how much to dim a pixel whose brightest channel has this light
    std::vector<uint32_t> encode_;
    float colours_[9], brightest_ = 1;
    bool steep_ = false;
};

// Pixel by pixel into a picture of the same size, which may have the other format.
VC_API void copy(const Picture& in, const Picture& out);

// The largest rectangle of this shape inside (or, when it covers, around) a frame, centred.
VC_API Rect fit(double width, double height, int frameWidth, int frameHeight, bool cover = false);

} // namespace vc::texture
