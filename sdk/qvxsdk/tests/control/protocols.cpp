// The bytes that each driver exchanges with its device, and what it makes of the answers.
#include "fixture.h"
#include "tests/harness/virtualclock.h"
#include <sstream>

namespace {

using Out = std::ostream;

Out& operator<<(Out& out, const QvxString& text)
{
    return out << text.getString();
}
Out& operator<<(Out& out, const QvxU16String& text)
{
    return out << vc::text::toUtf8(std::u16string_view(text.getString()));
}
Out& operator<<(Out& out, const QvxRect& r)
{
    return out << r.x << ',' << r.y << ',' << r.width << ',' << r.height;
}
Out& operator<<(Out& out, const QvxResolution& size)
{
    return out << size.mWidth << 'x' << size.mHeight;
}
Out& operator<<(Out& out, const QvxFrameRate& rate)
{
    return out << rate.mNumerator;
}
Out& operator<<(Out& out, const QvxEDIDDetailedTiming& one)
{
    return out << one.mResolution << '@' << one.mFrameRate;
}
Out& operator<<(Out& out, const QvxJX318Status& s)
{
    return out << s.pairs[0].first << ',' << s.pairs[0].second << ',' << s.statusBit4 << s.statusBit5
               << s.videoInfoPresent;
}
Out& operator<<(Out& out, const Graph::HDR::QvxHDRMetadata& m)
{
    return out << m.mDisplayPrimariesX0 << ',' << m.mDisplayPrimariesX1 << ',' << m.mDisplayPrimariesX2 << ','
               << m.mMaxMasteringLuminance << ',' << m.mMaxFALL;
}
Out& operator<<(Out& out, const QvxDeviceStateInfo& s)
{
    out << s.width << 'x' << s.height << (s.progressive ? 'p' : 'i') << s.frameRate << " busy" << s.busyState
        << " color" << s.colorFormat << " depth" << s.colorDepth << " range" << s.dynamicRange << " audio"
        << s.audioSampleRate;
    out << (s.multichannelAudio ? " dolby" : "") << (s.hotButtonShortPress ? " short" : "")
        << (s.hotButtonLongPress ? " long" : "");
    return s.sdCardReady ? out << " card" << s.sdCardFreeSpace : out;
}
template <class T>
Out& operator<<(Out& out, const QvxList<T>& list)
{
    out << '[';
    for (const T& item : list) out << (&item == list.begin() ? "" : " ") << item;
    return out << ']';
}

// The result and then every output, which starts as zero.
template <class... Outputs>
std::string get(Controller& controller, QvxResult (Controller::*getter)(Outputs&...))
{
    std::ostringstream text;
    [&](Outputs... values) {
        text << int((controller.*getter)(values...));
        ((text << ' ' << values), ...);
    }(Outputs{}...);
    return text.str();
}

template <class String, class Character>
String textOf(const Character* characters)
{
    String text;
    text.setString(characters);
    return text;
}

QvxResult setColor(Controller& controller, int red, int green, int blue)
{
    return controller.setLEDPatternColor(red, green, blue);
}

QvxResult setTimings(Controller& controller, QvxEDIDTimingList timings, int width = -1, int height = -1)
{
    return controller.setEDIDDetailedTimings(timings, width, height, {});
}

// All but one byte are zeros.
QvxResult importZeros(Controller& controller, unsigned char other, unsigned size = 256, unsigned position = 0)
{
    unsigned char edid[384] = {};
    edid[position] = other;
    return controller.importEDID(edid, size);
}

#define GET(name) [](Controller& c) { return get(c, &Controller::get##name); }
#define DO(...) [](Controller& c) { return std::to_string((__VA_ARGS__)); }

struct Case {
    const char* model;
    const char* setup;
    std::string (*run)(Controller&);
    const char* result;
    const char*
        transcript; // null: not compared; "…" at the end: only the beginning; at the start: only the end
};

void check(std::initializer_list<Case> cases, bool selectFirst = false)
{
    const vc::harness::VirtualClock clock;
    int number = 0;
    for (const Case& one : cases) {
        SCOPED_TRACE("case " + std::to_string(++number) + ", model " + one.model);
        Plugged device(one.model);
        Controller controller(device.path());
        ASSERT_EQ(controller.open(), SUCCESS);
        if (selectFirst) get(controller, &Controller::getHDCPMode);
        device.run(one.setup);
        device.transcript();
        EXPECT_EQ(one.run(controller), one.result);
        controller.close();
        if (!one.transcript) continue;
        const std::string_view dots = "…";
        std::string expected = one.transcript, actual = device.transcript();
        if (expected.ends_with(dots)) {
            expected.resize(expected.size() - dots.size());
            actual = actual.substr(0, expected.size());
        } else if (expected.starts_with(dots)) {
            expected.erase(0, dots.size());
            actual.erase(0, actual.size() - std::min(actual.size(), expected.size()));
        }
        EXPECT_EQ(actual, expected);
    }
}

#define Z5 " 00 00 00 00 00"

} // namespace

