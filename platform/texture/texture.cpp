#include "platform/texture/texture.h"
#include "platform/rows/rows.h"
#include "platform/texture/kernels/mix.h"
#include "platform/texture/yuv.h"
#include "platform/texture/yuvrows.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace vc::texture {
namespace {

struct Kernels {
    decltype(&v3::mixBgra) mix[2];
    decltype(&v3::transpose) transpose;
    decltype(&v3::bgraToRgb10) repack[2]; // to Format
};

const Kernels& kernels()
{
    static const Kernels chosen =
        __builtin_cpu_supports("x86-64-v3")
            ? Kernels{{v3::mixBgra, v3::mixRgb10}, v3::transpose, {v3::rgb10ToBgra, v3::bgraToRgb10}}
            : Kernels{{baseline::mixBgra, baseline::mixRgb10},
                      baseline::transpose,
                      {baseline::rgb10ToBgra, baseline::bgraToRgb10}};
    return chosen;
}

constexpr int bandRows = 16; // even, because two rows may share their chroma

uint32_t packed(const Background& b, Format format)
{
    const auto channel = [](float value, int most) {
        return uint32_t(std::lround(std::clamp(value, 0.f, 1.f) * most));
    };
    const float a = std::clamp(b.alpha, 0.f, 1.f);
    if (format == Format::bgra)
        return channel(b.blue * a, 255) | channel(b.green * a, 255) << 8 | channel(b.red * a, 255) << 16 |
               channel(a, 255) << 24;
    return channel(b.red * a, 1023) | channel(b.green * a, 1023) << 10 | channel(b.blue * a, 1023) << 20 |
           channel(a, 3) << 30;
}

Rect inside(Rect r, int width, int height)
{
    const int x = std::clamp(r.x, 0, width), y = std::clamp(r.y, 0, height);
    return {x, y, std::clamp(r.width, 0, width - x), std::clamp(r.height, 0, height - y)};
}

// Converts a layer to the output's format and, for 90-degree rotations, transposes it.
Picture turned(Picture in, Rect crop, Flip flip, Format format, std::vector<uint32_t>& store)
{
    in.data += long(crop.y) * in.stride + crop.x * 4L;
    in.width = crop.width, in.height = crop.height;
    const bool sideways = turnsSideways(flip), repack = in.format != format;
    if (!sideways && !repack) return in;

    const int width = sideways ? in.height : in.width, height = sideways ? in.width : in.height;
    store.resize(size_t(width) * size_t(height));
    uint32_t* const out = store.data();
    rows::run(height, bandRows, [&](int first, int end) {
        if (sideways)
            kernels().transpose(reinterpret_cast<uint32_t*>(in.data), in.stride, out, width, first, end);
        for (int y = first; repack && y < end; ++y) {
            uint32_t* const row = out + long(y) * width;
            const auto* const from = reinterpret_cast<uint32_t*>(in.data + long(y) * in.stride);
            kernels().repack[int(format)](sideways ? row : from, row, width);
        }
    });
    return {reinterpret_cast<uint8_t*>(out), width * 4, width, height, format};
}

// Whether the row kernels can convert a YUV layer. They cannot start at the second pixel of a pair.
bool convertsRows(const Layer& layer, Rect crop, Format format)
{
    return layer.yuv.luma && format == Format::bgra && !turnsSideways(layer.flip) && crop.x % 2 == 0;
}

MixYuv cropped(const Yuv& in, const YuvColours& colours, Rect crop)
{
    const YuvRow samples{in.luma + long(crop.x) * in.lumaStep, in.u + long(crop.x / 2) * in.chromaStep,
                         in.v + long(crop.x / 2) * in.chromaStep, in.lumaStep, in.chromaStep};
    return {factorsOf(colours), samples, in.lumaStride, in.chromaStride, crop.y, in.halfHeight};
}

Picture converted(const Layer& layer, std::vector<uint32_t>& store)
{
    const int width = layer.yuv.width, height = layer.yuv.height;
    store.resize(size_t(width) * size_t(height));
    const Picture result{reinterpret_cast<uint8_t*>(store.data()), width * 4, width, height};
    fromYuv(layer.yuv, layer.colours, result);
    return result;
}

// A 90-degree rotation is a transposition (see above) followed by one of these flips.
bool mirrorsColumns(Flip f)
{
    return f == Flip::right || f == Flip::half || f == Flip::horizontal || f == Flip::upperRight;
}
bool mirrorsRows(Flip f)
{
    return f == Flip::left || f == Flip::half || f == Flip::vertical || f == Flip::upperRight;
}

} // namespace

