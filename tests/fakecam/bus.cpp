#include "bus.h"
#include "firmware/firmware.h"
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <umockdev.h>
#include <vector>

namespace fakecam {
namespace {

const std::string controller = "/devices/pci0000:00/0000:00:14.0";

struct Property {
    std::string key, value;
};

// A paragraph of umockdev's format. Attributes end with a line break, as files in /sys do.
std::string record(const std::string& path, const std::string& node, const std::vector<Property>& properties,
                   const std::vector<Property>& attributes, const std::string& more = "")
{
    std::ostringstream text;
    text << "P: " << path << "\n";
    if (!node.empty()) text << "N: " << node << "=00\n";
    for (const auto& [key, value] : properties) text << "E: " << key << "=" << value << "\n";
    for (const auto& [key, value] : attributes) text << "A: " << key << "=" << value << "\\n\n";
    text << more << "\n";
    return text.str();
}

std::string underscores(std::string text)
{
    for (char& c : text)
        if (c == ' ') c = '_';
    return text;
}

// The USB descriptors that name the extension unit: device, configuration, control interface, unit 3.
std::string descriptors(const Description& camera)
{
    std::string guid;
    for (const char c : camera.unit)
        if (c != '-') guid += c;
    if (guid.size() != 32) throw std::runtime_error("not a GUID: " + camera.unit);
    // The first three fields are stored with their lowest byte first.
    static constexpr int order[] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};
    std::string bytes;
    for (const int at : order) bytes += guid.substr(at * 2, 2);
    if (camera.model && camera.model->extensionUnit) bytes = toHex(*camera.model->extensionUnit);
    const auto swapped = [](const std::string& word) { return word.substr(2, 2) + word.substr(0, 2); };
    return "12010003ef020109" + swapped(camera.vendor) + swapped(camera.product) + swapped(camera.release) +
           "01020301"           // the device
           "09022d000101008032" // its configuration: 45 bytes from here
           "09040000000e010000" // video control interface
           "1b240603" +
           bytes + "10010102ffff00"; // extension unit 3 with 16 controls
}

std::string usbPath(const Description& camera)
{
    return controller + "/usb1/1-" + camera.port;
}

// A card's port is its slot.
std::string slotOf(const Description& card)
{
    return "0000:" + hexadecimal(unsigned(std::atoi(card.port.c_str()))).substr(2) + ":00.0";
}

// The card, or one interface of the USB device.
std::string functionPath(const Description& camera, const std::string& interface)
{
    if (camera.isLoopback()) return "/devices/virtual";
    if (camera.isCard()) return "/devices/pci0000:00/" + slotOf(camera);
    return usbPath(camera) + "/1-" + camera.port + ":" + interface;
}

std::string videoPath(const Description& camera, int number)
{
    return functionPath(camera, "1.0") + "/video4linux/video" + std::to_string(number);
}

std::string soundPath(const Description& camera, int number)
{
    return functionPath(camera, "1.2") + "/sound/card" + std::to_string(number + 1);
}

std::vector<Property> identity(const Description& camera, const std::string& interface)
{
    if (camera.isLoopback()) return {};
    if (camera.isCard()) return {{"ID_BUS", "pci"}, {"ID_PATH", "pci-" + slotOf(camera)}};
    std::vector<Property> properties = {
        {"ID_BUS", "usb"},
        {"ID_VENDOR_ID", camera.vendor},
        {"ID_MODEL_ID", camera.product},
        {"ID_VENDOR", "Quorvane"},
        {"ID_MODEL", underscores(camera.name)},
        {"ID_REVISION", camera.release},
        {"ID_SERIAL",
         underscores("Quorvane_" + camera.name) + (camera.serial.empty() ? "" : "_" + camera.serial)},
        {"ID_PATH", "pci-0000:00:14.0-usb-0:" + camera.port + ":" + interface},
        {"ID_USB_INTERFACE_NUM", "0" + interface.substr(2)},
    };
    if (!camera.serial.empty()) properties.push_back({"ID_SERIAL_SHORT", camera.serial});
    return properties;
}

std::string usbDevice(const Description& camera)
{
    const std::string number = std::to_string(std::atoi(camera.port.c_str()) + 1);
    const std::string id = camera.vendor + "/" + camera.product + "/" + camera.release;
    std::vector<Property> attributes = {{"idVendor", camera.vendor},
                                        {"idProduct", camera.product},
                                        {"bcdDevice", camera.release},
                                        {"speed", camera.speed},
                                        {"manufacturer", "Quorvane"},
                                        {"product", camera.name},
                                        {"busnum", "1"},
                                        {"devnum", number},
                                        {"devpath", camera.port},
                                        {"version", " 3.00"}};
    if (!camera.serial.empty()) attributes.push_back({"serial", camera.serial});
    return record(usbPath(camera), "",
                  {{"SUBSYSTEM", "usb"},
                   {"DEVTYPE", "usb_device"},
                   {"DRIVER", "usb"},
                   {"PRODUCT", id},
                   {"BUSNUM", "001"},
                   {"DEVNUM", "00" + number}},
                  attributes, "H: descriptors=" + descriptors(camera) + "\n");
}

std::string usbInterface(const Description& camera, const std::string& number, const std::string& driver,
                         const std::string& kind)
{
    return record(usbPath(camera) + "/1-" + camera.port + ":" + number, "",
                  {{"SUBSYSTEM", "usb"}, {"DEVTYPE", "usb_interface"}, {"DRIVER", driver}},
                  {{"bInterfaceNumber", "0" + number.substr(2)}, {"bInterfaceClass", kind}});
}

std::string videoDevice(const Description& camera, int number)
{
    std::vector<Property> properties = identity(camera, "1.0");
    const std::string node = "video" + std::to_string(number);
    for (const Property& property : std::vector<Property>{{"SUBSYSTEM", "video4linux"},
                                                          {"DEVNAME", "/dev/" + node},
                                                          {"MAJOR", "81"},
                                                          {"MINOR", std::to_string(number)},
                                                          {"ID_V4L_VERSION", "2"},
                                                          {"ID_V4L_PRODUCT", camera.name},
                                                          {"ID_V4L_CAPABILITIES", ":capture:"},
                                                          {"ID_USB_DRIVER", "uvcvideo"}})
        properties.push_back(property);
    if (camera.isLoopback())
        return record(videoPath(camera, number), node, properties, {{"index", "0"}, {"name", camera.name}});
    const std::string parent = camera.isCard() ? slotOf(camera) : "1-" + camera.port + ":1.0";
    return record(videoPath(camera, number), node, properties, {{"index", "0"}, {"name", camera.name}},
                  "L: device=../../../" + parent + "\n");
}

std::string soundCard(const Description& camera, int number)
{
    std::vector<Property> properties = identity(camera, "1.2");
    properties.push_back({"SUBSYSTEM", "sound"});
    properties.push_back({"SOUND_INITIALIZED", "1"});
    const std::string card = std::to_string(number + 1);
    return record(soundPath(camera, number), "", properties, {{"id", "Cam" + card}, {"number", card}});
}

std::string pciCard(const Description& card)
{
    return record(functionPath(card, ""), "", {{"SUBSYSTEM", "pci"}},
                  {{"vendor", "0x" + card.vendor},
                   {"device", "0x" + card.product},
                   {"subsystem_vendor", "0x" + hexadecimal(card.model->pciSubsystem & 0xFFFF)},
                   {"subsystem_device", "0x" + hexadecimal(card.model->pciSubsystem >> 16)},
                   {"class", "0x048000"},
                   {"current_link_speed", "5.0 GT/s PCIe"},
                   {"current_link_width", "4"},
                   {"max_link_speed", "5.0 GT/s PCIe"},
                   {"max_link_width", "4"}});
}

// The USB device that carries a box's HID interface: the camera, or another one on the box's hub.
Description hidOwner(Description camera)
{
    if (!camera.model || !camera.model->hidProduct()) return camera;
    camera.port = (camera.model->part.empty() ? camera.port : camera.hub()) + ".9";
    camera.product = hexadecimal(unsigned(camera.model->hidProduct()));
    camera.serial.clear();
    return camera;
}

// From the node up.
std::vector<std::string> hidPaths(const Description& camera, int hid)
{
    const Description owner = hidOwner(camera);
    const std::string interface = functionPath(owner, "1.4");
    const std::string device =
        interface + "/0003:" + owner.vendor + ":" + owner.product + "." + hexadecimal(unsigned(hid));
    std::vector<std::string> paths = {device + "/hidraw/hidraw" + std::to_string(hid), device, interface};
    if (owner.port != camera.port) paths.push_back(usbPath(owner));
    return paths;
}

std::string hidDevice(const Description& camera, int hid)
{
    const Description owner = hidOwner(camera);
    const std::vector<std::string> paths = hidPaths(camera, hid);
    const std::string node = "hidraw" + std::to_string(hid);
    return (owner.port != camera.port ? usbDevice(owner) : "") + usbInterface(owner, "1.4", "usbhid", "03") +
           record(paths[1], "",
                  {{"SUBSYSTEM", "hid"},
                   {"HID_ID", "0003:0000" + owner.vendor + ":0000" + owner.product},
                   {"HID_NAME", owner.name},
                   {"HID_UNIQ", owner.serial.empty() ? "-" : owner.serial}},
                  {}, "H: report_descriptor=0672ff0901a101c0\n") + // one collection on usage page FF72
           record(paths[0], node, {{"SUBSYSTEM", "hidraw"}, {"DEVNAME", "/dev/" + node}}, {},
                  "L: device=../../../" + paths[1].substr(paths[1].rfind('/') + 1) + "\n");
}

} // namespace

