// The values that QvxQVXDeviceController reads and sets. Where an enumeration has no names, the meaning of
// its numbers is the device's.
#pragma once
#include <cstdint>
#include <qvxsdk/Device/Controller/QvxDeviceSetting.h>
#include <qvxsdk/QvxFormat.h>

namespace QVXSDK {

struct QVXSDK_API QvxRect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    bool operator==(const QvxRect&) const = default;
};

} // namespace QVXSDK

namespace QVXSDK::Device::Controller {

// Getters return -1 for a device code without a value.
enum QvxLED : int {};              // 0 to 23
enum QvxTK226LED : int {};         // 1 to 5, 12, 18
enum QvxLEDControlType : int {};   // 0 to 2
enum QvxEDIDSplitterMode : int {}; // 0 to 2

enum QvxTK382LED : int {};
enum QvxLinkMode : int {};              // 0, 1
enum QvxUSBForceSpeed : int {};         // 0 to 3
enum QvxUSBDescription : int {};        // which description string
enum QvxDebugLevel : int {};            // 0, 1
enum QvxEncodeQuality : int {};         // 1 to 3
enum QvxColorRange : int {};            // 0 to 2
enum QvxHV644NR : int {};               // 0 to 3
enum QvxWBStatus : int {};              // 0, 1
enum QvxColorCheckerAWBStatus : int {}; // 0, 1

enum QvxTK690SourceMode : int { SOURCE_MODE_HDMI_A = 0, SOURCE_MODE_HDMI_B = 1, SOURCE_MODE_BOTH = 2 };
enum QvxAFStatus : int { AF_STATUS_PAUSED = 0, AF_STATUS_RUNNING = 1 };
// Some cameras also accept 3 to 5.
enum QvxAFSensitivity : int { AF_SENSITIVITY_HIGH = 0, AF_SENSITIVITY_MEDIUM = 1, AF_SENSITIVITY_LOW = 2 };

enum : int { BUSY_STATE_BUSY = 1, BUSY_STATE_AVAILABLE = 2 };
enum : int { DYNAMIC_RANGE_SDR = 1, DYNAMIC_RANGE_HDR = 2 };

// What a device receives and does. For the codes, 0 means "not reported". Members that a device family does
// not know keep the caller's values.
struct QVXSDK_API QvxDeviceStateInfo {
    int busyState = 0; // BUSY_STATE_…
    bool signalPresent = false;
    int width = 0;
    int height = 0; // of a frame, also when interlaced
    bool progressive = false;
    int frameRate = 0;       // in hundredths of a hertz; the field rate when interlaced
    int colorFormat = 0;     // 1 to 13
    int signalFlag = 0;      // 1, 2
    int dynamicRange = 0;    // DYNAMIC_RANGE_…
    int colorDepth = 0;      // 1 to 5: 6, 8, 10, 12, 16 bits
    int audioInfo = 0;       // PCI cards only
    int audioSampleRate = 0; // 1 to 3: 32, 44.1, 48 kHz
    bool multichannelAudio = false;
    int inputMode = 0; // 1 to 4
    bool hotButtonLongPress = false;
    bool hotButtonShortPress = false;
    bool indicator1 = false;
    bool indicator2 = false;
    bool indicator3 = false;
    bool indicator4 = false;
    bool indicator5 = false;
    // Recorders only.
    bool sdCardPresent = false;
    bool sdCardReady = false; // its format suits the device
    bool recording = false;
    bool indicator6 = false;
    std::uint32_t sdCardFreeSpace = 0;
    std::uint8_t recordBitrate = 0;
};

struct QVXSDK_API QvxRTCDateTime {
    int year = 0;  // since 1900
    int month = 0; // 1 to 12
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;
};

struct QVXSDK_API QvxJX318Status {
    struct Pair { // 12 bits each
        int first = 0;
        int second = 0;
    };

    Pair pairs[4];
    bool statusBit4 = false;
    int statusBit5 = 0;
    bool videoInfoPresent = false;
    QvxVideoFormat videoFormat = VIDEO_FORMAT_UNKNOWN;
    QvxResolution resolution;
    QvxFrameRate frameRate;
};

} // namespace QVXSDK::Device::Controller
