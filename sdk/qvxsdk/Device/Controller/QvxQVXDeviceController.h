// Controls one of the maker's capture devices or cameras.
//
//     QvxQVXDeviceController controller(device);
//     QvxDeviceStateInfo state;
//     if (controller.open() == SUCCESS && controller.getDeviceState(state) == SUCCESS) …
//
// Any thread may call any operation. Operations on one physical device run one at a time, also across
// controllers and processes. They block for the exchange and its pauses, up to seconds: keep them off the
// GUI thread.
//
// An operation returns DEVICE_NOT_OPENED before open(), NOT_SUPPORTED when the model lacks it, and another
// negative code when the device does not answer. After the device was unplugged, open it again.
#pragma once
#include <memory>
#include <qvxsdk/Device/Controller/QvxDeviceValues.h>
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/Graph/HDR/QvxHDRParam.h>
#include <qvxsdk/QvxFeature.h>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Device::Controller {

class QVXDeviceControllerImpl;
using QvxEDIDTimingList = QvxList<QvxEDIDDetailedTiming>;

class QVXSDK_API QvxQVXDeviceController {
public:
    explicit QvxQVXDeviceController(const QvxDevice& device);
    explicit QvxQVXDeviceController(const char* devicePath);
    ~QvxQVXDeviceController();

    // Returns NOT_SUPPORTED for other makers' devices, and WRONG_STATE when it is open already.
    QvxResult open();
    void close();

    // Versions. Each is read once for the life of this object; on failure the text is empty.

    QvxResult getMainVersion(QvxString& version);
    QvxResult getSubVersion(QvxString& version);
    QvxResult getThirdVersion(QvxString& version);
    QvxResult getFourthVersion(QvxString& version);
    QvxResult getAPVersion(QvxString& version);
    QvxResult getDriverVersion(QvxString& version);

    // State and system.

    // Takes over a second on boxes with the capture chip.
    QvxResult getDeviceState(QvxDeviceStateInfo& state);
    // For the one thread that acts on the hot button. A device reports each press once, to whoever reads its
    // state first. This is getDeviceState plus the presses that other readers, in any process, have seen
    // since the last poll or the last setAPControl.
    QvxResult pollHotButton(QvxDeviceStateInfo& state);
    QvxResult getPreviewState(bool& streaming);
    QvxResult getJX318Status(QvxJX318Status& status);
    // While on, the device leaves its hot button to the application.
    QvxResult getAPControl(bool& on);
    QvxResult setAPControl(const bool& on);
    QvxResult getDebugConnect(bool& on);
    QvxResult setDebugConnect(const bool& on);
    QvxResult getDebugLevel(QvxDebugLevel& level);
    QvxResult setDebugLevel(const QvxDebugLevel& level);
    QvxResult getDebugState(bool& on);
    QvxResult setDebugState(const bool& on);
    QvxResult getForceSpeed(QvxUSBForceSpeed& speed);
    QvxResult setForceSpeed(const QvxUSBForceSpeed& speed);
    QvxResult getLinkMode(QvxLinkMode& mode);
    QvxResult setLinkMode(const QvxLinkMode& mode);
    QvxResult getRTCDateTime(QvxRTCDateTime& time);
    QvxResult setRTCDateTime(const QvxRTCDateTime& time);
    // One to four UTF-16 code units.
    QvxResult getSuffixName(QvxU16String& name);
    QvxResult setSuffixName(const QvxU16String& name);
    QvxResult burnUsbDescription(const QvxString& text, const QvxUSBDescription& kind, int value);
    QvxResult factoryReset();
    // After a change the device leaves the bus and returns; open a new controller then.
    QvxResult get4K144(bool& on);
    QvxResult set4K144(const bool& on);

    // The EDID that the HDMI input presents. Some devices take seconds.

    QvxResult getEDIDSize(unsigned long long& size);
    QvxResult exportEDID(unsigned char* buffer, unsigned long long size);
    QvxResult importEDID(unsigned char* buffer, unsigned long long size);
    // The screen size is in centimetres. Most devices want as many timings as the EDID has, and keep a size
    // that is given as negative.
    QvxResult getEDIDDetailedTimings(QvxEDIDTimingList& timings, int& width, int& height, bool& vrr,
                                     QvxEDIDTimingList& displayIdTimings);
    QvxResult setEDIDDetailedTimings(QvxEDIDTimingList& timings, int width, int height,
                                     QvxEDIDTimingList displayIdTimings);
    QvxResult restoreEDIDDetailedTimings();
    QvxResult getSupportedEDIDDetailedTimings(QvxEDIDTimingList& timings,
                                              QvxEDIDTimingList& displayIdTimings);
    QvxResult getEDIDDetailedTimingForce(QvxEDIDDetailedTiming& timing);
    QvxResult setEDIDDetailedTimingForce(QvxEDIDDetailedTiming& timing);
    QvxResult getEDIDSplitterMode(QvxEDIDSplitterMode& mode);
    QvxResult setEDIDSplitterMode(const QvxEDIDSplitterMode& mode);