Bus::Bus() : m_testbed(umockdev_testbed_new())
{
    const std::string records =
        record(controller, "", {{"SUBSYSTEM", "pci"}, {"DRIVER", "xhci_hcd"}, {"PCI_ID", "8086:A36D"}},
               {{"vendor", "0x8086"},
                {"device", "0xa36d"},
                {"class", "0x0c0330"},
                {"current_link_speed", "8.0 GT/s PCIe"},
                {"current_link_width", "4"},
                {"max_link_speed", "16.0 GT/s PCIe"},
                {"max_link_width", "8"}}) +
        record(controller + "/usb1", "", {{"SUBSYSTEM", "usb"}, {"DEVTYPE", "usb_device"}, {"BUSNUM", "001"}},
               {{"idVendor", "1d6b"},
                {"idProduct", "0003"},
                {"speed", "10000"},
                {"busnum", "1"},
                {"devpath", "0"}});
    GError* error = nullptr;
    if (!umockdev_testbed_add_from_string(m_testbed, records.c_str(), &error))
        throw std::runtime_error(error->message);
    // With the last camera umockdev would delete /dev as well, and programs watch that.
    std::filesystem::create_directory(folder() + "/dev");
    std::ofstream(folder() + "/dev/fakecam");
}

Bus::~Bus()
{
    g_object_unref(m_testbed);
}

