#include "description.h"
#include "platform/text/text.h"
#include <linux/videodev2.h>
#include <map>
#include <sstream>
#include <stdexcept>

namespace fakecam {
namespace {

// Formats: NAME:WIDTHxHEIGHT@RATE/RATE…, joined by "+". A rate may be a fraction: 60000:1001.
const std::map<std::string, std::string> defaults = {
    {"port", "2"},
    {"vendor", "3a9f"},
    {"product", "0001"},
    {"serial", "SER123"},
    {"name", ""}, // see defaultName
    {"release", "0105"},
    {"speed", "5000"},
    {"unit", "a29e7641-de04-47e3-8b2b-f4341aff003b"},
    {"microphone", "1"},
    {"film", ""},
    {"model", ""},
    {"endpoint", "1"},
    {"flash", "0"},
    {"bitstream", "0"},
    {"loose", "0"},
    {"hid", "1"},
    {"driver", "uvcvideo"},
    {"away", "2000"},
    {"formats", "YUY2:1920x1080@60/30+YUY2:1280x720@60/30+YUY2:640x480@60/30+NV12:1920x1080@60/30+"
                "MJPG:1920x1080@60/30+MJPG:1280x720@60/30"},
};

Mode mode(const std::string& text)
{
    static const std::map<std::string, std::uint32_t> formats = {
        {"YUY2", V4L2_PIX_FMT_YUYV},  {"NV12", V4L2_PIX_FMT_NV12}, {"P010", V4L2_PIX_FMT_P010},
        {"MJPG", V4L2_PIX_FMT_MJPEG}, {"H264", V4L2_PIX_FMT_H264}, {"HEVC", V4L2_PIX_FMT_HEVC}};
    Mode mode;
    char name[5]{}, rates[200]{};
    if (std::sscanf(text.c_str(), "%4[A-Z0-9]:%ux%u@%199s", name, &mode.width, &mode.height, rates) != 4 ||
        !formats.contains(name) || mode.width % 16 || mode.height % 2 || !mode.width || !mode.height)
        throw std::invalid_argument("not a camera format: " + text);
    mode.format = formats.at(name);
    for (const std::string& part : vc::text::split(rates, "/")) {
        Rate rate;
        if (std::sscanf(part.c_str(), "%u:%u", &rate.numerator, &rate.denominator) < 1 || !rate.numerator ||
            !rate.denominator)
            throw std::invalid_argument("not a rate: " + part);
        mode.rates.push_back(rate);
    }
    return mode;
}

const vc::products::Product* findProduct(const std::string& model, const Description& camera)
{
    if (model.empty())
        return vc::products::findUsb(std::stoi(camera.vendor, nullptr, 16),
                                     std::stoi(camera.product, nullptr, 16));
    for (const auto& product : vc::products::all())
        if (std::to_string(product.model) == model) return &product;
    throw std::invalid_argument("not a model: " + model);
}

// The companion service recognises the first device of a TK690 by the "C1-1" in its name.
std::string defaultName(const vc::products::Product* product)
{
    if (!product || product->part.empty()) return "Test Cam";
    return std::string(product->name) + " C" + product->part.front() + "-" + product->part.back();
}

} // namespace

std::string hexadecimal(unsigned number)
{
    char text[12];
    std::snprintf(text, sizeof text, "%04x", number);
    return text;
}

Description parse(const std::string& text)
{
    auto values = defaults;
    for (const std::string& part : vc::text::split(text, ",")) {
        const auto at = part.find('=');
        const std::string key = part.substr(0, at);
        if (at == std::string::npos || !defaults.contains(key))
            throw std::invalid_argument("not a property of a camera: " + part);
        values[key] = part.substr(at + 1);
    }
    Description camera{values["port"],
                       values["vendor"],
                       values["product"],
                       values["serial"],
                       values["name"],
                       values["release"],
                       values["speed"],
                       values["unit"],
                       values["microphone"] != "0",
                       {},
                       values["film"]};
    for (const std::string& part : vc::text::split(values["formats"], "+"))
        camera.modes.push_back(mode(part));
    camera.endpoint = values["endpoint"] != "0";
    camera.flash = values["flash"] != "0";
    camera.bitstream = values["bitstream"] != "0";
    camera.loose = values["loose"] != "0";
    camera.hid = values["hid"] != "0";
    camera.driver = values["driver"];
    if (camera.isLoopback()) camera.microphone = false;
    camera.away = std::stoi(values["away"]);
    camera.model = findProduct(values["model"], camera);
    if (!values["model"].empty()) {
        camera.vendor = hexadecimal(camera.model->vendor);
        camera.product = hexadecimal(camera.model->ids[0]);
    }
    if (camera.name.empty()) camera.name = camera.isUq195() ? "Castelle MIC 195" : defaultName(camera.model);
    return camera;
}

} // namespace fakecam