    // The video input.

    // Appends to the list.
    QvxResult getSupportedHDMIVersion(QvxList<QvxHDMIVersion>& versions);
    QvxResult getHDMIVersion(QvxHDMIVersion& version);
    // Restarts boxes with the capture chip, as do setDolbyDevice and setLinkMode.
    QvxResult setHDMIVersion(QvxHDMIVersion version);
    QvxResult getHDCPMode(bool& on);
    QvxResult setHDCPMode(const bool& on);
    QvxResult getHDRToSDR(bool& on);
    QvxResult setHDRToSDR(const bool& on);
    QvxResult getHDRMetadata(Graph::HDR::QvxHDRMetadata& metadata);
    QvxResult getVRRFollowMode(bool& on);
    QvxResult setVRRFollowMode(const bool& on);
    QvxResult getDolbyDevice(bool& on);
    QvxResult setDolbyDevice(const bool& on);
    QvxResult getColorRange(QvxColorRange& range);
    QvxResult setColorRange(const QvxColorRange& range);
    QvxResult getTK690SourceMode(QvxTK690SourceMode& mode);
    QvxResult setTK690SourceMode(const QvxTK690SourceMode& mode);
    // `engine` is always false.
    QvxResult getTK690SourceEngineMode(QvxTK690SourceMode& mode, bool& engine);

    // Encoding and recording on the device.

    QvxResult getH264EncodingQuality(QvxEncodeQuality& quality);
    QvxResult setH264EncodingQuality(const QvxEncodeQuality& quality);
    QvxResult getH265EncodingQuality(QvxEncodeQuality& quality);
    QvxResult setH265EncodingQuality(const QvxEncodeQuality& quality);
    QvxResult getMJPEGEncodingQuality(QvxEncodeQuality& quality);
    QvxResult setMJPEGEncodingQuality(const QvxEncodeQuality& quality);
    QvxResult getRecordCodec(QvxMediaCodec& codec);
    QvxResult setRecordCodec(const QvxMediaCodec& codec);
    // False stops it.
    QvxResult startRecording(const bool& start);

    // Cameras.

    // Returns NO_INPUT_VIDEO while the camera is not streaming.
    QvxResult getVideoInfo(QvxVideoFormat& format, QvxResolution& resolution, QvxFrameRate& frameRate);
    QvxResult getAutoFramingMode(bool& on);
    QvxResult setAutoFramingMode(const bool& on);
    QvxResult getAutoFramingOSDMode(bool& on);
    QvxResult setAutoFramingOSDMode(const bool& on);
    QvxResult getAutoFramingStatus(QvxAFStatus& status);
    QvxResult setAutoFramingStatus(const QvxAFStatus& status);
    QvxResult getAutoFramingSensitivity(QvxAFSensitivity& sensitivity);
    QvxResult setAutoFramingSensitivity(const QvxAFSensitivity& sensitivity);
    // Each value has 12 bits.
    QvxResult getAutoFramingPosition(QvxRect& window);
    QvxResult setAutoFramingPosition(const QvxRect& window);
    QvxResult getAutoFramingLastPausedPosition(QvxRect& window);
    QvxResult getHDRMode(bool& on);
    QvxResult setHDRMode(const bool& on);
    QvxResult get3DNRMode(bool& on);
    QvxResult set3DNRMode(const bool& on);
    QvxResult getFaceAutoFocusMode(bool& on);
    QvxResult setFaceAutoFocusMode(const bool& on);
    QvxResult getHorizontalMirrorMode(bool& on);
    QvxResult setHorizontalMirrorMode(const bool& on);
    QvxResult getVerticalMirrorMode(bool& on);
    QvxResult setVerticalMirrorMode(const bool& on);
    QvxResult getAWBParameters(int& first, int& second);
    QvxResult setAWBParameters(const int& first, const int& second);
    QvxResult getWBStatus(QvxWBStatus& status, int& value);
    QvxResult startColorCheckerAWB();
    QvxResult getColorCheckerAWBStatus(QvxColorCheckerAWBStatus& status, int& value);