std::string Bus::folder() const
{
    char* folder = umockdev_testbed_get_root_dir(m_testbed);
    const std::string result = folder;
    g_free(folder);
    return result;
}

// As PulseAudio takes them from udev for a sound card.
std::string Bus::microphone(const Description& camera, int number) const
{
    const std::string card = std::to_string(number + 1);
    return "device.api=alsa device.bus=usb device.bus_path=pci-0000:00:14.0-usb-0:" + camera.port +
           ":1.2 sysfs.path=" + soundPath(camera, number) + " device.vendor.id=" + camera.vendor +
           " device.product.id=" + camera.product +
           " device.serial=" + underscores("Quorvane_" + camera.name) +
           (camera.serial.empty() ? "" : "_" + camera.serial) + " alsa.card=" + card;
}

std::string Bus::file(int number) const
{
    return folder() + "/dev/video" + std::to_string(number);
}

void Bus::plug(const Description& camera, int number, int hid)
{
    const bool usb = !camera.isCard() && !camera.isLoopback();
    std::string records;
    if (usb) records = usbDevice(camera) + usbInterface(camera, "1.0", "uvcvideo", "0e");
    if (camera.isCard()) records = pciCard(camera);
    if (camera.microphone)
        records +=
            (usb ? usbInterface(camera, "1.2", "snd-usb-audio", "01") : "") + soundCard(camera, number);
    if (hid >= 0) records += hidDevice(camera, hid);
    if (!camera.isUq195()) records += videoDevice(camera, number);
    GError* error = nullptr;
    if (umockdev_testbed_add_from_string(m_testbed, records.c_str(), &error)) return;
    const std::string text = error->message;
    g_error_free(error);
    throw std::runtime_error(text);
}

// Innermost first, like the kernel; the device stays readable while the events are sent.
void Bus::unplug(const Description& camera, int number, int hid)
{
    const bool usb = !camera.isCard() && !camera.isLoopback();
    std::vector<std::string> paths = hid >= 0 ? hidPaths(camera, hid) : std::vector<std::string>();
    if (camera.microphone) paths.push_back(soundPath(camera, number));
    if (camera.microphone && usb) paths.push_back(functionPath(camera, "1.2"));
    if (!camera.isUq195()) paths.push_back(videoPath(camera, number));
    if (!camera.isLoopback()) paths.push_back(functionPath(camera, "1.0"));
    if (usb) paths.push_back(usbPath(camera));
    for (std::string& path : paths) path.insert(0, "/sys");
    for (const std::string& path : paths) umockdev_testbed_uevent(m_testbed, path.c_str(), "remove");
    for (const std::string& path : paths) {
        // umockdev looks for this file, leaks a descriptor when it is not there, and gives up after 50.
        umockdev_testbed_set_attribute(m_testbed, path.c_str(), "dev", "");
        umockdev_testbed_remove_device(m_testbed, path.c_str());
    }
}

} // namespace fakecam
