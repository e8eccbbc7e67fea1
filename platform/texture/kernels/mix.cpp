#include "platform/texture/kernels/mix.h"
#include <cstring>

namespace vc::texture::VC_KERNEL_SET {
namespace {

// A pixel in one word, with a channel in every other lane of the mask, so that two channels are computed at
// once. Alpha is the topmost lane.
struct Bgra {
    using Word = uint32_t;
    static constexpr int bits = 8, lane = 8;
    static constexpr Word even = 0x00ff00ff, half = 0x00800080, alpha = 0xff000000, belowTop = 0x7f7f7f7f;
    static Word unpack(uint32_t pixel) { return pixel; }
    static uint32_t pack(Word word) { return word; }
};

struct Rgb10 {
    using Word = uint64_t;
    static constexpr int bits = 10, lane = 16;
    static constexpr Word even = 0x0000ffff0000ffff, half = 0x0000020000000200, alpha = 0x03ffull << 48;
    static constexpr Word belowTop = 0x7fff7fff7fff7fff;
    static Word unpack(uint32_t p)
    {
        return Word(p & 1023) | Word(p >> 10 & 1023) << 16 | Word(p >> 20 & 1023) << 32 |
               Word(p >> 30) * 341 << 48;
    }
    static uint32_t pack(Word w)
    {
        return uint32_t(w & 1023) | uint32_t(w >> 16 & 1023) << 10 | uint32_t(w >> 32 & 1023) << 20 |
               uint32_t(((w >> 48) + 170) / 341) << 30;
    }
};

// Blends a and b, with b weighted share/256.
template <class P>
inline typename P::Word between(typename P::Word a, typename P::Word b, uint32_t share)
{
    using Word = typename P::Word;
    constexpr Word round = P::bits == 8 ? Word(0x00800080) : Word(0x0000008000000080);
    const Word s = share, rest = 256 - share;
    const Word low = ((a & P::even) * rest + (b & P::even) * s + round) >> 8 & P::even;
    const Word high = ((a >> P::lane & P::even) * rest + (b >> P::lane & P::even) * s + round) >> 8 & P::even;
    return low | high << P::lane;
}

template <class P>
inline typename P::Word between(typename P::Word a, typename P::Word b, typename P::Word c, uint32_t second,
                                uint32_t third)
{
    using Word = typename P::Word;
    constexpr Word round = P::bits == 8 ? Word(0x00800080) : Word(0x0000008000000080);
    const Word s = second, t = third, rest = 256 - second - third;
    const Word low = ((a & P::even) * rest + (b & P::even) * s + (c & P::even) * t + round) >> 8 & P::even;
    const Word high = ((a >> P::lane & P::even) * rest + (b >> P::lane & P::even) * s +
                       (c >> P::lane & P::even) * t + round) >>
                          8 &
                      P::even;
    return low | high << P::lane;
}

// Blends two with a share of 128, all channels at once.
template <class P>
inline typename P::Word mean(typename P::Word a, typename P::Word b)
{
    return (a | b) - ((a ^ b) >> 1 & P::belowTop);
}

// x / (2^bits - 1) in each lane, rounded.
template <class P>
inline typename P::Word scaled(typename P::Word x)
{
    x += P::half;
    return (x + (x >> P::bits & P::even)) >> P::bits & P::even;
}

// Row loops. The output may alias an input where a pixel depends only on the same pixel; without ivdep the
// compiler would not vectorise them.
template <class P>
struct Rows {
    using Word = typename P::Word;
    static constexpr int top = P::lane * 3;
    static constexpr Word full = (Word(1) << P::bits) - 1;

    static bool opaque(const Word* in, int count)
    {
        Word all = P::alpha;
        for (int i = 0; i < count; ++i) all &= in[i];
        return all == P::alpha;
    }

    static void copy(const Word* in, Word* out, int count)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) out[i] = in[i] | P::alpha;
    }

    static void fill(Word* out, int count, Word value)
    {
        for (int i = 0; i < count; ++i) out[i] = value;
    }