// clang-format off
TEST(Protocols, CameraExtensionUnit)
{
    check({
        {"25", "control 21 4100000000", DO(c.set3DNRMode(true)), "0", "XU R 21 | XU W 21: 51"},
        {"25", "control 21 5000000082", DO(c.setHorizontalMirrorMode(true)), "0", "XU R 21 | XU W 21: 50 00 00 00 92"},
        {"25", "control 21 5400000000", DO(c.setAutoFramingOSDMode(false)), "0", "XU R 21 | XU W 21: 50"},
        {"25", "control 21 0000000002", DO(c.setBeamformingMode(true)), "0", "XU R 21 | XU W 21: 00 00 00 00 82"},
        {"25", "", DO(c.setFaceAutoFocusMode(true) || c.setHDRMode(true) || c.setAutoFramingMode(true)), "0",
         "XU R 21 | XU W 21: 08 | XU R 21 | XU W 21: 28 | XU R 21 | XU W 21: 68"},
        {"25", "", DO(c.setVerticalMirrorMode(true) || c.setActiveNoiseReductionMode(true)), "0",
         "XU R 21 | XU W 21: 00 00 00 00 20 | XU R 21 | XU W 21: 00 00 00 00 22"},
        {"25", "control 21 5000000082", DO(c.factoryReset()), "0", "XU R 21 | XU W 21: 01 00 00 00 82"},
        {"25", "control 21 4000", DO(c.setVerticalMirrorMode(true)), "-13", ""},
        {"25", "fail 0", DO(c.setHDRMode(true)), "-13", "XU R 21 FAILED"},
        {"25", "", DO(c.setAutoFramingPosition({640, 360, 1920, 1080})), "0",
         "XU W 26: 03 04 | XU R 26 | XU W 26: 05 04 00 00 00 00" Z5 " 80 68 12 80 38 47"},
        {"25", "value item4 0000000000ff000f000000806812803847", GET(AutoFramingLastPausedPosition), "0 4095,0,0,0", nullptr},
        {"25", "", DO(c.setAWBParameters(300, 5)), "0", "XU W 26: 03 03 | XU R 26 | XU W 26: 04 03 05 2c"},
        {"25", "", DO(c.setAINRLevel(260)), "0", "XU W 26: 03 05 | XU R 26 | XU W 26: 06 05 04"},
        {"25", "control 21 0000000900", GET(AutoFramingSensitivity), "0 5", "XU R 21"},
        {"25", "control 21 0000000200", DO(c.setAutoFramingSensitivity(QvxAFSensitivity(7))), "0", "XU R 21 | XU W 21: 00 00 00 02"},
        {"33", "", DO(c.setAutoFramingSensitivity(QvxAFSensitivity(3))), "-10", "XU R 21"},
        {"25", "", DO(c.setAutoFramingStatus(QvxAFStatus(2))), "0", "XU R 24 | XU W 24: 01"},
        {"33", "value calibration 023412", GET(WBStatus), "0 1 4660", "XU W 26: 04 01 | XU R 26"},
        {"33", "value calibration 023412", GET(ColorCheckerAWBStatus), "0 0 0", "XU W 26: 04 02 | XU R 26"},
        {"33", "", DO(c.startColorCheckerAWB()), "0", "XU W 26: 05"},
        {"25", "control 18 010268", GET(VideoInfo), "0 5 1920x1080 60", "XU R 18"},
        {"25", "control 18 0100c6", GET(VideoInfo), "-16 1 0x0 0", nullptr},
        {"25", "", GET(VideoInfo), "-27 0 0x0 0", nullptr},
        {"25", "control 30 34785a0000000000000000003000", GET(JX318Status), "0 2612,1400,110", "XU R 30"},
        {"25", "", GET(APVersion), "0 4.3.10", "XU R 20"},
        {"33", "", GET(APVersion), "0 1.0.7", "XU R 20"},
        {"32", "", GET(APVersion), "0 0.0.8000.30", "XU R 20"},
        {"32", "", DO(c.setHV644NoiseReductionMode(QvxHV644NR(9))), "0", "XU R 14 | XU W 14: 03"},
    });
}

