// Lists the cameras, microphones and speakers that the SDK sees; with --watch it keeps reporting arrivals and
// removals. For the maker's devices it also prints their versions and state.
//
//   + camera      MTUwMDctMS12NGwyLSYmU0VSMTIz  Test Cam
//         container MTUwMDctMS1TRVIxMjM=, USB 3a9f:0001 SER123, release 0.1.0.5, speed 4, PCI Express 3 x4,
//         free YUY2 1920x1080 at 60, 30
//   - camera      MTUwMDctMS12NGwyLSYmU0VSMTIz
#include "Control.h"
#include <csignal>
#include <cstdio>
#include <cstring>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/QvxCore.h>
#include <string>
#include <unistd.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;
using Manager::QvxDeviceManager;

namespace {

constexpr const char* kinds[] = {"device", "camera", "microphone", "loudspeaker"};
constexpr const char* formats[] = {"?",     "YUY2", "UYVY", "I420", "YV12", "NV12",
                                   "NV21",  "P010", "RGB",  "BGR",  "JPEG", "H.264",
                                   "H.265", "TS",   "RGBA", "BGRA", "BGRx", "RGB10A2"};

void printRate(const QvxFrameRate& rate)
{
    std::printf("%g", rate.mDenominator ? double(rate.mNumerator) / rate.mDenominator : 0);
}

void printCapabilities(const QvxList<QvxVideoDeviceCapability>& capabilities)
{
    for (const QvxVideoDeviceCapability& capability : capabilities) {
        std::printf("      %s %dx%d at", formats[capability.mFormat], int(capability.mResolution.mWidth),
                    int(capability.mResolution.mHeight));
        const char* between = " ";
        for (const QvxVideoDeviceFrameRate& rate : capability.mFrameRates) {
            std::printf("%s", between);
            printRate(rate.mMin);
            if (!(rate.mMin == rate.mMax)) {
                std::printf(" to ");
                printRate(rate.mMax);
            }
            between = ", ";
        }
        std::printf("\n");
    }
}

void printCapabilities(const QvxList<QvxAudioDeviceCapability>& capabilities)
{
    for (const QvxAudioDeviceCapability& capability : capabilities)
        for (const int channels : capability.mChannels)
            std::printf("      %d Hz, %d channels\n", capability.mSampleRate, channels);
}

void printConnection(const QvxDevice& device)
{
    QvxUSBDeviceInfo usb;
    QvxPCIDeviceInfo pci;
    if (device.mTransport == TRANSPORT_TYPE_USB &&
        !QvxDeviceManager::getUSBDeviceInfo(device.mId.getString(), device.mType, usb))
        std::printf(", USB %04x:%04x %s, release %s, speed %d", usb.vendorId, usb.productId,
                    usb.serialNumber.getString(), usb.version.getString(), usb.speed);
    if (device.mType == DEVICE_TYPE_VIDEO_SOURCE &&
        !QvxDeviceManager::getPCIDeviceInfo(device.mId.getString(), device.mType, pci) &&
        pci.currentLinkSpeed)
        std::printf(", PCI Express %d x%d", pci.currentLinkSpeed, pci.currentLinkWidth);
    bool available = false;
    if (device.mType != DEVICE_TYPE_AUDIO_SINK &&
        !QvxDeviceManager::isDeviceAvailable(device.mId.getString(), device.mType, available))
        std::printf(available ? ", free" : ", busy");
}

template <class Device>
void print(const Device& device)
{
    std::printf("+ %-11s %s  %s%s\n", kinds[device.mType], device.mId.getString(),
                device.mDisplayName.getString(), device.mIsDefault ? " (default)" : "");
    std::printf("      container %s", device.mContainerId.getString());
    printConnection(device);
    std::printf("\n");
    printControl(device);
    printCapabilities(device.mCapabilities);
}

template <class Device>
void printAll(void (*list)(QvxList<Device>&))
{
    QvxList<Device> devices;
    list(devices);
    for (const Device& device : devices) print(device);
}

template <class Device>
void printOne(QvxResult (*find)(const char*, Device&), const char* id)
{
    Device device;
    if (!find(id, device)) print(device);
}

void onChange(QvxDeviceType type, QvxDeviceEvent event, const char* id, void*)
{
    if (event == DEVICE_EVENT_REMOVED)
        std::printf("- %-11s %s\n", kinds[type], id);
    else if (type == DEVICE_TYPE_VIDEO_SOURCE)
        printOne(QvxDeviceManager::getVideoSourceDevice, id);
    else if (type == DEVICE_TYPE_AUDIO_SOURCE)
        printOne(QvxDeviceManager::getAudioSourceDevice, id);
    else
        printOne(QvxDeviceManager::getAudioSinkDevice, id);
    std::fflush(stdout);
}

} // namespace

int main(int count, char** arguments)
{
    const bool watch = count == 2 && !std::strcmp(arguments[1], "--watch");
    if (count > 1 && !watch) {
        std::fprintf(stderr, "usage: qvx-devices [--watch]\n");
        return 2;
    }
    // Blocked before any thread begins, so that the wait below gets them.
    sigset_t signals;
    sigemptyset(&signals);
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, number);
    if (watch) pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    if (QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, "/dev/null")) return 1;
    printAll(QvxDeviceManager::getVideoSourceDeviceList);
    printAll(QvxDeviceManager::getAudioSourceDeviceList);
    printAll(QvxDeviceManager::getAudioSinkDeviceList);
    std::fflush(stdout);
    if (watch) {
        const int registration = QvxDeviceManager::registerHotplugCallback(onChange, nullptr);
        int number = 0;
        sigwait(&signals, &number);
        QvxDeviceManager::deregisterHotplugCallback(registration);
    }
    QvxCore::uninit();
    return 0;
}
