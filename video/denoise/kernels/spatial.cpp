#include "video/denoise/kernels/jobs.h"
#include "video/simd.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

constexpr int margin = SpatialTile::margin;
using Row = SpatialTile::Row;

// 2^(biased - 127) to 0.3 %, built directly as the bits of a float.
VC_INLINE Floats roughExp2(Floats biased)
{
    biased = max(biased, 60.f); // keeps the products clear of denormals
    const Floats fraction = biased - floor(biased);
    return Floats(truncated((biased - 0.3435f * (fraction - fraction * fraction)) * 8388608.f));
}

// One tile. Its coordinates start at 0 and extend into the margins on all sides.
class Denoiser {
public:
    Denoiser(const SpatialJob& job, int left, int top, SpatialTile& tile)
        : in_(job.in), out_(job.out), set_(job.settings), left_(left), top_(top),
          width_(in_.width - left < tile.width ? in_.width - left : tile.width),
          height_(in_.height - top < tile.height ? in_.height - top : tile.height),
          // With colours in these units, a weight is 2 to the power of minus the squared distance.
          scale_(set_.radius ? 1.2011224f / set_.weight : 1), rows_(tile.rows + tile.maxRadius),
          own_(tile.ownSums)
    {
    }

    template <class Pixel>
    void run()
    {
        const int reach = set_.radius > 2 ? set_.radius : 2;
        for (int y = -reach; y < height_ + reach; ++y) convert<Pixel>(y);
        for (int y = -1; set_.sharpness != 0 && y <= height_; ++y) measureGradient(y);
        for (int y = -set_.radius; y < height_; ++y) {
            if (set_.radius) weighPairs(y);
            if (y >= 0) finish<Pixel>(y);
        }
    }

private:
    template <class Pixel>
    void convert(int y)
    {
        Row& row = rows_[y];
        const uint32_t* const pixels = in_.row(clampIndex(top_ + y, in_.height));
        for (int x = -16; x < width_ + 16; x += lanes) {
            const Rgb c = Pixel::colour(loadClamped(pixels, left_ + x, in_.width));
            store(row.luma + margin + x, luma(c));
            store(row.colour[0] + margin + x, luma(c) * scale_);
            store(row.colour[1] + margin + x, dot(c, -0.168736f, -0.331264f, 0.5f) * scale_);
            store(row.colour[2] + margin + x, dot(c, 0.5f, -0.418688f, -0.081312f) * scale_);
        }
        __builtin_memset(row.sums, 0, sizeof row.sums);
    }

    VC_INLINE Floats lumaAt(int x, int y) const { return load(rows_[y].luma + margin + x); }

    void measureGradient(int y)
    {
        for (int x = -1; x <= width_; x += lanes) {
            const Floats falling = lumaAt(x + 1, y + 1) - lumaAt(x - 1, y - 1);
            const Floats rising = lumaAt(x + 1, y - 1) - lumaAt(x - 1, y + 1);
            const Floats gx = falling + rising + 2.f * (lumaAt(x + 1, y) - lumaAt(x - 1, y));
            const Floats gy = falling - rising + 2.f * (lumaAt(x, y + 1) - lumaAt(x, y - 1));
            store(rows_[y].gradient + margin + x, sqrt(gx * gx + gy * gy));
        }
    }

    // Two pixels have the same weight for each other. Each pair is therefore weighed once, from the pixel
    // that comes first in reading order, and added to the sums of both.
    void weighPairs(int y)
    {
        __builtin_memset(own_, 0, 4 * sizeof *own_);
        const int radius = set_.radius;
        for (int dx = -radius; dx <= radius; ++dx) {
            const int nearest = y < 0 ? -y : dx > 0 ? 0 : 1;
            const int first = dx > 0 ? -((dx + lanes - 1) / lanes * lanes) : 0,
                      end = dx < 0 ? width_ - dx : width_;
            for (int x = margin + first; x < margin + end; x += lanes)
                weighColumn(rows_[y], x, rows_ + y + nearest, rows_ + y + radius, x + dx);
        }
    }