TEST(Protocols, RecorderExtensionUnit)
{
    check({
        {"11", "press short; card ready 70000", GET(DeviceState),
         "0 1920x1080p6000 busy2 color1 depth0 range0 audio3 short card70000", "XU R 10"},
        {"9", "control 10 d040000100000003", GET(DeviceState), "0 1920x1080p6000 busy1 color2 depth0 range0 audio1 short long", nullptr},
        {"16", "signal 3840x2160p60 hdr", GET(DeviceState), "0 3840x2160p6000 busy2 color1 depth3 range2 audio3", nullptr},
        {"16", "signal none", GET(DeviceState), "0 0x0i0 busy2 color0 depth0 range0 audio0", nullptr},
        {"11", "control 10 0e00", GET(DeviceState), "-13 0x0i0 busy0 color0 depth0 range0 audio0", ""},
        {"16", "signal 3840x2160p60 hdr", GET(HDRMetadata), "0 8500,6550,35400,10000000,400", "XU R 19"},
        {"11", "", [](Controller& c) { return get(c, &Controller::getSubVersion) + get(c, &Controller::getThirdVersion); },
         "0 1.9.100 b.c.d.e.f.10", "XU R 12"},
        {"11", "", DO(c.setRTCDateTime({124, 3, 9, 14, 5, 0})), "0", "XU R 11 | XU W 11: 02 00 7c 03 09 0e 05 00" Z5 Z5 Z5 " 10"},
        {"11", "", DO(c.startRecording(false)), "0", "XU R 11 | XU W 11: 00 00 00 00 00" Z5 Z5 " 02 00 00 02 00 00 00 00 10"},
        {"11", "", DO(c.setAPControl(true)), "0", "XU R 11 | XU W 11: 00 00 00 00 00" Z5 Z5 " 04 00 01" Z5 " 10"},
        {"11", "", DO(c.setDebugLevel(QvxDebugLevel(1))), "0", "XU R 11 | XU W 11: 00 00 00 00 00" Z5 Z5 Z5 " 04 00 00 20"},
        {"9", "control 11 000000000000000001", DO(c.setH264EncodingQuality(QvxEncodeQuality(1))), "0", "XU R 11 | XU W 11: 04 00 00" Z5 " 21"},
        {"11", "", DO(c.setH265EncodingQuality(QvxEncodeQuality(2))), "0", "XU R 11 | XU W 11: 04" Z5 Z5 Z5 " 10 00" Z5 " 10"},
        {"16", "", DO(c.setHDRToSDR(true)), "0", "XU R 11 | XU W 11: 00 00 00 00 00" Z5 Z5 " 02 00 01" Z5 " 10"},
        {"15", "", DO(c.setLinkMode(QvxLinkMode(7))), "0", "XU R 11 | XU W 11:" Z5 Z5 Z5 Z5 " 01 01 00 10"},
        {"16", "", DO(c.setColorRange(QvxColorRange(5))), "0", "XU R 16 | XU W 16: 02"},
        {"11", "", DO(c.setRecordCodec(MEDIA_CODEC_H265)), "0", "XU R 17 | XU W 17: 00 00 00" Z5 " 01"},
        {"11", "", DO(c.setRecordCodec(MEDIA_CODEC_NONE)), "-10", "XU R 17"},
        {"11", "control 17 00000000000000000080", DO(c.setHeadphoneVolume(200)), "0", "XU R 17 | XU W 17: 00 00 00 00" Z5 " c8"},
        {"11", "", DO(c.setLEDPattern(QvxLEDPattern(13))), "0", "XU R 11 | XU W 11: 01 0d…"},
        {"16", "", DO(c.setLED(QvxLED(0))), "0", "XU R 11"},
        {"16", "", DO(c.setLED(QvxLED(24))), "-10", ""},
        {"16", "control 11 001e", GET(LED), "0 -1", nullptr},
        {"16", "", DO(c.setHDCPMode(true)), "0", "XU R 11 | XU W 11: 10 00 00 00" Z5 " 01…"},
        {"15", "", DO(c.setEDIDSplitterMode(QvxEDIDSplitterMode(1))), "0", "… 04 00 02 10"},
        {"11", "", DO(c.setEDIDSplitterMode(QvxEDIDSplitterMode(1))), "0", "XU R 19 | XU W 19: 04 a0 5a 00 00 00" Z5 Z5 Z5 " 20"},
        {"11", "", DO(c.restoreEDIDDetailedTimings()), "0", "XU R 19 | XU W 19: 03 ff ff"},
        {"11", "", GET(EDIDDetailedTimings), "0 [1920x1080@60] 160 90 0 []", "XU R 19 | XU W 19: 04 a0 5a | WAIT 5000 | XU R 19"},
        // The close that follows at once must not lose the write.
        {"9", "", DO(c.setHDMIVolume(300)), "0", "XU W 13: 00 2c 0a 02 00 0a"},
    });
}

