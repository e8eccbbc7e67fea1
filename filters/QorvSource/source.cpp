#include "source.h"
#include "filters/framelayout.h"
#include "platform/texture/yuv.h"
#include <cmath>

namespace vc::virtualcamera {

using namespace std::chrono_literals;

bool Source::open()
{
    if (!reader_.open(channel_)) return false;
    const SharedMemoryVideoHeader* header = reader_.video();
    if (!header || FrameLayout::of(*header).size() == 0) {
        reader_.close();
        return false;
    }
    const int64_t interval = header->frameInterval;
    divisor_ = interval > 0 ? std::max(std::lround(double(format_.interval) / double(interval)), 1L) : 1;
    lastNumber_.reset();
    return true;
}

bool Source::poll()
{
    constexpr auto patience = 10ms;
    if (!reader_.isOpen() && !open()) {
        std::this_thread::sleep_for(patience);
        return false;
    }
    const auto result = reader_.read(incoming_, patience);
    if (result == SharedMemoryReader::Result::Closed) reader_.close();
    if (result != SharedMemoryReader::Result::Payload) return false;
    if (incoming_.bytes.size() < FrameLayout::of(*reader_.video()).size()) return false;
    if (lastNumber_ && incoming_.number - *lastNumber_ < divisor_) return false;

    lastNumber_ = incoming_.number;
    header_ = *reader_.video();
    std::swap(current_, incoming_);
    return true;
}

texture::Picture Source::decode()
{
    auto* const data = reinterpret_cast<uint8_t*>(current_.bytes.data());
    const int width = header_.width, height = header_.height, stride = int(FrameLayout::of(header_).stride);
    if (header_.format == SharedVideoFormat::BGRA) return {data, stride, width, height};

    // The channel carries no colorimetry, so assume GStreamer's default for the size.
    const auto colours = height > 576 ? texture::YuvColours{} : texture::YuvColours{.299, .114};
    decoded_.resize({width, height});
    if (header_.format == SharedVideoFormat::YUY2) {
        fromYuv({data, data + 1, data + 3, stride, stride, 2, 4, width, height, false}, colours,
                decoded_.view());
    } else {
        uint8_t* const chroma = data + long(stride) * height;
        fromYuv({data, chroma, chroma + 1, stride, stride, 1, 2, width, height, true}, colours,
                decoded_.view());
    }
    return decoded_.view();
}

texture::Picture Source::frame()
{
    const texture::Picture in = decode();
    const Size out = format_.size;
    if (Size{in.width, in.height} == out) return in;

    const int height = std::max(int(std::lround(double(in.height) * out.width / in.width)), 1);
    const texture::Layer layer{.picture = in,
                               .crop = {0, 0, in.width, in.height},
                               .place = {0, (out.height - height) / 2, out.width, height},
                               .alpha = texture::Alpha::ignored};
    scaled_.resize(out);
    mixer_.mix(scaled_.view(), {}, {&layer, 1});
    return scaled_.view();
}

} // namespace vc::virtualcamera
