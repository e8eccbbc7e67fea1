#include "qvxsdk/Device/Controller/QVXDeviceControllerImpl.h"
#include "platform/devices/capture.h"
#include "platform/text/text.h"
#include "qvxsdk/Device/Controller/Drivers.h"
#include "qvxsdk/Device/DeviceId.h"
#include <charconv>
#include <mutex>

namespace QVXSDK::Device::Controller {
namespace {

constexpr char logTag[] = "QVXDeviceControllerImpl";
constexpr int serialDeviceType = 4;

// The drivers that can serve an operation, in the order in which they are considered.
enum Route {
    Box = 1,    // the HID interface of a TK690
    Family = 2, // the capture chip, or the property sets of a PCI card
    Memory = 4, // an EDID memory behind a HID interface
    Unit = 8,   // the UVC extension unit
    // Not a driver: where the unit has a volume block, the operation only touches its copy and takes no lock.
    Buffered = 16,
};

bool isControllable(const QvxDevice& device, const Product& product)
{
    if (device.mType == DEVICE_TYPE_VIDEO_SOURCE) return product.model != 6;
    return device.mType == serialDeviceType && device.mTransport != TRANSPORT_TYPE_PCI && product.model != 5;
}

bool offers(const Product& product, Version which)
{
    const bool offered[] = {
        product.can(Capability::hasMainVersion), product.can(Capability::hasSubVersion),
        product.thirdVersion.length != 0,        product.fourthVersion.length != 0,
        product.can(Capability::hasAPVersion),   product.can(Capability::supportsDriverVersion)};
    return offered[which];
}

// Model 16 has it from firmware 1.5.11.0 on.
bool hasEDIDRefreshStep(const Product& product, QVXDeviceControllerBase& unit, Versions& versions)
{
    if (!product.can(Capability::supportsInputMode)) return false;
    if (product.model != 16) return true;
    if (versions[APVersion].empty() && unit.readVersion(APVersion, versions)) return false;
    const auto pieces = vc::text::split(versions[APVersion], ".");
    std::array<int, 4> numbers{};
    if (pieces.size() != numbers.size()) return false;
    for (std::size_t i = 0; i < numbers.size(); ++i)
        std::from_chars(pieces[i].data(), pieces[i].data() + pieces[i].size(), numbers[i]);
    return numbers >= std::array{1, 5, 11, 0};
}

} // namespace

// An open device: its table entry, its lock and its drivers.
class QVXDeviceControllerImpl::Connection {
public:
    explicit Connection(const Product& product) : mProduct(product) {}

    const Product& product() const { return mProduct; }
    vc::link::Lock& lock() { return *mLock; }

    QvxResult open(const QvxDevice& device, Versions& versions)
    {
        const bool pci = mProduct.transport == vc::products::Transport::Pci;
        const bool hasDriver = pci || mProduct.extensionUnit || mProduct.can(Capability::usesVendorSDK);
        if (device.mType != DEVICE_TYPE_VIDEO_SOURCE || !hasDriver) return SUCCESS;

        const auto node = vc::devices::findCaptureNode(device.mPath.getString());
        const auto capture = node ? vc::devices::captureNode(*node) : std::nullopt;
        if (!capture) return QVX_FAIL(PORT_OPEN_FAILED, "Failed to get video capture filter.");
        if (mProduct.extensionUnit) return openUnit(*capture, versions);

        nameLock(capture->hardware.unique);
        const std::lock_guard guard(lock());
        if (pci) return openTK439or417DDeviceController(mProduct, *node, mFamily);
        LinkPtr lights;
        if (mProduct.can(Capability::supportsLEDPattern) && mProduct.hidProduct())
            lights = vc::link::openHid(
                         {mProduct.vendor, mProduct.hidProduct(), {0xFF72, 0xFF01}, capture->hardware.folder})
                         .link;
        mFamily = makeRTKDeviceController(mProduct, device.mPath.getString(), std::move(lights));
        return SUCCESS;
    }

    QVXDeviceControllerBase* driver(int routes) const
    {
        const std::pair<Route, const Driver*> all[] = {
            {Box, &mBox}, {Family, &mFamily}, {Memory, &mMemory}, {Unit, &mUnit}};
        for (const auto& [route, driver] : all)
            if (routes & route && *driver) return driver->get();
        return nullptr;
    }

private:
    void nameLock(const std::string& unique) { mLock.emplace(std::to_string(mProduct.model) + "-" + unique); }