    static void between(const Word* a, const Word* b, int share, Word* out, int count)
    {
        if (share == 128) {
#pragma GCC ivdep
            for (int i = 0; i < count; ++i) out[i] = mean<P>(a[i], b[i]);
            return;
        }
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) out[i] = VC_KERNEL_SET::between<P>(a[i], b[i], share);
    }

    static void halve(const Word* in, Word* out, int width)
    {
        for (int i = 0; i < width / 2; ++i) out[i] = mean<P>(in[2 * i], in[2 * i + 1]);
        if (width & 1) out[width / 2] = in[width - 1];
    }

    static void pick(const Word* in, const int32_t* columns, const int32_t* shares, Word* out, int count)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i)
            out[i] = VC_KERNEL_SET::between<P>(in[columns[i]], in[columns[i] + 1], shares[i]);
    }

    static void pick(const Word* in, const int32_t* columns, const int32_t* second, const int32_t* third,
                     Word* out, int count)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i)
            out[i] = VC_KERNEL_SET::between<P>(in[columns[i]], in[columns[i] + 1], in[columns[i] + 2],
                                               second[i], third[i]);
    }

    static void premultiply(const Word* in, Word* out, int count)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) {
            const Word alpha = in[i] >> top, pixel = in[i] | P::alpha;
            out[i] = scaled<P>((pixel & P::even) * alpha) | scaled<P>((pixel >> P::lane & P::even) * alpha)
                                                                << P::lane;
        }
    }

    // Colours above their alpha, which a filter can produce, would overflow the sums below.
    static void limit(const Word* in, Word* out, int count)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) {
            const Word alpha = in[i] >> top;
            Word result = alpha << top;
            for (int shift = 0; shift < top; shift += P::lane) {
                const Word colour = in[i] >> shift & full;
                result |= (colour < alpha ? colour : alpha) << shift;
            }
            out[i] = result;
        }
    }

    // Straight over premultiplied gives premultiplied: the source is multiplied by its alpha here, and
    // the full value in its alpha channel makes that channel come out right by the same formula.
    static void overStraight(const Word* in, Word* out, int count, int opacity, Word opaque)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) {
            const Word pixel = in[i] | opaque, source = pixel | P::alpha, below = out[i];
            const Word alpha = ((pixel >> top) * opacity + 128) >> 8, rest = full - alpha;
            out[i] = scaled<P>((source & P::even) * alpha + (below & P::even) * rest) |
                     scaled<P>((source >> P::lane & P::even) * alpha + (below >> P::lane & P::even) * rest)
                         << P::lane;
        }
    }

    static void over(const Word* in, Word* out, int count, int opacity, Word opaque)
    {
        const Word factor = (full * opacity + 128) >> 8;
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) {
            const Word pixel = in[i] | opaque, below = out[i];
            // Rounded like the colours, so that the sum stays in its lane.
            const Word rest = full - scaled<P>((pixel >> top) * factor);
            out[i] = scaled<P>((pixel & P::even) * factor + (below & P::even) * rest) |
                     scaled<P>((pixel >> P::lane & P::even) * factor + (below >> P::lane & P::even) * rest)
                         << P::lane;
        }
    }
};

template <class P>
class Band {
    using Word = typename P::Word;
    static constexpr bool packed = sizeof(Word) == 4; // a row can be used in place

public:
    Band(const MixJob& job, uint8_t* scratch) : job_(job)
    {
        for (int i = 0; i < scratchRows; ++i)
            rows_[i] = reinterpret_cast<Word*>(scratch + long(i) * job.scratchRow);
    }

    void mix(int y)
    {
        uint32_t* const out = reinterpret_cast<uint32_t*>(job_.data + y * job_.stride);
        Word* const line = packed ? reinterpret_cast<Word*>(out) : rows_[3];
        int first = job_.count - 1;
        while (first >= 0 && !hidesRow(job_.layers[first], y)) --first;
        if (first < 0) {
            first = 0;
            if (job_.picture)
                load(reinterpret_cast<const uint32_t*>(job_.picture + y * job_.pictureStride), line,
                     job_.width);
            else
                Rows<P>::fill(line, job_.width, P::unpack(job_.colour));
        }
        for (int i = first; i < job_.count; ++i)
            if (covers(job_.layers[i], y)) add(job_.layers[i], y, line);
        if (!packed)
            for (int x = 0; x < job_.width; ++x) out[x] = P::pack(line[x]);
    }

private:
    static bool covers(const MixLayer& layer, int y) { return y >= layer.top && y < layer.bottom; }

    // Whether nothing below the layer can be seen in this row.
    bool hidesRow(const MixLayer& layer, int y) const
    {
        return covers(layer, y) && layer.left == 0 && layer.right == job_.width && layer.opacity == 256 &&
               layer.alpha == MixLayer::ignored;
    }