    // Audio. Volumes are in the device's own units and are not checked against the range.

    QvxResult getHDMIVolume(int& volume);
    QvxResult setHDMIVolume(const int& volume);
    QvxResult getHDMIVolumeRange(int& min, int& max, int& step);
    QvxResult getHDMIVolumeMute(bool& mute);
    QvxResult setHDMIVolumeMute(const bool& mute);
    QvxResult getLineInVolume(int& volume);
    QvxResult setLineInVolume(const int& volume);
    QvxResult getLineInVolumeRange(int& min, int& max, int& step);
    QvxResult getLineInVolumeMute(bool& mute);
    QvxResult setLineInVolumeMute(const bool& mute, const bool& muteUsbAudioOnly);
    QvxResult getMicVolume(int& volume);
    QvxResult setMicVolume(const int& volume);
    QvxResult getMicVolumeRange(int& min, int& max, int& step);
    QvxResult getMicVolumeMute(bool& mute);
    QvxResult setMicVolumeMute(const bool& mute);
    QvxResult getHeadphoneVolume(int& volume);
    QvxResult setHeadphoneVolume(const int& volume);
    QvxResult getHeadphoneVolumeRange(int& min, int& max, int& step);
    QvxResult getHeadphoneVolumeMute(bool& mute);
    QvxResult setHeadphoneVolumeMute(const bool& mute);
    QvxResult getDolbyOutput(bool& on);
    QvxResult setDolbyOutput(const bool& on);
    QvxResult getActiveNoiseReductionMode(bool& on);
    QvxResult setActiveNoiseReductionMode(const bool& on);
    QvxResult getBeamformingMode(bool& on);
    QvxResult setBeamformingMode(const bool& on);
    QvxResult getAINRLevel(int& level);
    QvxResult setAINRLevel(const int& level);
    QvxResult getAINRLevelRange(QvxSettingRange<int>& range);
    QvxResult getHV644NoiseReductionMode(QvxHV644NR& mode);
    QvxResult setHV644NoiseReductionMode(const QvxHV644NR& mode);

    // Lights.

    QvxResult getLED(QvxLED& led);
    QvxResult setLED(const QvxLED& led);
    QvxResult getTK226LED(QvxTK226LED& led);
    QvxResult getLEDControlType(QvxLEDControlType& type);
    QvxResult setLEDControlType(const QvxLEDControlType& type);
    QvxResult getDynamicLighting(bool& on);
    // Appends to the list.
    QvxResult getSupportedLEDPattern(QvxList<QvxLEDPattern>& patterns);
    QvxResult getLEDPattern(QvxLEDPattern& pattern);
    QvxResult setLEDPattern(const QvxLEDPattern& pattern);
    // Which of the four setters below affect the pattern.
    QvxResult getLEDPatternCapability(const QvxLEDPattern& pattern, bool& color, bool& speed,
                                      bool& brightness, bool& direction);
    QvxResult setLEDPatternColor(int& red, int& green, int& blue);
    QvxResult setLEDPatternSpeed(const int& speed);
    QvxResult setLEDPatternBrightness(const int& brightness);
    QvxResult setLEDPatternDirection(const bool& direction);
    QvxResult getLEDPatternSpeedRange(int& min, int& max, int& step);
    QvxResult getLEDPatternBrightnessRange(int& min, int& max, int& step);

    // The TK382 has no driver in this SDK: these return MODULE_NOT_LOADED and touch nothing.

    QvxResult getTK382DriverVersion(QvxString& version);
    QvxResult getTK382FirmwareVersion(QvxString& version);
    QvxResult getTK382LED(QvxTK382LED& led, int&, int&, int&, int&);
    QvxResult getTK382LEDCapability(const QvxTK382LED& led, bool&, bool&);
    QvxResult getTK382LEDSpeedRange(int&, int&, int&);
    QvxResult getTK382StartUpLED(QvxTK382LED& led, int&, int&, int&, int&);
    QvxResult setTK382LED(const QvxTK382LED& led);
    QvxResult setTK382LED(const QvxTK382LED& led, int&, int&, int&, int&);
    QvxResult setTK382StartUpLED(const QvxTK382LED& led, int, int, int, int);

private:
    const std::unique_ptr<QVXDeviceControllerImpl> mImpl;
};

} // namespace QVXSDK::Device::Controller