TEST(Protocols, TK690)
{
    check({
        {"24", "value setting3 02", GET(TK690SourceMode), "0 2", "HID FEATURE: 00 03 | WAIT 250 | HID GET FEATURE"},
        {"24", "value setting17 03", GET(EDIDSplitterMode), "0 -1", "HID FEATURE: 00 11 | WAIT 250 | HID GET FEATURE"},
        {"24", "fail 1", GET(EDIDSplitterMode), "-13 0", nullptr},
        {"24", "", DO(c.setHDCPMode(true)), "0", "HID FEATURE: 00 89 01 01"},
        {"24", "fail 0", DO(c.setHDCPMode(true)), "-13", nullptr},
        {"24", "", DO(c.setHDMIVersion(QvxHDMIVersion(0))), "0", "HID FEATURE: 00 90 01"},
        {"24", "", DO(c.setEDIDSplitterMode(QvxEDIDSplitterMode(0))), "0", "HID FEATURE: 00 91 02"},
        {"24", "", DO(c.setDebugState(true)), "0", "HID FEATURE: 00 8a 01 | XU R 11 | XU W 11: 00 00 00 00 00" Z5 Z5 Z5 " 08 00 00 10 01"},
        {"24", "", GET(ThirdVersion), "0 2.0.4.1", "XU R 12 | HID FEATURE: 00 02 | WAIT 250 | HID GET FEATURE"},
        {"24", "", GET(EDIDDetailedTimings), "0 [1920x1080@60 1280x720@60 1280x720@50 1280x720@30] 160 90 0 []",
         "…HID FEATURE: 00 12 00 b4 3c | WAIT 250 | HID GET FEATURE | HID FEATURE: 00 12 00 f0 3c | WAIT 250 | HID GET FEATURE"},
        {"24", "", DO(c.restoreEDIDDetailedTimings()), "0", "… | WAIT 1000 | HID FEATURE: 00 a0 00 ec 14" Z5 Z5 Z5 " 00 00 00 00 e0"},
        {"24", "value edid 00", DO(c.restoreEDIDDetailedTimings()), "-41", "…HID GET FEATURE"},
    });
}

