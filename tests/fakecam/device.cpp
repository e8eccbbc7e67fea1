#include "device.h"
#include "platform/link/request.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <linux/hidraw.h>
#include <linux/usb/video.h>
#include <linux/uvcvideo.h>
#include <linux/videodev2.h>

namespace fakecam {
namespace {

struct Control {
    std::uint32_t id;
    const char* name;
    int min, max, step, initial;
    std::uint32_t automatic = 0; // while that control is automatic, this one refuses values
};

// In the order of the ids.
constexpr Control controls[] = {
    {V4L2_CID_BRIGHTNESS, "brightness", 0, 255, 1, 128},
    {V4L2_CID_CONTRAST, "contrast", 0, 255, 1, 128},
    {V4L2_CID_SATURATION, "saturation", 0, 255, 1, 128},
    {V4L2_CID_HUE, "hue", -180, 180, 1, 0},
    {V4L2_CID_AUTO_WHITE_BALANCE, "white_balance_automatic", 0, 1, 1, 1},
    {V4L2_CID_GAMMA, "gamma", 100, 500, 1, 220},
    {V4L2_CID_GAIN, "gain", 0, 100, 1, 0},
    {V4L2_CID_POWER_LINE_FREQUENCY, "power_line_frequency", 0, 2, 1, 1},
    {V4L2_CID_WHITE_BALANCE_TEMPERATURE, "white_balance", 2800, 6500, 10, 4600, V4L2_CID_AUTO_WHITE_BALANCE},
    {V4L2_CID_SHARPNESS, "sharpness", 0, 7, 1, 3},
    {V4L2_CID_BACKLIGHT_COMPENSATION, "backlight_compensation", 0, 2, 1, 1},
    {V4L2_CID_EXPOSURE_AUTO, "exposure_automatic", 1, 3, 2, V4L2_EXPOSURE_APERTURE_PRIORITY},
    {V4L2_CID_EXPOSURE_ABSOLUTE, "exposure", 3, 2047, 1, 156, V4L2_CID_EXPOSURE_AUTO},
    {V4L2_CID_EXPOSURE_AUTO_PRIORITY, "low_light_compensation", 0, 1, 1, 0},
    {V4L2_CID_PAN_ABSOLUTE, "pan", -36000, 36000, 3600, 0},
    {V4L2_CID_TILT_ABSOLUTE, "tilt", -36000, 36000, 3600, 0},
    {V4L2_CID_FOCUS_ABSOLUTE, "focus", 0, 250, 5, 0, V4L2_CID_FOCUS_AUTO},
    {V4L2_CID_FOCUS_AUTO, "focus_automatic", 0, 1, 1, 1},
    {V4L2_CID_ZOOM_ABSOLUTE, "zoom", 100, 500, 1, 100},
};

const Control* findControl(std::uint32_t id)
{
    const Control* found = std::ranges::find(controls, id, &Control::id);
    return found == std::end(controls) ? nullptr : found;
}

void fill(Buffer target, Bytes source)
{
    source.resize(target.size());
    std::ranges::copy(source, target.begin());
}

} // namespace

int Box::answerHid(Message& message)
{
    const Buffer report(message.argument, message.size);
    const auto is = [&](unsigned long request) { return _IOC_NR(message.request) == _IOC_NR(request); };
    if (message.request == HIDIOCGRDESCSIZE) return fill(report, {7}), 0;
    if (message.request == writeRequest || is(HIDIOCSFEATURE(0))) {
        const int error =
            transcript.exchange(message.request == writeRequest ? "HID OUT" : "HID FEATURE", report);
        if (!error) hid->receive(report);
        return error;
    }
    if (!is(HIDIOCGFEATURE(0)) && !is(HIDIOCGINPUT(0))) return ENOTTY;
    fill(report, hid->reply());
    return transcript.exchange(is(HIDIOCGINPUT(0)) ? "HID GET INPUT" : "HID GET FEATURE");
}

Device::Device(Description description, std::shared_ptr<Box> box)
    : m_description(std::move(description)), m_box(std::move(box))
{
    const Product* product = m_description.model;
    if (product && product->extensionUnit) m_unit.emplace(*product, m_memory, m_world);
    if (product && product->can(vc::products::Capability::usesVendorSDK))
        m_channel = makeChip(*product, m_memory, m_world);
    if (m_description.isCard()) m_channel = makeCard(m_memory, m_world);
    if (m_channel) m_memory["signature"] = vc::link::toLittleEndian(vc::link::channelSignature);
}

std::optional<int> Device::answer(Message& message)
{
    switch (message.request) {
    case VIDIOC_QUERYCTRL:
        return describeControl(message.argument);
    case VIDIOC_G_CTRL:
    case VIDIOC_S_CTRL:
        return control(message.request == VIDIOC_S_CTRL, message.argument);
    case UVCIOC_CTRL_QUERY:
        return m_unit ? std::optional(extension(message)) : std::nullopt;
    case vc::link::channelIoctl:
        return m_channel ? channel(message.argument) : ENOTTY;
    default:
        return {};
    }
}

int Device::describeControl(void* argument) const
{
    auto& query = *static_cast<v4l2_queryctrl*>(argument);
    const Control* found = findControl(query.id);
    if (query.id & V4L2_CTRL_FLAG_NEXT_CTRL)
        found = std::ranges::upper_bound(controls, query.id & V4L2_CTRL_ID_MASK, {}, &Control::id);
    if (!found || found == std::end(controls)) return EINVAL;
    query = {found->id, V4L2_CTRL_TYPE_INTEGER, {}, found->min, found->max, found->step, found->initial};
    std::snprintf(reinterpret_cast<char*>(query.name), sizeof query.name, "%s", found->name);
    return 0;
}

int Device::control(bool set, void* argument)
{
    auto& request = *static_cast<v4l2_control*>(argument);
    const Control* found = findControl(request.id);
    if (!found) return EINVAL;
    const auto current = [this](std::uint32_t id) -> int& {
        return m_controls.try_emplace(id, findControl(id)->initial).first->second;
    };
    if (set) {
        const std::string line = std::string("CONTROL ") + found->name + " " + std::to_string(request.value);
        if (const int error = m_box->transcript.exchange(line)) return error;
        const int manual = found->automatic == V4L2_CID_EXPOSURE_AUTO ? V4L2_EXPOSURE_MANUAL : 0;
        if (found->automatic && current(found->automatic) != manual) return EACCES;
        current(found->id) = std::clamp(request.value, found->min, found->max);
    }
    request.value = current(found->id);
    return 0;
}

int Device::extension(Message& message)
{
    uvc_xu_control_query query;
    std::memcpy(&query, message.argument, sizeof query);
    const Buffer data(message.argument + message.size, message.extra);
    const std::size_t size = query.unit == 3 ? m_unit->size(query.selector) : 0;
    if (!size) return ENOENT;
    if (query.query == UVC_GET_LEN) return fill(data, vc::link::toLittleEndian(std::uint32_t(size), 2)), 0;
    if (data.size() != size) return ENOBUFS;

    const std::string selector = std::to_string(query.selector);
    if (query.query != UVC_GET_CUR && query.query != UVC_SET_CUR) return EBADRQC;
    if (query.query == UVC_GET_CUR) {
        const int error = m_box->transcript.exchange("XU R " + selector);
        if (!error) fill(data, m_unit->read(query.selector));
        return error;
    }
    const int error = m_box->transcript.exchange("XU W " + selector, data);
    if (!error) m_unit->write(query.selector, data);
    return error;
}

int Device::channel(void* argument)
{
    using vc::link::ChannelRequest;
    auto& request = *static_cast<ChannelRequest*>(argument);
    if (request.channel != (m_description.isCard() ? vc::link::Channel::Properties : vc::link::Channel::Chip))
        return ENOTTY;
    if (std::max(request.sent, request.expected) > sizeof request.data) return EINVAL;
    if (request.verb == ChannelRequest::Open) {
        Bytes signature = m_memory["signature"];
        signature.resize(4);
        request.expected = littleEndian(signature, 0, 4);
        return m_box->transcript.exchange("OPEN");
    }
    if (request.verb == ChannelRequest::Size)
        return request.expected = unsigned(m_channel->support(request.code)), 0;

    const bool write = request.verb == ChannelRequest::Write;
    const Bytes sent(request.data, request.data + request.sent);
    const std::string prefix = !m_description.isCard() ? "" : write ? "SET " : "GET ";
    if (const int error = m_box->transcript.exchange(prefix + m_channel->name(request.code), sent))
        return error;
    if (write) return m_channel->write(request.code, sent);
    Bytes answer;
    const int error = m_channel->read(request.code, sent, answer);
    fill({request.data, request.expected}, answer);
    return error;
}

std::string Device::perform(const std::string& verb, std::istream& words)
{
    if (verb == "transcript") return m_box->transcript.take();
    if (verb == "signal") return setSignal(words), "";
    std::string word;
    words >> word;
    if (verb == "value") return value(word, words);
    if (verb == "control") return value("xu" + word, words);
    if (verb == "press" && (word == "short" || word == "long")) {
        (word == "long" ? m_world.longPress : m_world.shortPress) = true;
    } else if (verb == "card" && (word == "none" || word == "ready" || word == "unformatted")) {
        m_world.card = word != "none";
        m_world.cardReady = word == "ready";
        if (!(words >> m_world.cardSpace)) m_world.cardSpace = m_world.cardReady ? 30000 : 0;
    } else if (verb == "fail" || verb == "drop") {
        int count = 1;
        if (!(words >> count)) count = 1;
        m_box->transcript.fail(std::stoi(word), count, verb == "drop" ? ENODEV : EIO);
    } else {
        throw std::runtime_error("not a command");
    }
    return "";
}

std::string Device::value(const std::string& name, std::istream& words)
{
    Bytes& bytes =
        (m_box->memory.contains(name) || name.starts_with("setting") ? m_box->memory : m_memory)[name];
    if (std::string hex; words >> hex) bytes = fromHex(hex);
    return toHex(bytes);
}

void Device::setSignal(std::istream& words)
{
    std::string mode;
    words >> mode;
    int width = 0, height = 0;
    char scan = 'p';
    double rate = 0;
    if (mode != "none" && std::sscanf(mode.c_str(), "%dx%d%c%lf", &width, &height, &scan, &rate) != 4)
        throw std::runtime_error("not a signal: " + mode);
    m_world.width = width;
    m_world.height = height;
    m_world.rate = int(rate * 100 + 0.5);
    m_world.interlaced = scan == 'i';
    m_world.hdr = m_world.dolby = false;
    for (std::string word; words >> word;) {
        if (word != "hdr" && word != "dolby") throw std::runtime_error("not a property of a signal: " + word);
        (word == "hdr" ? m_world.hdr : m_world.dolby) = true;
    }
}

} // namespace fakecam