    void add(const MixLayer& layer, int y, Word* line)
    {
        const int count = layer.right - layer.left;
        const Word opaque = layer.alpha == MixLayer::ignored ? P::alpha : 0;
        const int row = layer.down.first[y - layer.top];
        const int second = layer.down.second[y - layer.top];
        const int third = layer.down.third ? layer.down.third[y - layer.top] : 0;
        const bool same =
            !layer.across.first && !layer.across.halvings && !layer.down.halvings && !second && !third;
        Word* const out = line + layer.left;
        if (layer.yuv && same && layer.opacity == 256 && count == layer.width)
            return convert(layer, yuvRow(layer, row), out);
        const Word* const in =
            same ? raw(layer, row, rows_[0]) + layer.first : scaledRow(layer, row, second, third);
        if (layer.opacity == 256 && (opaque || Rows<P>::opaque(in, count)))
            for (int x = 0; x < count; ++x) out[x] = in[x] | P::alpha;
        else if (same && layer.alpha == MixLayer::straight)
            Rows<P>::overStraight(in, out, count, layer.opacity, opaque);
        else
            Rows<P>::over(in, out, count, layer.opacity, opaque);
    }

    static void load(const uint32_t* in, Word* out, int count)
    {
        for (int x = 0; x < count; ++x) out[x] = P::unpack(in[x]);
    }

    static YuvRow yuvRow(const MixLayer& layer, int row)
    {
        const MixYuv& in = *layer.yuv;
        const long y = in.top + (row < layer.height ? row : layer.height - 1);
        const long chroma = (in.halfHeight ? y / 2 : y) * in.chromaStride;
        YuvRow result = in.samples;
        result.luma += y * in.lumaStride, result.u += chroma, result.v += chroma;
        return result;
    }

    static void convert(const MixLayer& layer, const YuvRow& in, Word* out)
    {
        fromYuv(layer.yuv->factors, in, reinterpret_cast<uint32_t*>(out), layer.width);
    }

    YuvRow halvedYuv(const MixLayer& layer, int row, Word* store)
    {
        const int rows = 1 << layer.down.halvings;
        YuvRow mean = yuvRow(layer, row * rows);
        for (int i = 1; i < rows; ++i)
            mean = blendYuv(mean, yuvRow(layer, row * rows + i), (256 + (i + 1) / 2) / (i + 1),
                            reinterpret_cast<uint8_t*>(store), layer.width);
        return mean;
    }

    // A source row unchanged, except that premultiplied values are clamped.
    const Word* raw(const MixLayer& layer, int row, Word* store)
    {
        if (layer.yuv) {
            convert(layer, yuvRow(layer, row), store);
            return store;
        }
        const uint32_t* in = reinterpret_cast<const uint32_t*>(
            layer.data + (row < layer.height ? row : layer.height - 1) * layer.stride);
        if (!packed) load(in, store, layer.width);
        const Word* const result = packed ? reinterpret_cast<const Word*>(in) : store;
        if (layer.alpha != MixLayer::premultiplied) return result;
        Rows<P>::limit(result, store, layer.width);
        return store;
    }

    // The same, premultiplied: averaging straight alpha would bleed the colour of transparent pixels.
    const Word* averageable(const MixLayer& layer, int row, Word* store)
    {
        const Word* const in = raw(layer, row, store);
        if (layer.alpha != MixLayer::straight || Rows<P>::opaque(in, layer.width)) return in;
        Rows<P>::premultiply(in, store, layer.width);
        return store;
    }

    // Row `row` of a source that was halved so many times.
    const Word* halved(const MixLayer& layer, int row, Word* store, Word* spare)
    {
        const int rows = 1 << layer.down.halvings;
        const Word* mean = averageable(layer, row * rows, store);
        // A running mean over the rows.
        for (int i = 1; i < rows; ++i) {
            const Word* const next = averageable(layer, row * rows + i, spare);
            Rows<P>::between(mean, next, (256 + (i + 1) / 2) / (i + 1), store, layer.width);
            mean = store;
        }
        return mean;
    }

    // Where to store a halved row that the next output row may need again.
    Word* keep(const MixLayer& layer, int row)
    {
        kept_.layer = &layer, kept_.row = row;
        Word* const store = rows_[5];
        rows_[5] = rows_[4], rows_[4] = store;
        return store;
    }