    VC_INLINE void weighColumn(const Row& row, int x, Row* other, const Row* last, int otherX)
    {
        const Floats centre[] = {load(row.colour[0] + x), load(row.colour[1] + x), load(row.colour[2] + x)};
        Floats own[4];
        for (int c = 0; c < 4; ++c) own[c] = load(own_[c] + x);
        for (; other <= last; ++other) {
            Floats d[3];
            for (int c = 0; c < 3; ++c) d[c] = load(other->colour[c] + otherX) - centre[c];
            const Floats weight = roughExp2(127.f - d[0] * d[0] - d[1] * d[1] - d[2] * d[2]);
            for (int c = 0; c < 3; ++c) {
                own[c] += weight * d[c];
                store(other->sums[c] + otherX, load(other->sums[c] + otherX) - weight * d[c]);
            }
            own[3] += weight;
            store(other->sums[3] + otherX, load(other->sums[3] + otherX) + weight);
        }
        for (int c = 0; c < 4; ++c) store(own_[c] + x, own[c]);
    }

    // How far the mean lies from the pixel's own colour.
    VC_INLINE Rgb meanOffset(int x, int y) const
    {
        const auto sum = [&](int c) {
            return load(rows_[y].sums[c] + margin + x) + load(own_[c] + margin + x);
        };
        const Floats factor = 1.f / ((sum(3) + 1.f) * scale_);
        const Floats light = sum(0) * factor, cb = sum(1) * factor, cr = sum(2) * factor;
        return {light + 1.402f * cr, light - 0.344136f * cb - 0.714136f * cr, light + 1.772f * cb};
    }

    VC_INLINE Floats crossSum(int x, int y) const
    {
        return lumaAt(x - 1, y) + lumaAt(x + 1, y) + lumaAt(x, y - 1) + lumaAt(x, y + 1);
    }

    VC_INLINE Floats lumaGain(Floats light, int x, int y) const
    {
        const Floats difference = crossSum(x, y) * 0.25f - light;
        return 1.f + where((abs(difference) < set_.lumaThreshold) & (light > 1e-6f),
                           set_.lumaStrength * difference / light);
    }

    VC_INLINE Floats sharpenGain(int x, int y) const
    {
        Floats gradients{}, around{};
        for (int dy = -1; dy <= 1; ++dy)
            for (int dx = -1; dx <= 1; ++dx) {
                gradients += load(rows_[y + dy].gradient + margin + x + dx);
                around += lumaAt(x + dx, y + dy);
            }
        return 2.f / 9 * set_.sharpness * (9.f * lumaAt(x, y) - around) * gradients;
    }

    template <class Pixel>
    void finish(int y)
    {
        for (int x = 0; x < width_; x += lanes) {
            const Words pixels = loadClamped(in_.row(top_ + y), left_ + x, in_.width);
            Rgb mean = Pixel::colour(pixels);
            if (set_.radius) mean = mean + meanOffset(x, y);
            Floats gain = lumaGain(luma(mean), x, y);
            if (set_.sharpness != 0) gain += sharpenGain(x, y);
            storeClipped(out_.row(top_ + y), left_ + x, out_.width,
                         Pixel::pack(mean * gain) | (pixels & Pixel::alphaBits));
        }
    }

    const Frame in_, out_;
    const SpatialSettings set_;
    const int left_, top_, width_, height_;
    const float scale_;
    Row* const rows_;
    float (*const own_)[SpatialTile::width + 2 * margin]; // the sums that the current row collects for itself
};

} // namespace

[[gnu::flatten]] void denoiseTile(const SpatialJob& job, int left, int top, SpatialTile& tile)
{
    withLayout(job.in.format, [&]<class Pixel>(Pixel) { Denoiser(job, left, top, tile).run<Pixel>(); });
}

} // namespace vc::video::VC_KERNEL_SET
