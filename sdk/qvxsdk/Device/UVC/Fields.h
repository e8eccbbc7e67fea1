// The settings that are one bit field of an extension-unit control.
#pragma once
#include "qvxsdk/Device/UVC/XUControl.h"

namespace QVXSDK::Device::UVC {

using Controller::Codes;

struct Field {
    // Tells the device which of the control's settings a write changes.
    struct Request {
        std::size_t byte;
        std::uint8_t code;
        bool combine = false; // OR it into the byte
    };

    Selector control;
    std::size_t byte;
    std::uint8_t mask;
    const Codes* codes; // null: the value is the field's number
    std::optional<Request> request;
    bool onlyIfChanged = false;
};

namespace Fields {

using Controller::ledCodes;
using Controller::onUnlessZero;
using Controller::onWhenOne;

inline constexpr Codes debugLevelCodes({{0, 1}, {1, 2}}, {}, 0);
inline constexpr Codes qualityCodes({{3, 0}, {2, 1}, {1, 2}}, 1, 0);
inline constexpr Codes codecCodes({{MEDIA_CODEC_H264, 0}, {MEDIA_CODEC_H265, 1}}, MEDIA_CODEC_H264);
inline constexpr Codes recordCodes({{true, 1}, {false, 2}});
inline constexpr Codes splitterCodes({{0, 0}, {1, 2}, {2, 1}}, -1, 0);
inline constexpr Codes patternCodes = Codes::upTo(13, -1, 0);
inline constexpr Codes colorRangeCodes = Codes::upTo(2, 2, 2);
inline constexpr Codes noiseReductionCodes = Codes::upTo(3, 3, 3);
inline constexpr Codes sensitivityCodes = Codes::upTo(5, 5);

// clang-format off
inline constexpr Field
    //                       control                byte mask  codes                 request           only if changed
    led                     {SettingsControl,       1,  0xFF, &ledCodes,            {{0, 0x01}},       true},
    ledPattern              {SettingsControl,       1,  0xFF, &patternCodes,        {{0, 0x01}},       true},
    h264Quality             {SettingsControl,       8,  0xF0, &qualityCodes,        {{0, 0x04}}},
    mjpegQuality            {SettingsControl,       8,  0x0F, &qualityCodes,        {{0, 0x04}}},
    h265Quality             {SettingsControl,       16, 0xF0, &qualityCodes,        {{0, 0x04}}},
    hdcp                    {SettingsControl,       9,  0xFF, &onWhenOne,           {{0, 0x10}},       true},
    hdrToSdr                {SettingsControl,       17, 0xFF, &onWhenOne,           {{15, 0x02}},      true},
    apControl               {SettingsControl,       17, 0xFF, &onWhenOne,           {{15, 0x04}}},
    recordCommand           {SettingsControl,       18, 0xFF, &recordCodes,         {{15, 0x02}}},
    linkMode                {SettingsControl,       21, 0xFF, &onUnlessZero,        {{20, 0x01}},      true},
    splitterMode            {SettingsControl,       22, 0xFF, &splitterCodes,       {{20, 0x04}}},
    debugLevel              {SettingsControl,       23, 0xF0, &debugLevelCodes,     {{20, 0x04}}},
    debugState              {SettingsControl,       23, 0x0F, &onWhenOne},
    debugStateSwitch        {SettingsControl,       23, 0x01, &onWhenOne,           {{20, 0x04}}},
    debugConnect            {SettingsControl,       24, 0xFF, &onWhenOne,           {{20, 0x08}}},
    boxDebugState           {SettingsControl,       24, 0x0F, &onWhenOne},
    hv644NoiseReduction     {NoiseReductionControl, 0,  0xFF, &noiseReductionCodes, {},                true},
    colorRange              {ColorRangeControl,     0,  0xFF, &colorRangeCodes,     {},                true},
    recordCodec             {RecorderControl,       8,  0xFF, &codecCodes},
    headphoneVolume         {RecorderControl,       9,  0x7F, nullptr},
    headphoneMute           {RecorderControl,       9,  0x80, &onWhenOne},
    streaming               {StreamControl,         0,  0xFF, &onUnlessZero},
    recorderSplitterMode    {EdidControl,           21, 0xF0, &splitterCodes,       {{0, 0x04, true}}},
    resetRequest            {CameraFlagsControl,    0,  0xFF, nullptr},
    framingDisplay          {CameraFlagsControl,    0,  0x04, &onWhenOne},
    faceFocus               {CameraFlagsControl,    0,  0x08, &onWhenOne},
    noiseReduction3D        {CameraFlagsControl,    0,  0x10, &onWhenOne},
    hdrMode                 {CameraFlagsControl,    0,  0x20, &onWhenOne},
    framing                 {CameraFlagsControl,    0,  0x40, &onWhenOne},
    framingSensitivity      {CameraFlagsControl,    3,  0xFF, &sensitivityCodes},
    activeNoiseReduction    {CameraFlagsControl,    4,  0x02, &onWhenOne},
    horizontalMirror        {CameraFlagsControl,    4,  0x10, &onWhenOne},
    verticalMirror          {CameraFlagsControl,    4,  0x20, &onWhenOne},
    beamforming             {CameraFlagsControl,    4,  0x80, &onWhenOne},
    framingRunning          {FramingControl,        0,  0x01, &onWhenOne};
// clang-format on

} // namespace Fields
} // namespace QVXSDK::Device::UVC
