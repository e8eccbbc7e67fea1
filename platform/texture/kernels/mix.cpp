#include "platform/texture/kernels/mix.h"
#include <cstring>

namespace vc::texture::VC_KERNEL_SET {
namespace {

// A pixel in one word, a channel in every other lane of the mask, so that two channels are computed at
// once. Alpha is the topmost lane.
struct Bgra {
    using Word = uint32_t;
    static constexpr int bits = 8, lane = 8;
    static constexpr Word even = 0x00ff00ff, half = 0x00800080, alpha = 0xff000000;
    static Word unpack(uint32_t pixel) { return pixel; }
    static uint32_t pack(Word word) { return word; }
};

struct Rgb10 {
    using Word = uint64_t;
    static constexpr int bits = 10, lane = 16;
    static constexpr Word even = 0x0000ffff0000ffff, half = 0x0000020000000200, alpha = 0x03ffull << 48;
    static Word unpack(uint32_t p)
    {
        return Word(p & 1023) | Word(p >> 10 & 1023) << 16 | Word(p >> 20 & 1023) << 32 | Word(p >> 30) * 341 << 48;
    }
    static uint32_t pack(Word w)
    {
        return uint32_t(w & 1023) | uint32_t(w >> 16 & 1023) << 10 | uint32_t(w >> 32 & 1023) << 20 |
               uint32_t(((w >> 48) + 170) / 341) << 30;
    }
};

// a and b, of which b counts share/256.
template <class P> inline typename P::Word between(typename P::Word a, typename P::Word b, uint32_t share)
{
    using Word = typename P::Word;
    constexpr Word round = P::bits == 8 ? Word(0x00800080) : Word(0x0000008000000080);
    const Word s = share, rest = 256 - share;
    const Word low = ((a & P::even) * rest + (b & P::even) * s + round) >> 8 & P::even;
    const Word high = ((a >> P::lane & P::even) * rest + (b >> P::lane & P::even) * s + round) >> 8 & P::even;
    return low | high << P::lane;
}

// x / (2^bits - 1) in each lane, rounded.
template <class P> inline typename P::Word scaled(typename P::Word x)
{
    x += P::half;
    return (x + (x >> P::bits & P::even)) >> P::bits & P::even;
}

template <class P> struct Rows {
    using Word = typename P::Word;

    // Out may be one of the inputs here and below: a pixel depends on the same pixel only, which the
    // compiler must be told or it takes the slow way.
    static void between(const Word* a, const Word* b, int share, Word* out, int count)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i)
            out[i] = VC_KERNEL_SET::between<P>(a[i], b[i], share);
    }

    static void halve(const Word* in, Word* out, int count)
    {
        for (int i = 0; i < count; ++i)
            out[i] = VC_KERNEL_SET::between<P>(in[2 * i], in[2 * i + 1], 128);
    }

    static void pick(const Word* in, const int32_t* columns, const int32_t* shares, Word* out, int count)
    {
        for (int i = 0; i < count; ++i)
            out[i] = VC_KERNEL_SET::between<P>(in[columns[i]], in[columns[i] + 1], shares[i]);
    }

    // The result is premultiplied. A straight source is multiplied by its alpha here; putting the full
    // value into its alpha channel makes that channel come out right by the same formula.
    static void over(const Word* in, Word* out, int count, int opacity, Word opaque)
    {
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) {
            const Word pixel = in[i] | opaque, source = pixel | P::alpha, below = out[i];
            const Word alpha = ((pixel >> top) * opacity + 128) >> 8, rest = full - alpha;
            const Word low = scaled<P>((source & P::even) * alpha + (below & P::even) * rest);
            const Word high = scaled<P>((source >> P::lane & P::even) * alpha + (below >> P::lane & P::even) * rest);
            out[i] = low | high << P::lane;
        }
    }

    // Here a colour can be larger than its alpha, after a filter for example: it must not run over into
    // the next channel, hence one channel at a time.
    static void overPremultiplied(const Word* in, Word* out, int count, int opacity)
    {
        const Word factor = (full * opacity + 128) >> 8;
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) {
            const Word pixel = in[i], below = out[i], rest = full - (((pixel >> top) * opacity + 128) >> 8);
            Word result = 0;
            for (int shift = 0; shift <= top; shift += P::lane) {
                Word sum = (pixel >> shift & full) * factor + (below >> shift & full) * rest + (full + 1) / 2;
                sum = (sum + (sum >> P::bits)) >> P::bits;
                result |= (sum < full ? sum : full) << shift;
            }
            out[i] = result;
        }
    }

    static constexpr int top = P::lane * 3;
    static constexpr Word full = (Word(1) << P::bits) - 1;
};