#define REPLY(header) " | WAIT 10 | HID OUT: 00 a6 " header " | WAIT 10 | HID GET INPUT"
#define READ(place) "HID OUT: 00 aa 09 2b " place " 00 01" REPLY("09 2b " place " 00 01")
#define WRITE(place, value) "HID OUT: 00 aa 09 2a " place " 00 01" value
#define GRANT WRITE("17", " 01") " | WAIT 3 | " READ("17") " | WAIT 3"

TEST(Protocols, EdidMemory)
{
    check({
        {"16", "", GET(EDIDDetailedTimings), "0 [1920x1080@60 1280x720@60 1280x720@50 1280x720@30] 160 90 0 []",
         READ("0e") " | WAIT 10 | " WRITE("0e", " 01") " | WAIT 10 | HID OUT: 00 aa 06 a1 00 00 80" REPLY("06 a1 00 00 80")
         " | HID OUT: 00 aa 06 a1 80 00 80" REPLY("06 a1 80 00 80")},
        {"16", "", GET(SupportedEDIDDetailedTimings), "0 [1920x1080@60 2560x1440@60 3840x2160@30 3840x2160@60] []",
         "HID OUT: 00 c0 20" REPLY("20") " | HID OUT: 00 c0 21…"},
        {"16", "", DO(importZeros(c, 1)), "0",
         READ("0e") " | WAIT 1 | " GRANT " | " WRITE("0e", " 81") " | " GRANT " | " WRITE("17", "")
         " | HID OUT: 00 aa 06 a0 00 00 80 01 | HID OUT: 00 aa 06 a0 80 00 80 | " GRANT " | " WRITE("0e", " 01") "…"},
        {"16", "value drops 08", DO(importZeros(c, 1)), "0", "…" WRITE("15", " 04") " | " GRANT " | " WRITE("17", "")},
        {"16", "value drops 0a", DO(importZeros(c, 1)), "-13", nullptr},
        {"16", "value grants 00", DO(importZeros(c, 1)), "-13", "…" GRANT " | " GRANT " | " WRITE("17", "")},
        {"16", "", DO(importZeros(c, 1, 255)), "-10", ""},
        {"16", "", DO(setTimings(c, listOf({timing(1920, 1080, 60)}))), "-10", "…HID GET INPUT"},
        {"16", "", DO(c.restoreEDIDDetailedTimings()), "0",
         "…WAIT 200 | " GRANT " | " WRITE("20", " 24") " | " GRANT " | " WRITE("17", "") " | WAIT 1000 | " GRANT " | "
         WRITE("1f", " 20") " | " GRANT " | " WRITE("17", "")},
    });
}