    // The next row, blended into what `rows` holds. `share` is of 256.
    YuvRow addRow(const MixLayer& layer, const YuvRow& rows, int row, int share)
    {
        kept_.samples = halvedYuv(layer, row, keep(layer, row));
        return blendYuv(rows, kept_.samples, share, reinterpret_cast<uint8_t*>(rows_[1]), layer.width);
    }
    const Word* addRow(const MixLayer& layer, const Word* rows, int row, int share)
    {
        kept_.pixels = halved(layer, row, keep(layer, row), rows_[2]);
        Rows<P>::between(rows, kept_.pixels, share, rows_[0], layer.width);
        return rows_[0];
    }

    template <class Row>
    Row blended(const MixLayer& layer, Row rows, int row, int second, int third)
    {
        // The second one's share of the first two.
        if (second) rows = addRow(layer, rows, row + 1, (second * 256 + (256 - third) / 2) / (256 - third));
        if (third) rows = addRow(layer, rows, row + 2, third);
        return rows;
    }

    const Word* blendedRow(const MixLayer& layer, int row, int second, int third)
    {
        const bool known = kept_.layer == &layer && kept_.row == row;
        if (!layer.yuv)
            return blended(layer, known ? kept_.pixels : halved(layer, row, rows_[0], rows_[1]), row, second,
                           third);
        // Blended before it is converted: that is half the bytes, and one conversion.
        convert(layer,
                blended(layer, known ? kept_.samples : halvedYuv(layer, row, rows_[1]), row, second, third),
                rows_[0]);
        return rows_[0];
    }

    const Word* scaledRow(const MixLayer& layer, int row, int second, int third)
    {
        const Word* in = blendedRow(layer, row, second, third);
        int width = layer.width, to = 1;
        for (int i = 0; i < layer.across.halvings; ++i, to = 3 - to) {
            Rows<P>::halve(in, rows_[to], width);
            in = rows_[to];
            width = (width + 1) / 2;
        }
        if (!layer.across.first) return in + layer.first;
        if (width < 3) { // there are no neighbours to read
            const Word last = in[width - 1];
            rows_[0][0] = in[0], rows_[0][1] = rows_[0][2] = last;
            in = rows_[0];
        }
        const int count = layer.right - layer.left;
        if (layer.across.third)
            Rows<P>::pick(in, layer.across.first, layer.across.second, layer.across.third, rows_[to], count);
        else
            Rows<P>::pick(in, layer.across.first, layer.across.second, rows_[to], count);
        return rows_[to];
    }

    const MixJob& job_;
    Word* rows_[scratchRows];
    struct {
        const MixLayer* layer = nullptr;
        int row = 0;
        const Word* pixels = nullptr; // of a BGRA layer
        YuvRow samples{};             // of a YUV layer
    } kept_;
};

template <class P>
void mix(const MixJob& job, int first, int end, uint8_t* scratch)
{
    Band<P> band(job, scratch);
    for (int y = first; y < end; ++y) band.mix(y);
}

} // namespace

void mixBgra(const MixJob& job, int first, int end, uint8_t* scratch)
{
    mix<Bgra>(job, first, end, scratch);
}
void mixRgb10(const MixJob& job, int first, int end, uint8_t* scratch)
{
    mix<Rgb10>(job, first, end, scratch);
}

// Rows first to end of the result, in tiles so that both sides stay in the cache.
void transpose(const uint32_t* in, long inStride, uint32_t* out, int width, int first, int end)
{
    constexpr int tile = 16;
    const long row = inStride / 4;
    for (int x0 = 0; x0 < width; x0 += tile)
        for (int y = first; y < end; ++y)
            for (int x = x0, last = x0 + tile < width ? x0 + tile : width; x < last; ++x)
                out[long(y) * width + x] = in[x * row + y];
}

void bgraToRgb10(const uint32_t* in, uint32_t* out, int count)
{
    for (int i = 0; i < count; ++i) {
        const uint32_t p = in[i], b = p & 255, g = p >> 8 & 255, r = p >> 16 & 255, a = p >> 24;
        out[i] = (r << 2 | r >> 6) | (g << 2 | g >> 6) << 10 | (b << 2 | b >> 6) << 20 | (a + 42) / 85 << 30;
    }
}

void rgb10ToBgra(const uint32_t* in, uint32_t* out, int count)
{
    for (int i = 0; i < count; ++i) {
        const uint32_t p = in[i], r = p >> 2 & 255, g = p >> 12 & 255, b = p >> 22 & 255, a = (p >> 30) * 85;
        out[i] = b | g << 8 | r << 16 | a << 24;
    }
}

} // namespace vc::texture::VC_KERNEL_SET
