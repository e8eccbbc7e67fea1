#include "picture.h"
#include "tests/harness/process.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <jpeglib.h>
#include <linux/videodev2.h>
#include <string>

namespace fakecam {

bool isCompressed(std::uint32_t format)
{
    return format != V4L2_PIX_FMT_YUYV && format != V4L2_PIX_FMT_NV12 && format != V4L2_PIX_FMT_P010;
}

// Compressed frames are drawn as NV12, too.
void Scene::setup(std::uint32_t format, unsigned width, unsigned height)
{
    if (format == m_format && width == m_width && height == m_height) return;
    m_format = format;
    m_width = width;
    m_height = height;
    m_compressed.clear();
    m_background.assign(std::size_t(width) * height * (format == V4L2_PIX_FMT_YUYV ? 4 : 3) / 2, 0x80);
    static constexpr Colour bars[] = {{180, 128, 128}, {162, 44, 142}, {131, 156, 44}, {112, 72, 58},
                                      {84, 184, 198},  {65, 100, 212}, {35, 212, 114}, {16, 128, 128}};
    for (unsigned i = 0; i < 8; ++i) fill(m_background.data(), width * i / 8, 0, width / 8, height, bars[i]);
    if (isCompressed(format) && format != V4L2_PIX_FMT_MJPEG) compressVideo();
}

void Scene::loadFilm(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    m_film.assign(std::istreambuf_iterator<char>(file), {});
}

std::size_t Scene::limit() const
{
    return std::size_t(m_width) * m_height * (m_format == V4L2_PIX_FMT_P010 ? 3 : 2);
}

void Scene::fill(std::uint8_t* picture, unsigned x, unsigned y, unsigned width, unsigned height,
                 Colour c) const
{
    if (m_format == V4L2_PIX_FMT_MJPEG) { // which uses the full range
        const auto scaled = [](int value, int zero, int range) {
            return std::uint8_t(std::clamp((value - zero) * 255 / range + (zero == 128 ? 128 : 0), 0, 255));
        };
        c = {scaled(c.y, 16, 219), scaled(c.u, 128, 224), scaled(c.v, 128, 224)};
    }
    x &= ~1u, width &= ~1u, y &= ~1u, height &= ~1u;
    for (unsigned row = y; row < y + height; ++row) {
        if (m_format == V4L2_PIX_FMT_YUYV) {
            std::uint8_t* pixel = picture + (std::size_t(row) * m_width + x) * 2;
            const std::uint8_t pair[4] = {c.y, c.u, c.y, c.v};
            for (unsigned i = 0; i < width; i += 2, pixel += 4) std::memcpy(pixel, pair, 4);
            continue;
        }
        std::memset(picture + std::size_t(row) * m_width + x, c.y, width);
        if (row % 2) continue;
        std::uint8_t* chroma = picture + std::size_t(m_width) * (m_height + row / 2) + x;
        for (unsigned i = 0; i < width; i += 2, chroma += 2) chroma[0] = c.u, chroma[1] = c.v;
    }
}

void Scene::mark(std::uint8_t* picture, unsigned number) const
{
    constexpr Colour white{235, 128, 128}, black{16, 128, 128};
    const unsigned square = m_width / 40 & ~1u;
    for (unsigned bit = 0; bit < 8; ++bit)
        fill(picture, bit * square, 0, square, square, number & 0x80 >> bit ? white : black);
    fill(picture, (m_width - 8) * (number % 256) / 256, m_height / 2, 8, m_height / 2, white);
}

std::size_t Scene::write(unsigned number, std::uint8_t* target)
{
    if (isCompressed(m_format)) {
        const auto& picture = compressed(number % 256);
        std::memcpy(target, picture.data(), picture.size());
        return picture.size();
    }
    if (const std::size_t size = m_background.size(), frames = m_film.size() / size; frames > 0) {
        std::memcpy(target, &m_film[number % frames * size], size);
    } else {
        std::memcpy(target, m_background.data(), m_background.size());
        mark(target, number % 256);
    }
    if (m_format != V4L2_PIX_FMT_P010) return m_background.size();
    // P010 has the layout of NV12, with each sample in the upper bits of a 16-bit word. The picture is dimmed
    // to 80 %, which puts the bars near the HDR reference white, where tone mapping does not clip them.
    for (std::size_t i = m_background.size(); i--;) {
        const int zero = i < std::size_t(m_width) * m_height ? 16 : 128;
        const int sample = (zero * 4 + (target[i] - zero) * 16 / 5) << 6;
        target[2 * i] = std::uint8_t(sample);
        target[2 * i + 1] = std::uint8_t(sample >> 8);
    }
    return 2 * m_background.size();
}

void Scene::whiten(std::uint8_t* frame) const
{
    if (m_format == V4L2_PIX_FMT_YUYV || m_format == V4L2_PIX_FMT_NV12)
        fill(frame, 0, 0, m_width, m_height, {235, 128, 128});
}

const std::vector<std::uint8_t>& Scene::compressed(unsigned number)
{
    std::vector<std::uint8_t>& result = m_compressed[number];
    if (!result.empty()) return result;
    std::vector<std::uint8_t> picture = m_background;
    mark(picture.data(), number);

    jpeg_compress_struct encoder{};
    jpeg_error_mgr errors;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &data, &size);
    encoder.image_width = m_width;
    encoder.image_height = m_height;
    encoder.input_components = 3;
    encoder.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&encoder);
    encoder.comp_info[0].h_samp_factor = 2; // 4:2:2, as USB cameras send it
    encoder.comp_info[0].v_samp_factor = 1;
    encoder.dct_method = JDCT_FASTEST;
    encoder.raw_data_in = TRUE;
    jpeg_set_quality(&encoder, 85, TRUE);
    jpeg_start_compress(&encoder, TRUE);
    // Eight lines at a time; luma is read in place, and only the chroma has to be de-interleaved.
    std::vector<std::uint8_t> colours(std::size_t(m_width) * 8);
    JSAMPROW luma[8], u[8], v[8];
    JSAMPARRAY planes[] = {luma, u, v};
    for (unsigned top = 0; top < m_height; top += 8) {
        for (unsigned i = 0; i < 8; ++i) {
            const unsigned row = std::min(top + i, m_height - 1);
            luma[i] = picture.data() + std::size_t(row) * m_width;
            u[i] = colours.data() + std::size_t(i) * m_width;
            v[i] = u[i] + m_width / 2;
            const std::uint8_t* pairs = picture.data() + std::size_t(m_width) * (m_height + row / 2);
            for (unsigned x = 0; x < m_width / 2; ++x) u[i][x] = pairs[x * 2], v[i][x] = pairs[x * 2 + 1];
        }
        jpeg_write_raw_data(&encoder, planes, 8);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    result.assign(data, data + size);
    std::free(data);
    return result;
}

