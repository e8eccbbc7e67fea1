#include "media.h"
#include "process.h"
#include "tone.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>
#include <stdexcept>

namespace vc::harness {
namespace {

double number(const std::map<std::string, std::string>& properties, const std::string& key)
{
    const auto found = properties.find(key);
    return found == properties.end() ? 0 : std::atof(found->second.c_str());
}

Media::Stream stream(const std::map<std::string, std::string>& properties)
{
    Media::Stream stream;
    stream.properties = properties;
    stream.index = int(number(properties, "index"));
    stream.kind = stream.properties["codec_type"];
    stream.codec = stream.properties["codec_name"];
    stream.width = unsigned(number(properties, "width"));
    stream.height = unsigned(number(properties, "height"));
    stream.rate = unsigned(number(properties, "sample_rate"));
    stream.channels = unsigned(number(properties, "channels"));
    return stream;
}

} // namespace

std::uint32_t Picture::colour(unsigned x, unsigned y) const
{
    if (x >= width || y >= height) throw std::out_of_range("outside the picture");
    const std::uint8_t* pixel = bgra.data() + (std::size_t(y) * width + x) * 4;
    return std::uint32_t(pixel[2]) << 16 | std::uint32_t(pixel[1]) << 8 | pixel[0];
}

double Picture::grain() const
{
    double sum = 0, squares = 0;
    int count = 0;
    for (unsigned y = height / 4; y < height * 3 / 4; ++y)
        for (unsigned x = width / 4; x < width * 3 / 4; ++x, ++count) {
            const double value = colour(x, y) >> 8 & 0xff;
            sum += value;
            squares += value * value;
        }
    return std::sqrt(squares / count - sum / count * sum / count);
}

bool near(std::uint32_t colour, std::uint32_t expected, int tolerance)
{
    for (const int shift : {0, 8, 16})
        if (std::abs(int(colour >> shift & 0xff) - int(expected >> shift & 0xff)) > tolerance) return false;
    return true;
}

// ffprobe writes sections: [PACKET] key=value … [/PACKET].
Media::Media(std::filesystem::path file) : m_file(std::move(file))
{
    std::istringstream lines(outputOf({"ffprobe", "-v", "error", "-show_streams", "-show_packets", m_file}));
    std::map<std::string, std::string> section;
    std::vector<std::map<std::string, std::string>> packets;
    for (std::string line; std::getline(lines, line);) {
        const auto at = line.find('=');
        if (line == "[/STREAM]") m_streams.push_back(stream(section));
        if (line == "[/PACKET]") packets.push_back(section);
        if (line == "[STREAM]" || line == "[PACKET]") section.clear();
        if (at != std::string::npos) section[line.substr(0, at)] = line.substr(at + 1);
    }
    for (const auto& packet : packets) {
        Stream& stream = m_streams.at(std::size_t(number(packet, "stream_index")));
        const double time = number(packet, "pts_time");
        ++stream.frames;
        stream.times.push_back(time);
        stream.decodeTimes.push_back(number(packet, "dts_time"));
        stream.duration = std::max(stream.duration, time + number(packet, "duration_time"));
    }
    for (Stream& stream : m_streams) std::sort(stream.times.begin(), stream.times.end());
}

const Media::Stream& Media::find(const std::string& kind, unsigned number) const
{
    for (const Stream& stream : m_streams)
        if (stream.kind == kind && number-- == 0) return stream;
    throw std::runtime_error(m_file.string() + " has no such " + kind);
}

double Media::longestGap(const Stream& stream) const
{
    double gap = 0;
    for (std::size_t i = 1; i < stream.times.size(); ++i)
        gap = std::max(gap, stream.times[i] - stream.times[i - 1]);
    return gap;
}

double Media::longestAudioHole(unsigned audio) const
{
    constexpr double packetSamples = 1024; // AAC
    const Stream& stream = find("audio", audio);
    return std::max(0.0, longestGap(stream) - packetSamples / stream.rate);
}

Picture Media::picture(double seconds, unsigned video) const
{
    const Stream& stream = find("video", video);
    const std::string data = outputOf({"ffmpeg", "-v", "error", "-nostdin", "-ss", std::to_string(seconds),
                                       "-i", m_file, "-map", "0:" + std::to_string(stream.index), "-frames:v",
                                       "1", "-f", "rawvideo", "-pix_fmt", "bgra", "-"});
    Picture picture{stream.width, stream.height, {data.begin(), data.end()}};
    if (data.size() != std::size_t(picture.width) * picture.height * 4)
        throw std::runtime_error("no picture at " + std::to_string(seconds) + " s in " + m_file.string());
    return picture;
}

std::vector<std::uint32_t> Media::colours(unsigned x, unsigned y) const
{
    const std::string around = "crop=32:32:" + std::to_string(x) + "-16:" + std::to_string(y) + "-16";
    const std::string data =
        outputOf({"ffmpeg", "-v", "error", "-nostdin", "-i", m_file, "-an", "-fps_mode", "passthrough", "-vf",
                  around + ",format=rgb24,scale=1:1:flags=area", "-f", "rawvideo", "-"});
    const auto byte = [&](std::size_t at) { return std::uint32_t(static_cast<unsigned char>(data[at])); };
    std::vector<std::uint32_t> colours;
    for (std::size_t i = 0; i + 2 < data.size(); i += 3)
        colours.push_back(byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2));
    return colours;
}

std::vector<float> Media::samples(unsigned audio, int channel) const
{
    const Stream& stream = find("audio", audio);
    const std::string data = outputOf({"ffmpeg", "-v", "error", "-nostdin", "-i", m_file, "-map",
                                       "0:" + std::to_string(stream.index), "-f", "f32le", "-"});
    const std::size_t channels = stream.channels;
    std::vector<float> all(data.size() / sizeof(float)), result(all.size() / channels);
    std::memcpy(all.data(), data.data(), all.size() * sizeof(float));
    for (std::size_t i = 0; i < result.size(); ++i) {
        if (channel >= 0)
            result[i] = all[i * channels + std::size_t(channel)];
        else
            for (std::size_t c = 0; c < channels; ++c) result[i] += all[i * channels + c] / float(channels);
    }
    return result;
}

double Media::level(double hz, double from, double seconds, unsigned audio) const
{
    const std::vector<float> all = samples(audio);
    const double rate = find("audio", audio).rate;
    const std::size_t first = std::min(all.size(), std::size_t(from * rate));
    const std::size_t count = std::size_t(std::min(double(all.size() - first), seconds * rate));
    return toneLevel(std::span(all).subspan(first, count), hz, rate);
}

} // namespace vc::harness