void Mixer::Axis::fill(int source, int length, int from, int end, bool mirrored)
{
    double step = double(source) / length;
    for (halvings = 0; halvings < 8 && step >= 2; step /= 2) ++halvings;
    const int pixels = (source + (1 << halvings) - 1) >> halvings;
    hasThird = step > 1;
    for (auto* list : {&first, &second, &third}) list->resize(size_t(end - from));
    // The mean of one pixel's width is linear interpolation.
    const double width = std::clamp(step, 1., 2.);
    for (int i = from; i < end; ++i) {
        const int at = mirrored ? length - 1 - i : i;
        const double start = std::clamp((at + .5) * step - width / 2, 0., std::max(pixels - width, 0.));
        const int pixel = std::clamp(int(start), 0, std::max(pixels - (hasThird ? 3 : 2), 0));
        const auto weightBefore = [&](int edge) {
            return int(std::lround(256 * std::clamp((edge - start) / width, 0., 1.)));
        };
        first[size_t(i - from)] = pixel;
        second[size_t(i - from)] = weightBefore(pixel + 2) - weightBefore(pixel + 1);
        third[size_t(i - from)] = 256 - weightBefore(pixel + 2);
    }
}

MixAxis Mixer::Axis::weights() const
{
    return {first.data(), second.data(), hasThird ? third.data() : nullptr, halvings};
}

void Mixer::mix(const Picture& out, const Background& background, std::span<const Layer> layers,
                const YuvCopy* copy)
{
    std::vector<MixLayer> visible;
    std::vector<MixYuv> yuvs;
    yuvs.reserve(layers.size()); // the layers point into it
    if (prepared_.size() < layers.size()) prepared_.resize(layers.size());
    int widest = out.width;
    for (size_t i = 0; i < layers.size(); ++i) {
        const Layer& layer = layers[i];
        const bool isYuv = layer.yuv.luma;
        const Rect crop = inside(layer.crop, isYuv ? layer.yuv.width : layer.picture.width,
                                 isYuv ? layer.yuv.height : layer.picture.height);
        const Rect place = layer.place;
        const int left = std::max(place.x, 0), top = std::max(place.y, 0);
        const int right = int(std::min<long>(long(place.x) + place.width, out.width));
        const int bottom = int(std::min<long>(long(place.y) + place.height, out.height));
        const int opacity = int(std::lround(std::clamp(layer.opacity, 0., 1.) * 256));
        if (left >= right || top >= bottom || !crop.width || !crop.height || !opacity) continue;

        auto& [store, storeOfYuv, across, down] = prepared_[i];
        const MixYuv* yuv = nullptr;
        Picture in{nullptr, 0, crop.width, crop.height};
        if (convertsRows(layer, crop, out.format))
            yuv = &yuvs.emplace_back(cropped(layer.yuv, layer.colours, crop));
        else
            in = turned(isYuv ? converted(layer, storeOfYuv) : layer.picture, crop, layer.flip, out.format,
                        store);
        across.fill(in.width, place.width, left - place.x, right - place.x, mirrorsColumns(layer.flip));
        down.fill(in.height, place.height, top - place.y, bottom - place.y, mirrorsRows(layer.flip));
        const bool same = in.width == int64_t(place.width) << across.halvings && !mirrorsColumns(layer.flip);
        MixAxis columns = across.weights();
        if (same) columns.first = nullptr;
        visible.push_back({yuv, in.data, in.stride, in.width, in.height, left, right, top, bottom, columns,
                           down.weights(), left - place.x, opacity,
                           int(isYuv ? Alpha::ignored : layer.alpha)});
        widest = std::max(widest, in.width);
    }

    const Picture* const under = background.picture;
    const MixJob job{out.data,
                     out.stride,
                     out.width,
                     packed(background, out.format),
                     under ? under->data : nullptr,
                     under ? under->stride : 0,
                     visible.data(),
                     int(visible.size()),
                     (widest + 16) * 8L};
    const YuvFactors factors = copy ? factorsOf(copy->colours) : YuvFactors{};
    rows::run(out.height, bandRows, [&](int first, int end) {
        thread_local std::vector<uint64_t> scratch;
        const size_t needed = size_t(job.scratchRow) * scratchRows / sizeof(uint64_t);
        if (scratch.size() < needed) scratch.resize(needed);
        kernels().mix[int(out.format)](job, first, end, reinterpret_cast<uint8_t*>(scratch.data()));
        if (copy) toYuvRows(out, factors, copy->frame, first, end);
    });
}

void copy(const Picture& in, const Picture& out)
{
    rows::run(in.height, bandRows, [&](int first, int end) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const from = in.data + long(y) * in.stride;
            uint8_t* const to = out.data + long(y) * out.stride;
            if (in.format == out.format)
                std::memcpy(to, from, size_t(in.width) * 4);
            else
                kernels().repack[int(out.format)](reinterpret_cast<const uint32_t*>(from),
                                                  reinterpret_cast<uint32_t*>(to), in.width);
        }
    });
}

Rect fit(double width, double height, int frameWidth, int frameHeight, bool cover)
{
    if (width <= 0 || height <= 0) return {0, 0, frameWidth, frameHeight};
    const double across = frameWidth / width, down = frameHeight / height;
    const double scale = cover ? std::max(across, down) : std::min(across, down);
    const int w = int(std::lround(width * scale)), h = int(std::lround(height * scale));
    return {(frameWidth - w) / 2, (frameHeight - h) / 2, std::max(w, 1), std::max(h, 1)};
}

} // namespace vc::texture