// Encodes all 256 frames at once, with a key frame every 32, like a camera with its own encoder. Each begins
// with an access unit delimiter.
void Scene::compressVideo()
{
    const bool h264 = m_format == V4L2_PIX_FMT_H264;
    const vc::harness::Folder folder;
    std::ofstream pictures(folder / "pictures", std::ios::binary);
    for (unsigned number = 0; number < 256; ++number) {
        std::vector<std::uint8_t> picture = m_background;
        mark(picture.data(), number);
        pictures.write(reinterpret_cast<const char*>(picture.data()), std::streamsize(picture.size()));
    }
    pictures.close();
    const std::string codec = h264 ? "264" : "265", settings = h264 ? "" : ":log-level=none";
    vc::harness::outputOf({"ffmpeg",
                           "-v",
                           "error",
                           "-f",
                           "rawvideo",
                           "-pix_fmt",
                           "nv12",
                           "-r",
                           "60",
                           "-s",
                           std::to_string(m_width) + "x" + std::to_string(m_height),
                           "-i",
                           folder / "pictures",
                           "-pix_fmt",
                           "yuv420p",
                           "-c:v",
                           "libx" + codec,
                           "-preset",
                           "ultrafast",
                           "-x" + codec + "-params",
                           "aud=1:repeat-headers=1:scenecut=0:bframes=0:keyint=32:min-keyint=32" + settings,
                           "-f",
                           h264 ? "h264" : "hevc",
                           folder / "video"});

    const std::string delimiter{"\0\0\0\1", 4}, start = delimiter + (h264 ? '\x09' : '\x46');
    const std::string video = vc::harness::contents(folder / "video");
    std::size_t from = 0;
    for (unsigned number = 0; number < 256; ++number) {
        const std::size_t to = std::min(video.find(start, from + 1), video.size());
        m_compressed[number].assign(video.begin() + std::ptrdiff_t(from), video.begin() + std::ptrdiff_t(to));
        from = to;
    }
}

} // namespace fakecam
