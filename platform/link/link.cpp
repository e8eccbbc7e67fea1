#include "platform/link/link.h"
#include "platform/devices/capture.h"
#include "platform/link/node.h"
#include "platform/link/request.h"
#include <algorithm>
#include <atomic>
#include <climits>
#include <fcntl.h>
#include <fstream>
#include <hidapi.h>
#include <iterator>
#include <linux/hidraw.h>
#include <linux/usb/ch9.h>
#include <linux/usb/video.h>
#include <linux/uvcvideo.h>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace vc::link {
namespace {

// The ids of the extension units with this GUID, from the USB descriptors in sysfs.
Bytes findUnits(const std::string& node, const std::array<std::uint8_t, 16>& guid)
{
    const auto capture = devices::captureNode(node);
    if (!capture) return {};
    std::ifstream file(capture->hardware.folder + "/descriptors", std::ios::binary);
    const Bytes all(std::istreambuf_iterator<char>(file), {});
    Bytes units;
    bool videoControl = false; // other interfaces give the same subtype another meaning
    for (View rest = all; rest.size() >= 2 && rest[0] >= 2 && rest[0] <= rest.size();
         rest = rest.subspan(rest[0])) {
        const View entry = rest.first(rest[0]);
        if (entry[1] == USB_DT_INTERFACE)
            videoControl =
                entry.size() >= 7 && entry[5] == USB_CLASS_VIDEO && entry[6] == UVC_SC_VIDEOCONTROL;
        else if (videoControl && entry[1] == USB_DT_CS_INTERFACE && entry.size() >= 20 &&
                 entry[2] == UVC_VC_EXTENSION_UNIT && std::ranges::equal(entry.subspan(4, 16), guid))
            units.push_back(entry[3]);
    }
    return units;
}

class UnitLink : public Link {
public:
    UnitLink(const std::string& node, Bytes units) : node_(node), units_(std::move(units)) {}
    bool isOpen() const { return node_.isOpen() && !units_.empty(); }

    int size(unsigned code) override
    {
        for (const std::uint8_t unit : units_) {
            std::uint8_t length[2] = {};
            if (query(unit, code, UVC_GET_LEN, length) == 0 && littleEndian(length, 0, 2))
                return static_cast<int>(littleEndian(length, 0, 2));
        }
        return -EIO;
    }

    bool isUnplugged() const override { return node_.isUnplugged(); }
    int read(unsigned code, View, Buffer answer) override { return transfer(code, UVC_GET_CUR, answer); }

    int write(unsigned code, View data) override
    {
        Bytes copy(data.begin(), data.end()); // the ioctl takes a mutable buffer
        return transfer(code, UVC_SET_CUR, copy);
    }

private:
    int query(std::uint8_t unit, unsigned selector, std::uint8_t verb, Buffer data) const
    {
        uvc_xu_control_query query{unit, static_cast<std::uint8_t>(selector), verb,
                                   static_cast<std::uint16_t>(data.size()), data.data()};
        return node_.request(UVCIOC_CTRL_QUERY, &query);
    }

    int transfer(unsigned selector, std::uint8_t verb, Buffer data) const
    {
        int error = -ENOENT;
        for (const std::uint8_t unit : units_)
            if (error = query(unit, selector, verb, data); !error) return static_cast<int>(data.size());
        return error;
    }

    const Node node_;
    const Bytes units_;
};

// hidapi's functions would do the same, but version 0.13 uses freed memory when a device goes while it is
// opened.
class HidLink : public Link {
public:
    explicit HidLink(const std::string& node) : node_(node) {}

    bool isOpen() const { return node_.isOpen(); }
    int size(unsigned) override { return -EINVAL; }
    bool isUnplugged() const override { return unplugged_; }

    int read(unsigned code, View, Buffer answer) override
    {
        const auto request =
            code == FeatureReport ? HIDIOCGFEATURE(answer.size()) : HIDIOCGINPUT(answer.size());
        return checked(node_.request(request, answer.data()));
    }

    int write(unsigned code, View data) override
    {
        if (code != FeatureReport) return checked(node_.write(data.data(), data.size()));
        Bytes copy(data.begin(), data.end()); // the ioctl takes a mutable buffer
        return checked(node_.request(HIDIOCSFEATURE(copy.size()), copy.data()));
    }

private:
    int checked(int result)
    {
        if (result > 0) return result;
        unplugged_ |= result == -ENODEV;
        return unplugged_ ? -ENODEV : -EIO;
    }

