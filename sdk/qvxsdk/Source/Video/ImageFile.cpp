#include "qvxsdk/Source/Video/ImageFile.h"
#include "qvxsdk/Source/Video/PngReader.h"
#include <array>
#include <cmath>
#include <fstream>
#include <vector>

namespace QVXSDK::Source {
namespace {

// How a row or column of the image is divided between one of the smaller image and the next.
struct Share {
    int target;
    float here, next;
    bool completes; // the target gets nothing from later ones

    Share(int index, std::int64_t count, std::int64_t targets)
    {
        const std::int64_t start = index * targets, end = start + targets;
        target = int(start / count);
        const std::int64_t border = (target + 1) * count;
        here = float(std::min(end, border) - start) / float(count);
        next = float(std::max<std::int64_t>(end - border, 0)) / float(count);
        completes = end >= border;
    }
};

// Averages the rows of an image into those of a smaller one. Colours count by their opacity, so that
// invisible ones do not tint the edges.
class Shrinker {
public:
    Shrinker(int width, int height, GdkPixbuf* target)
        : mHeight(height), mTarget(target), mSums(size_t(gdk_pixbuf_get_width(target)) + 1), mLine(mSums)
    {
        for (int x = 0; x < width; ++x) mColumns.emplace_back(x, width, gdk_pixbuf_get_width(target));
    }

    void add(const std::uint8_t* rgba)
    {
        std::ranges::fill(mLine, Pixel{});
        for (const Share& column : mColumns) {
            const float alpha = float(rgba[3]) / 255;
            const Pixel pixel{float(rgba[0]) * alpha, float(rgba[1]) * alpha, float(rgba[2]) * alpha, alpha};
            for (size_t i = 0; i < pixel.size(); ++i) {
                mLine[size_t(column.target)][i] += pixel[i] * column.here;
                mLine[size_t(column.target) + 1][i] += pixel[i] * column.next;
            }
            rgba += 4;
        }
        const Share row(mRow++, mHeight, gdk_pixbuf_get_height(mTarget));
        addLine(row.here);
        if (!row.completes) return;
        write(gdk_pixbuf_get_pixels(mTarget) +
              size_t(row.target) * size_t(gdk_pixbuf_get_rowstride(mTarget)));
        std::ranges::fill(mSums, Pixel{});
        addLine(row.next);
    }

private:
    using Pixel = std::array<float, 4>;

    void addLine(float weight)
    {
        for (size_t x = 0; x < mSums.size(); ++x)
            for (size_t i = 0; i < 4; ++i) mSums[x][i] += mLine[x][i] * weight;
    }

    void write(std::uint8_t* rgba) const
    {
        for (size_t x = 0; x + 1 < mSums.size(); ++x, rgba += 4) {
            const float alpha = mSums[x][3], scale = alpha > 0 ? 1 / alpha : 0;
            for (size_t i = 0; i < 3; ++i)
                rgba[i] = std::uint8_t(std::min(mSums[x][i] * scale + 0.5f, 255.0f));
            rgba[3] = std::uint8_t(std::min(alpha * 255 + 0.5f, 255.0f));
        }
    }

    const int mHeight;
    GdkPixbuf* const mTarget;
    std::vector<Share> mColumns;
    std::vector<Pixel> mSums, mLine;
    int mRow = 0;
};

GstPtr<GdkPixbuf> decodeLargePng(PngReader& png, double scale, GCancellable* cancel, GError** error)
{
    const auto scaled = [&](int side) { return std::max(1, int(std::lround(side * scale))); };
    GstPtr<GdkPixbuf> picture(
        gdk_pixbuf_new(GDK_COLORSPACE_RGB, TRUE, 8, scaled(png.width()), scaled(png.height())));
    if (!picture) {
        g_set_error_literal(error, GDK_PIXBUF_ERROR, GDK_PIXBUF_ERROR_INSUFFICIENT_MEMORY, "Out of memory");
        return {};
    }
    Shrinker shrinker(png.width(), png.height(), picture.get());
    std::vector<std::uint8_t> row(size_t(png.width()) * 4);
    for (int y = 0; y < png.height(); ++y) {
        if (g_cancellable_set_error_if_cancelled(cancel, error)) return {};
        if (!png.readRow(row.data())) {
            g_set_error_literal(error, GDK_PIXBUF_ERROR, GDK_PIXBUF_ERROR_CORRUPT_IMAGE,
                                "The PNG file is damaged");
            return {};
        }
        shrinker.add(row.data());
    }
    return picture;
}

// The stream loader can be cancelled, but accepts a PNG that breaks off. The file loader reports that, so it
// gets the files that lack the closing chunk.
bool isBrokenOff(const std::string& path)
{
    std::ifstream bytes(path, std::ios::binary);
    char signature[4]{}, lastChunk[4]{};
    bytes.read(signature, 4).seekg(-8, std::ios::end).read(lastChunk, 4);
    return std::string_view(signature + 1, 3) == "PNG" && std::string_view(lastChunk, 4) != "IEND";
}

GstPtr<GdkPixbuf> decode(const std::string& path, GCancellable* cancel, GError** error)
{
    int width = 0, height = 0;
    gdk_pixbuf_get_file_info(path.c_str(), &width, &height);
    const double scale = std::sqrt(largestImage / std::max(1.0, double(width) * height));
    if (scale < 1) {
        PngReader png(path);
        if (png.readHeader() && !png.isInterlaced()) return decodeLargePng(png, scale, cancel, error);
    }
    if (isBrokenOff(path)) return GstPtr<GdkPixbuf>(gdk_pixbuf_new_from_file(path.c_str(), error));

    const GstPtr<GFile> file(g_file_new_for_path(path.c_str()));
    const GstPtr<GFileInputStream> stream(g_file_read(file.get(), cancel, error));
    if (!stream) return {};
    GInputStream* const input = G_INPUT_STREAM(stream.get());
    return GstPtr<GdkPixbuf>(scale < 1 ? gdk_pixbuf_new_from_stream_at_scale(
                                             input, std::max(1, int(width * scale)),
                                             std::max(1, int(height * scale)), FALSE, cancel, error)
                                       : gdk_pixbuf_new_from_stream(input, cancel, error));
}

} // namespace

GstPtr<GdkPixbuf> decodeImage(const std::string& path, GCancellable* cancel, GError** error)
{
    const GstPtr<GdkPixbuf> picture = decode(path, cancel, error);
    return GstPtr<GdkPixbuf>(picture ? gdk_pixbuf_apply_embedded_orientation(picture.get()) : nullptr);
}

} // namespace QVXSDK::Source