    QvxResult openUnit(const vc::devices::CaptureNode& capture, Versions& versions)
    {
        const vc::devices::Hardware& hardware = capture.hardware;
        LinkPtr unit = vc::link::openExtensionUnit(capture.node, *mProduct.extensionUnit);
        if (!unit) return QVX_FAIL(DEVICE_NOT_OPENED, "Failed to get video capture filter.");

        // The four USB devices of a TK690 share one HID interface, so that identifies the box.
        const bool box = mProduct.model == vc::products::TK690;
        vc::link::HidInterface hid;
        if (box || mProduct.can(Capability::supportsEDIDExport)) {
            hid = vc::link::openHid({.vendor = mProduct.vendor,
                                     .product = box ? mProduct.hidProduct() : hardware.product,
                                     .beside = hardware.folder,
                                     .sameDevice = !box});
            if (hid.denied)
                return QVX_FAIL(PORT_OPEN_FAILED,
                                "No permission to open the hid device: its udev rule is missing");
            if (!hid.link) return QVX_FAIL(PORT_OPEN_FAILED, "Failed to open hid device");
        }
        nameLock(box ? hid.unique : hardware.unique);
        if (box) mBox = makeTK690DeviceController(std::move(hid.link));

        const std::lock_guard guard(lock());
        if (const QvxResult result =
                openExtensionUnitController(mProduct, std::move(unit), lock(), mBox.get(), mUnit))
            return result;
        if (hid.link)
            mMemory = makeEDIDController(std::move(hid.link), hasEDIDRefreshStep(mProduct, *mUnit, versions));
        return SUCCESS;
    }

    const Product& mProduct;
    std::optional<vc::link::Lock> mLock;  // set whenever there is a driver
    Driver mBox, mFamily, mMemory, mUnit; // the unit uses the box and the lock, so it is destroyed first
};

// One operation: checks that it can run, selects its driver and holds the locks.
class QVXDeviceControllerImpl::Call {
public:
    Call(QVXDeviceControllerImpl& owner, const char* name)
        : mOpen(owner.mOpenMutex), mConnection(owner.mConnection.get()), mName(name)
    {
    }

    // Null while the device is closed.
    const Product* product() const { return mConnection ? &mConnection->product() : nullptr; }

    QvxResult begin(bool supported, int routes)
    {
        if (!mConnection) return fail(DEVICE_NOT_OPENED, logTag, mName, __LINE__, "Device is not opened");
        if (!supported) {
            QVX_LOG_AS(mName, DEBUG, "Not supported.");
            return NOT_SUPPORTED;
        }
        mDriver = mConnection->driver(routes);
        if (!mDriver) return fail(DEVICE_NOT_OPENED, logTag, mName, __LINE__, "Device is not opened.");
        if (!(routes & Buffered && product()->can(Capability::hasVolumeData)))
            mDevice = std::unique_lock(mConnection->lock());
        return SUCCESS;
    }

    QvxResult begin(Capability capability, int routes)
    {
        return begin(product() && product()->can(capability), routes);
    }

    QVXDeviceControllerBase& driver(Topic topic) const { return mDriver->driverFor(topic); }

private:
    const std::shared_lock<std::shared_mutex> mOpen;
    Connection* const mConnection;
    const char* const mName;
    QVXDeviceControllerBase* mDriver = nullptr;
    std::unique_lock<vc::link::Lock> mDevice;
};

QVXDeviceControllerImpl::QVXDeviceControllerImpl(const QvxDevice& device) : mDevice(device) {}

QVXDeviceControllerImpl::~QVXDeviceControllerImpl() = default;

QvxResult QVXDeviceControllerImpl::openDevice()
{
    const std::lock_guard guard(mOpenMutex);
    if (mConnection) return QVX_FAIL(WRONG_STATE, "QVXDevice is already opend");
    const Product* product = nullptr;
    if (const QvxResult result = SupportedDeviceTable::find(mDevice, product)) return result;
    if (!isControllable(mDevice, *product)) return NOT_SUPPORTED;

    auto connection = std::make_unique<Connection>(*product);
    if (const QvxResult result = connection->open(mDevice, mVersions)) return result;
    mConnection = std::move(connection);
    return SUCCESS;
}

void QVXDeviceControllerImpl::closeDevice()
{
    const std::lock_guard guard(mOpenMutex);
    mConnection.reset();
}

QvxResult QVXDeviceControllerImpl::getVersion(const char* operation, Version which, std::string& text)
{
    Call call(*this, operation);
    if (const QvxResult result = call.begin(call.product() && offers(*call.product(), which), Family | Unit))
        return result;
    if (mVersions[which].empty())
        if (const QvxResult result = call.driver(Topic::System).readVersion(which, mVersions))
            return fail(result, logTag, operation, __LINE__, "Failed to get version data");
    text = mVersions[which];
    return SUCCESS;
}

#define OPERATION(name, parameters, arguments, capability, topic, routes, ...)                               \
    QvxResult QVXDeviceControllerImpl::name parameters                                                       \
    {                                                                                                        \
        Call call(*this, #name);                                                                             \
        const QvxResult refusal = call.begin(Capability::capability, routes);                                \
        return refusal ? refusal : call.driver(Topic::topic).name arguments;                                 \
    }
#include "qvxsdk/Device/Controller/Operations.def"

} // namespace QVXSDK::Device::Controller
