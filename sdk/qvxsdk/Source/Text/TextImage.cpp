#include "qvxsdk/Source/Text/TextImage.h"
#include "platform/gst/ptr.h"
#include "platform/texture/texture.h"
#include "qvxsdk/Source/Text/Fonts.h"
#include <cstring>
#include <fontconfig/fontconfig.h>
#include <memory>
#include <pango/pangocairo.h>
#include <utility>

namespace QVXSDK::Source {
namespace {

constexpr int outlineWidth = 1;

using Layout = GstPtr<PangoLayout>;

// The application can register fonts at any time, but each thread's font map only knows those that it began
// with.
void findNewFonts()
{
    thread_local int known = 0;
    const FcFontSet* const registered = FcConfigGetFonts(nullptr, FcSetApplication);
    const int count = registered ? registered->nfont : 0;
    if (std::exchange(known, count) != count) pango_cairo_font_map_set_default(nullptr);
}

// Smoothing by the subpixels of the user's own screen would colour the edges in the mix. Nothing but "good"
// turns it off: a desktop's setting goes before "gray".
void smoothInGrey(PangoLayout* layout)
{
    cairo_font_options_t* const options = cairo_font_options_create();
    cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GOOD);
    pango_cairo_context_set_font_options(pango_layout_get_context(layout), options);
    cairo_font_options_destroy(options);
}

Layout makeLayout(cairo_t* target, const QvxTextParam& text)
{
    findNewFonts();
    Layout layout(pango_cairo_create_layout(target));
    smoothInGrey(layout.get());
    pango_layout_set_text(layout.get(), text.mText.getString(), -1);
    pango_layout_set_font_description(layout.get(), findFont(text).get());
    return layout;
}

QvxResolution sizeOf(PangoLayout* layout, const QvxTextParam& text)
{
    QvxResolution size;
    pango_layout_get_size(layout, &size.mWidth, &size.mHeight);
    const int border = text.mOutline ? 2 * outlineWidth : 0;
    return {size.mWidth / PANGO_SCALE + border, size.mHeight / PANGO_SCALE + border};
}

// Only the text is drawn, so only its colours have to be converted.
void useColour(cairo_t* target, const QvxColor& colour, bool hdr)
{
    if (!hdr) {
        cairo_set_source_rgb(target, colour.mRed / 255., colour.mGreen / 255., colour.mBlue / 255.);
        return;
    }
    using namespace vc::texture;
    constexpr float paperWhite = 203; // as for all other SDR sources
    static const ToneCurve curve = ToneCurve::toHdr(paperWhite);
    std::uint8_t in[4] = {std::uint8_t(colour.mBlue), std::uint8_t(colour.mGreen), std::uint8_t(colour.mRed),
                          255};
    std::uint32_t out = 0;
    curve.apply({in, 4, 1, 1, Format::bgra},
                {reinterpret_cast<std::uint8_t*>(&out), 4, 1, 1, Format::rgb10a2});
    cairo_set_source_rgb(target, (out & 1023) / 1023., (out >> 10 & 1023) / 1023.,
                         (out >> 20 & 1023) / 1023.);
}

// `indent` is the share of the free width that lies to the left of each line. Pango's own alignment swaps
// left and right in paragraphs that run from right to left.
void showAt(cairo_t* target, PangoLayout* layout, double indent, int x, int y)
{
    const std::unique_ptr<PangoLayoutIter, void (*)(PangoLayoutIter*)> iterator(pango_layout_get_iter(layout),
                                                                                pango_layout_iter_free);
    do {
        PangoLayoutLine* const line = pango_layout_iter_get_line_readonly(iterator.get());
        PangoRectangle area;
        pango_layout_line_get_extents(line, nullptr, &area);
        const int left = int(indent * (pango_layout_get_width(layout) - area.width)) - area.x;
        const int baseline = pango_layout_iter_get_baseline(iterator.get());
        cairo_move_to(target, x + PANGO_PIXELS(left), y + double(baseline) / PANGO_SCALE);
        pango_cairo_show_layout_line(target, line);
    } while (pango_layout_iter_next_line(iterator.get()));
}

void write(cairo_t* target, const QvxTextParam& text, bool hdr)
{
    const Layout layout = makeLayout(target, text);
    pango_layout_set_width(layout.get(), text.mSize.mWidth * PANGO_SCALE);
    pango_layout_set_wrap(layout.get(), PANGO_WRAP_WORD);
    const double indent = text.mHorizontalAlignment == 1 ? 0.5 : text.mHorizontalAlignment == 2 ? 1 : 0;
    const int space = text.mSize.mHeight - sizeOf(layout.get(), text).mHeight;
    const int y = text.mVerticalAlignment == 1 ? space / 2 : text.mVerticalAlignment == 2 ? space : 0;
    if (text.mOutline) {
        useColour(target, text.mOutlineColor, hdr);
        for (int dy = -outlineWidth; dy <= outlineWidth; ++dy)
            for (int dx = -outlineWidth; dx <= outlineWidth; ++dx)
                if (dx || dy) showAt(target, layout.get(), indent, dx, y + dy);
    }
    useColour(target, text.mTextColor, hdr);
    showAt(target, layout.get(), indent, 0, y);
}

} // namespace

void drawText(const QvxTextParam& text, std::uint8_t* pixels, bool hdr)
{
    const int stride = text.mSize.mWidth * 4;
    std::memset(pixels, 0, std::size_t(stride) * text.mSize.mHeight);
    cairo_surface_t* const surface = cairo_image_surface_create_for_data(
        pixels, CAIRO_FORMAT_ARGB32, text.mSize.mWidth, text.mSize.mHeight, stride);
    cairo_t* const target = cairo_create(surface);
    write(target, text, hdr);
    cairo_destroy(target);
    cairo_surface_flush(surface);
    cairo_surface_destroy(surface);
}

QvxResult QvxTextParam::getTextImage(QvxImage& image) const
{
    if (!canDraw(mSize)) return FAILED;
    std::vector<std::uint8_t> pixels(std::size_t(mSize.mWidth) * mSize.mHeight * 4);
    drawText(*this, pixels.data());
    image.setImage(IMAGE_FORMAT_BGRA, mSize, reinterpret_cast<const char*>(pixels.data()), pixels.size());
    return SUCCESS;
}

// Without a width nothing wraps.
void QvxTextParam::getTextSize(int& width, int& height) const
{
    cairo_surface_t* const surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, 0, 0);
    cairo_t* const target = cairo_create(surface);
    const QvxResolution size = sizeOf(makeLayout(target, *this).get(), *this);
    cairo_destroy(target);
    cairo_surface_destroy(surface);
    width = size.mWidth;
    height = size.mHeight;
}

} // namespace QVXSDK::Source
