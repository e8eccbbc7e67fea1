#include "qvxsdk/Device/Controller/QVXDeviceControllerBase.h"
#include "qvxsdk/Device/Controller/Edid.h"
#include <algorithm>
#include <cstdio>

namespace QVXSDK::Device::Controller {

QvxResult fail(QvxResult result, const char* tag, const char* function, int line, const char* text)
{
    if (Log::Logger::getLevel() >= Log::LOG_LEVEL_WARNING)
        Log::Logger::logFormatted(Log::LOG_LEVEL_WARNING, tag, function, line, "%s", text);
    return result;
}

std::string joinNumbers(View bytes, bool hexadecimal)
{
    std::string text;
    for (const unsigned byte : bytes) {
        char number[4];
        std::snprintf(number, sizeof number, hexadecimal ? "%x" : "%u", byte);
        text.append(text.empty() ? "" : ".").append(number);
    }
    return text;
}

std::string textUpToZero(View bytes)
{
    return {bytes.begin(), std::ranges::find(bytes, 0)};
}

QvxResult describePattern(std::span<const PatternTraits> table, int pattern, bool& color, bool& speed,
                          bool& brightness, bool& direction)
{
    const auto found = std::ranges::find(table, pattern, &PatternTraits::pattern);
    const PatternTraits traits = found == table.end() ? PatternTraits{} : *found;
    color = traits.color;
    speed = traits.speed;
    brightness = traits.brightness;
    direction = traits.direction;
    return SUCCESS;
}

void describeEDID(View edid, QvxEDIDTimingList& timings, int& width, int& height, bool& vrr)
{
    vrr = Edid::hasVRRDataBlock(edid.first(Edid::standardSize));
    timings.clear();
    for (const std::size_t slot : Edid::timingSlots(edid))
        timings.pushBack(*Edid::parseDetailedTiming(edid.subspan(slot)));
    width = edid[Edid::screenWidth];
    height = edid[Edid::screenHeight];
}

} // namespace QVXSDK::Device::Controller