    const Node node_;
    bool unplugged_ = false;
};

devices::Hardware hardwareOfHid(const std::string& node)
{
    char folder[PATH_MAX];
    const std::string entry = "/sys/class/hidraw" + node.substr(node.rfind('/'));
    return realpath(entry.c_str(), folder) ? devices::findHardware(folder) : devices::Hardware{};
}

class ChannelLink : public Link {
public:
    ChannelLink(const std::string& node, Channel channel) : node_(node), channel_(channel) {}

    bool open()
    {
        return node_.isOpen() && exchange(ChannelRequest::Open, 0, {}, {}) == int{channelSignature};
    }
    bool isUnplugged() const override { return node_.isUnplugged(); }
    int size(unsigned code) override { return exchange(ChannelRequest::Size, code, {}, {}); }
    int read(unsigned code, View question, Buffer answer) override
    {
        return exchange(ChannelRequest::Read, code, question, answer);
    }
    int write(unsigned code, View data) override
    {
        const int result = exchange(ChannelRequest::Write, code, data, {});
        return result < 0 ? result : static_cast<int>(data.size());
    }

private:
    int exchange(ChannelRequest::Verb verb, unsigned code, View sent, Buffer answer) const
    {
        ChannelRequest request{channel_, verb, code, static_cast<std::uint32_t>(sent.size()),
                               static_cast<std::uint32_t>(answer.size())};
        if (std::max(sent.size(), answer.size()) > sizeof request.data) return -EMSGSIZE;
        std::ranges::copy(sent, request.data);
        if (const int error = node_.request(channelIoctl, &request)) return error;
        std::copy_n(request.data, answer.size(), answer.begin());
        return static_cast<int>(request.expected);
    }

    const Node node_;
    const Channel channel_;
};

class SteadyClock : public Clock {
public:
    std::chrono::milliseconds now() override
    {
        return std::chrono::duration_cast<std::chrono::milliseconds>(
            std::chrono::steady_clock::now().time_since_epoch());
    }
    void wait(std::chrono::milliseconds time) override { std::this_thread::sleep_for(time); }
};

std::atomic<Clock*> replacedClock{nullptr};

} // namespace

std::unique_ptr<Link> openExtensionUnit(const std::string& node, const std::array<std::uint8_t, 16>& guid)
{
    auto link = std::make_unique<UnitLink>(node, findUnits(node, guid));
    return link->isOpen() ? std::move(link) : nullptr;
}

HidInterface openHid(const HidAddress& address)
{
    // Enumerating writes hidapi's global error text.
    static std::mutex mutex;
    const std::lock_guard guard(mutex);
    const std::unique_ptr<hid_device_info, void (*)(hid_device_info*)> list(
        hid_enumerate(static_cast<unsigned short>(address.vendor),
                      static_cast<unsigned short>(address.product)),
        hid_free_enumeration);

    std::string path, unique;
    std::ptrdiff_t nearest = -1;
    for (const hid_device_info* entry = list.get(); entry; entry = entry->next) {
        if (!address.usagePages.empty() && !std::ranges::count(address.usagePages, entry->usage_page))
            continue;
        const devices::Hardware hardware = hardwareOfHid(entry->path);
        if (address.sameDevice && hardware.folder != address.beside) continue;
        if (!address.unique.empty() && hardware.unique != address.unique) continue;
        const auto shared =
            std::ranges::mismatch(hardware.folder, address.beside).in1 - hardware.folder.begin();
        if (shared <= nearest) continue;
        nearest = shared;
        path = entry->path;
        unique = hardware.unique;
    }
    if (path.empty()) return {};
    auto link = std::make_unique<HidLink>(path);
    if (!link->isOpen()) return {nullptr, unique, errno == EACCES};
    return {std::move(link), unique};
}

std::unique_ptr<Link> openChannel(const std::string& node, Channel channel)
{
    auto link = std::make_unique<ChannelLink>(node, channel);
    return link->open() ? std::move(link) : nullptr;
}

Clock& clock()
{
    static Clock* const steady = new SteadyClock; // a thread may still use it when the process ends
    Clock* const replacement = replacedClock;
    return replacement ? *replacement : *steady;
}

void setClock(Clock* replacement)
{
    replacedClock = replacement;
}

} // namespace vc::link