template <class P> class Band {
    using Word = typename P::Word;

public:
    Band(const MixJob& job, uint8_t* scratch) : job_(job)
    {
        const long row = job.scratch / 4 / long(sizeof(Word));
        for (int i = 0; i < 4; ++i)
            rows_[i] = reinterpret_cast<Word*>(scratch) + i * row;
    }

    void mix(int y)
    {
        uint32_t* const out = reinterpret_cast<uint32_t*>(job_.data + y * job_.stride);
        Word* const line = sizeof(Word) == 4 ? reinterpret_cast<Word*>(out) : rows_[3];
        if (job_.picture) {
            load(reinterpret_cast<const uint32_t*>(job_.picture + y * job_.pictureStride), line, job_.width);
        } else {
            const Word colour = P::unpack(job_.colour);
            for (int x = 0; x < job_.width; ++x)
                line[x] = colour;
        }
        for (int i = 0; i < job_.count; ++i) {
            const MixLayer& layer = job_.layers[i];
            if (y < layer.top || y >= layer.bottom) continue;
            const int count = layer.right - layer.left;
            if (layer.alpha == 1)
                Rows<P>::overPremultiplied(source(layer, y), line + layer.left, count, layer.opacity);
            else
                Rows<P>::over(source(layer, y), line + layer.left, count, layer.opacity, layer.alpha ? P::alpha : 0);
        }
        if (sizeof(Word) != 4)
            for (int x = 0; x < job_.width; ++x)
                out[x] = P::pack(line[x]);
    }

private:
    static void load(const uint32_t* in, Word* out, int count)
    {
        if (sizeof(Word) == 4) {
            std::memcpy(out, in, size_t(count) * 4);
            return;
        }
        for (int x = 0; x < count; ++x)
            out[x] = P::unpack(in[x]);
    }

    // One row of a layer as it appears in the output.
    const Word* source(const MixLayer& layer, int y)
    {
        const int row = layer.rows[y - layer.top], share = layer.rowShares[y - layer.top];
        if (!layer.columns && !share && !layer.halvingsY) {
            const uint32_t* in = reinterpret_cast<const uint32_t*>(layer.data + row * layer.stride) + layer.first;
            if (sizeof(Word) == 4) return reinterpret_cast<const Word*>(in);
            load(in, rows_[0], layer.right - layer.left);
            return rows_[0];
        }
        halved(layer, row, layer.halvingsY, rows_[0], rows_[1]);
        if (share) {
            halved(layer, row + 1, layer.halvingsY, rows_[1], rows_[2]);
            Rows<P>::between(rows_[0], rows_[1], share, rows_[0], layer.width);
        }
        if (!layer.columns) return rows_[0] + layer.first;
        int width = layer.width;
        Word *in = rows_[0], *out = rows_[1];
        in[width] = in[width - 1]; // the last pixel needs a neighbour
        for (int i = 0; i < layer.halvingsX; ++i) {
            Rows<P>::halve(in, out, width = (width + 1) / 2);
            out[width] = out[width - 1];
            Word* const spare = in;
            in = out;
            out = spare;
        }
        Rows<P>::pick(in, layer.columns, layer.columnShares, out, layer.right - layer.left);
        return out;
    }

    // Row `row` of a source that was halved so many times.
    void halved(const MixLayer& layer, int row, int halvings, Word* out, Word* spare)
    {
        const int rows = 1 << halvings;
        load(at(layer, row * rows), out, layer.width);
        // Every further row counts with its share of the mean so far.
        for (int i = 1; i < rows; ++i) {
            load(at(layer, row * rows + i), spare, layer.width);
            Rows<P>::between(out, spare, (256 + (i + 1) / 2) / (i + 1), out, layer.width);
        }
    }

    static const uint32_t* at(const MixLayer& layer, int row)
    {
        return reinterpret_cast<const uint32_t*>(
            layer.data + (row < layer.height ? row : layer.height - 1) * layer.stride);
    }

    const MixJob& job_;
    Word* rows_[4];
};

template <class P> void mix(const MixJob& job, int first, int end, uint8_t* scratch)
{
    Band<P> band(job, scratch);
    for (int y = first; y < end; ++y)
        band.mix(y);
}

} // namespace

void mixBgra(const MixJob& job, int first, int end, uint8_t* scratch) { mix<Bgra>(job, first, end, scratch); }
void mixRgb10(const MixJob& job, int first, int end, uint8_t* scratch) { mix<Rgb10>(job, first, end, scratch); }

// Rows first to end of the result; in tiles, so that neither side leaves the cache.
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
