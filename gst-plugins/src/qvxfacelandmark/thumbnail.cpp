#include "thumbnail.h"
#include <algorithm>
#include <array>
#include <memory>

namespace vc::faces {
namespace {

constexpr int maxRowsPerPixel = 3;
constexpr int maxHeight = 4096;

using Colour = std::array<float, 3>;

// From RGB or YUV in the frame's colorimetry, on a scale of 0 to 255, to BGR bytes.
class ToBgr {
public:
    explicit ToBgr(const GstVideoInfo& info)
        : rgb_(GST_VIDEO_INFO_IS_RGB(&info)), limited_(info.colorimetry.range == GST_VIDEO_COLOR_RANGE_16_235)
    {
        double red, blue;
        if (gst_video_color_matrix_get_Kr_Kb(info.colorimetry.matrix, &red, &blue))
            red_ = float(red), blue_ = float(blue);
    }

    void write(Colour colour, uint8_t* to) const
    {
        if (!rgb_) {
            const float y = limited_ ? (colour[0] - 16) * 255 / 219 : colour[0];
            const float gain = limited_ ? 2 * 255.f / 224 : 2;
            const float b = y + gain * (1 - blue_) * (colour[1] - 128),
                        r = y + gain * (1 - red_) * (colour[2] - 128);
            colour = {r, (y - red_ * r - blue_ * b) / (1 - red_ - blue_), b};
        }
        for (int i = 0; i < 3; ++i) to[i] = uint8_t(std::clamp(colour[2 - i], 0.f, 255.f) + .5f);
    }

private:
    const bool rgb_, limited_;
    float red_ = 0.299f, blue_ = 0.114f;
};

// `Sample` is the type that the format unpacks to: four per pixel, alpha first.
template <class Sample>
void shrink(const GstVideoFrame& frame, Thumbnail& thumbnail)
{
    const int width = frame.info.width, height = frame.info.height;
    const int rows = std::clamp(height / thumbnail.height, 1, maxRowsPerPixel);
    const GstVideoFormatInfo* const format = frame.info.finfo;
    const ToBgr toBgr(frame.info);
    std::vector<Sample> line(4 * size_t(width + 8)); // some formats unpack whole groups of pixels
    std::vector<uint32_t> sums(4 * size_t(width));
    uint8_t* to = thumbnail.pixels.data();
    for (int y = 0; y < thumbnail.height; ++y) {
        std::ranges::fill(sums, 0);
        for (int i = 0; i < rows; ++i) {
            const int row =
                std::min(int((float(y) + (float(i) + .5f) / float(rows)) / thumbnail.scale), height - 1);
            format->unpack_func(format, GST_VIDEO_PACK_FLAG_NONE, line.data(), frame.data, frame.info.stride,
                                0, row, width);
            for (size_t at = 0; at < sums.size(); at += 4)
                for (size_t channel = 0; channel < 4; ++channel) sums[at + channel] += line[at + channel];
        }
        for (int x = 0; x < Thumbnail::width; ++x, to += 3) {
            const auto edge = [&](int column) {
                return (column * width + Thumbnail::width / 2) / Thumbnail::width;
            };
            const int first = std::min(edge(x), width - 1), end = std::max(edge(x + 1), first + 1);
            const float weight = 1 / float(rows * (end - first) * (sizeof(Sample) == 2 ? 257 : 1));
            Colour mean{};
            for (int column = first; column < end; ++column)
                for (int i = 0; i < 3; ++i) mean[i] += float(sums[4 * column + 1 + i]) * weight;
            toBgr.write(mean, to);
        }
    }
}

} // namespace

std::optional<Thumbnail> makeThumbnail(GstBuffer* buffer, const GstVideoInfo& info)
{
    if (info.width <= 0 || !info.finfo->unpack_func) return {};
    const int64_t height = int64_t(info.height) * Thumbnail::width / info.width;
    GstVideoFrame frame;
    if (height < 1 || height > maxHeight || !gst_video_frame_map(&frame, &info, buffer, GST_MAP_READ))
        return {};
    const std::unique_ptr<GstVideoFrame, decltype(&gst_video_frame_unmap)> mapped(&frame,
                                                                                  gst_video_frame_unmap);

    Thumbnail thumbnail{int(height), float(Thumbnail::width) / float(info.width),
                        std::vector<uint8_t>(3 * Thumbnail::width * height)};
    if (gst_video_format_get_info(info.finfo->unpack_format)->bits > 8)
        shrink<uint16_t>(frame, thumbnail);
    else
        shrink<uint8_t>(frame, thumbnail);
    return thumbnail;
}

} // namespace vc::faces
