// Moves pixels in and out of the planes, and measures them.
#include "video/chromakey/kernels/pixels.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

template <class From, class To>
void convertRow(const uint32_t* from, uint32_t* to, int width)
{
    if constexpr (From::red == To::red && From::green == To::green) {
        __builtin_memcpy(to, from, width * sizeof *to);
    } else {
        for (int x = 0; x < width; x += lanes) {
            const Words pixels = loadClamped(from, x, width);
            storeClipped(to, x, width, To::pack(From::colour(pixels), From::alpha(pixels)));
        }
    }
}

} // namespace

void importRows(const Frame& from, const Texels& to, int first, int end)
{
    withLayout(from.format, [&]<class Pixel>(Pixel) {
        for (int y = first; y < end; ++y) {
            convertRow<Pixel, Bgra>(from.row(y), to.at(0, y), to.width);
            extendRow(to, y);
        }
    });
}

void exportRows(const Texels& from, const Frame& to, int first, int end)
{
    withLayout(to.format, [&]<class Pixel>(Pixel) {
        for (int y = first; y < end; ++y) convertRow<Bgra, Pixel>(from.at(0, y), to.row(y), to.width);
    });
}

void measurePlate(const PlatePlanes& plate, int first, int end)
{
    for (int y = first; y < end; ++y)
        for (int x = 0; x < plate.colour.width; x += lanes) {
            const Rgb colour = Bgra::colour(load(plate.colour.at(x, y)));
            const Lab lab = toLab(decode(colour));
            store(plate.lab[0].at(x, y), lab.l);
            store(plate.lab[1].at(x, y), lab.a);
            store(plate.lab[2].at(x, y), lab.b);
            store(plate.luminance.at(x, y), luminance(colour));
        }
}

void countHues(const Texels& frame, int first, int end, uint32_t* histogram)
{
    constexpr int inset = 50;
    for (int y = first < inset ? inset : first; y < end && y < frame.height - inset; ++y)
        for (int x = inset; x < frame.width - inset; x += lanes) {
            const Rgb c = Bgra::colour(load(frame.at(x, y)));
            const Mask green = (c.g > c.b) & (c.g > c.r) & (saturation(c) > 0.1f + tie) & (c.g > 0.1f) &
                               (c.g < 0.9f) & (columns(x) < float(frame.width - inset));
            const Ints bins = truncated((hue(c) + tie) * float(hueBins));
            for (int i = 0; i < lanes; ++i)
                if (green[i]) ++histogram[bins[i]];
        }
}

} // namespace vc::video::VC_KERNEL_SET