TEST(Protocols, PciCard)
{
    check({
        {"22", "signal 1920x1080p59.94 hdr", GET(DeviceState), "0 1920x1080p5994 busy0 color1 depth3 range2 audio3",
         "GET Signal.20: 00 | GET Device.1051: 00 | GET InfoFrame.1: 82 | GET InfoFrame.3: 00 | GET Device.1043: 00"},
        {"22", "fail 0", GET(DeviceState), "-13 0x0i0 busy0 color0 depth0 range0 audio0", nullptr},
        {"22", "signal 3840x2160p60 hdr", GET(HDRMetadata), "0 8500,6550,35400,10000000,400", "GET InfoFrame.1: 87"},
        {"22", "", GET(DriverVersion), "0 2.2.0.9", ""},
        {"20", "", GET(SupportedLEDPattern), "0 [11 14 15 19 24 30 31]", ""},
        {"22", "", DO(c.setLEDPattern(QvxLEDPattern(24))), "0", "SET LED.0: f6 | SET LED.1: f6 00 00 00 f6"},
        {"22", "", DO(c.setLEDPatternSpeed(-3)), "0",
         "SET LED.8: 00 00 ff 09 | SET LED.9: 00 00 ff 09 00 00 ff 09 | GET LED.0: 00 | SET LED.0: f0 | SET LED.1: f0 00 00 00 f0"},
        {"22", "", DO(c.setLEDPatternBrightness(128)), "0", "SET LED.8: 00 00 80 04…"},
        {"22", "", DO(c.setEDIDSplitterMode(QvxEDIDSplitterMode(2))), "0", "SET Splitter.0: 05 | SET EDID.2"},
        {"22", "", DO(c.setEDIDSplitterMode(QvxEDIDSplitterMode(3))), "-10", ""},
        {"22", "", DO(c.restoreEDIDDetailedTimings()), "0", "SET EDID.0: 04"},
        {"22", "", DO(importZeros(c, 1)), "-41", ""},
        {"22", "", DO(importZeros(c, 1, 384, 256)), "-41", ""},
        {"22", "", DO(importZeros(c, 0)), "0", "SET EDID.0: 03 | SET EDID.0: 03 01"},
        {"22", "fail 0", DO(c.setHDRToSDR(true)), "-1", "SET InfoFrame.2: 01 FAILED"},
    });
}

TEST(Protocols, CaptureChip)
{
    check({{"17", "", GET(4K144), "0 0", "WAIT 100 | WAIT 100 | OPEN | WAIT 100 | AT_Get_USB_decription_Index | WAIT 100"},
           {"17", "fail 0", GET(DolbyDevice), "-11 0", "WAIT 100 | WAIT 100 | OPEN FAILED | WAIT 100"},
           // A driver that accepts the request without knowing it receives no command.
           {"17", "value signature 00", DO(c.set4K144(true)), "-11", "WAIT 100 | WAIT 100 | OPEN | WAIT 100"}});
    check({
        {"17", "signal 1920x1080i59.94 hdr dolby", GET(DeviceState), "0 1920x1080i5994 busy0 color1 depth3 range2 audio3 dolby",
         "AT_GPIO_Get_Param: 01 02 | WAIT 100 | AT_GPIO_Get_Param: 01 | WAIT 100 | WAIT 100 | WAIT 100 | WAIT 100 | WAIT 100"
         " | WAIT 100 | WAIT 100 | AT_HdmiRX_Get_VideoStable | WAIT 100 | AT_HdmiRX_GetRawTimingInfo | WAIT 100"
         " | AT_Audio_Get_HdmiRX_AudioSamplingRate | WAIT 100 | AT_Audio_Get_HdmiRX_AudioFormat | WAIT 100"},
        {"17", "", GET(SubVersion), "0 1.2.3.4", "AT_System_Get_ExternalMCU_cmd: 03 35 01 04 | WAIT 100…"},
        {"17", "fail 2", [](Controller& c) { const auto first = get(c, &Controller::getSubVersion); return first + get(c, &Controller::getSubVersion); },
         "-15 0 1.2.3.4", nullptr},
        {"17", "", GET(ThirdVersion), "0 3.14", "HID FEATURE: 75 10 | HID GET INPUT"},
        {"17", "", DO(c.set4K144(true)), "0", "AT_Set_USB_decription_Index: 01 | RESTART | WAIT 200"},
        {"17", "", DO(c.setForceSpeed(QvxUSBForceSpeed(5))), "0", "AT_USB_Set_Force_Speed: 00 | WAIT 200"},
        {"4", "", DO(c.setLinkMode(QvxLinkMode(7))), "0",
         "AT_Flash_Get_CustomerProprietary | AT_Flash_Set_CustomerProprietary: 00 00 00 01 | AT_Set_System_Reboot | RESTART"},
        {"14", "", DO(c.setSuffixName(textOf<QvxU16String>(u"AB"))), "0", "… 04 41 00 42 00" Z5 Z5 " 01 | WAIT 200"},
        {"14", "value customer 00000000000000000000000000000000ff41004200430044004500", GET(SuffixName), "0 ABCD", nullptr},
        {"17", "value raw8 01", DO(c.setHDMIVersion(QvxHDMIVersion(1))), "0",
         "rtk_sendATCommand: 09 | WAIT 100 | AT_EDID_Flash_Set_Default_table: 06 | WAIT 200 | AT_Set_System_Reboot | RESTART"},
        {"8", "", DO(c.setHDMIVersion(QvxHDMIVersion(2))), "-10", "rtk_sendATCommand: 09 | WAIT 100"},
        {"17", "", DO(c.setDolbyDevice(false)), "0",
         "AT_EDID_Flash_Get_Default_table | WAIT 100 | WAIT 100 | rtk_sendATCommand: 08 01 | WAIT 200 | rtk_sendATCommand: 09"
         " | WAIT 100 | AT_EDID_Flash_Set_Default_table: 04 | WAIT 200 | AT_Set_System_Reboot | RESTART | WAIT 200"},
        {"17", "fail 2", DO(c.setDolbyDevice(false)), "0",
         "…rtk_sendATCommand: 09 FAILED | AT_EDID_Flash_Set_Default_table: 04 | WAIT 200 | AT_Set_System_Reboot | RESTART | WAIT 200"},
        {"17", "", GET(SupportedHDMIVersion), "0 [3 2 1 0]", ""},
        {"17", "", DO(importZeros(c, 1)), "-10", nullptr},
        {"17", "", GET(EDIDDetailedTimingForce), "-41 0x0@0", "…AT_EDID_Flash_Get_table: 00 80 01 | WAIT 100"},
        {"17", "", DO(c.setHDMIVolumeMute(true)), "0",
         "AT_Audio_Get_UacOut2_MixerSource | WAIT 100 | AT_Audio_Set_UacOut2_MixerSource: 03 | WAIT 200"
         " | AT_Audio_Get_DACHP_MixerSource | WAIT 100 | AT_Audio_Set_DACHP_MixerSource: 02 | WAIT 200"},
        {"17", "fail 1", [](Controller& c) { const auto set = std::to_string(c.setMicVolumeMute(true)); return set + " " + get(c, &Controller::getMicVolumeMute); },
         "-1 0 0", "…AT_Audio_Set_UacOut2_MixerSource: 06 FAILED"},
        {"17", "value micgain eeff", GET(MicVolume), "0 -18", "AT_Audio_Get_ADC_VolumeGain | WAIT 100"},
        {"17", "", DO(c.setLineInVolume(70000)), "0", "AT_Set_Aux_In_Volume: 70 11 | WAIT 200"},
        {"8", "", DO(c.setLED(QvxLED(3))), "0", "rtk_sendATCommand: 04 03 | WAIT 200"},
        {"18", "", DO(c.setLED(QvxLED(3))), "0", "AT_System_Send_ExternalMCU_cmd: 03 35 02 1a 03 | WAIT 200"},
        {"17", "", DO(c.setLEDPatternSpeed(1) || c.setLEDPatternBrightness(5) || c.setLEDPatternDirection(true) || c.setLEDPattern(QvxLEDPattern(20))),
         "0", "…HID FEATURE: 75 20 00 07 01 00 03 01"},
        {"17", "", DO(setColor(c, 255, 0, 128)), "0", "… ff 00 80 ff 00 80 | HID FEATURE: 75 20 00 00 02 01 00 01"},
        {"17", "", DO(c.setLEDPattern(QvxLEDPattern(12))), "-2", ""},
        {"17", "", GET(DynamicLighting), "0 1", "HID FEATURE: 75 10 04 | HID GET INPUT"},
    }, true);
}
// clang-format on
