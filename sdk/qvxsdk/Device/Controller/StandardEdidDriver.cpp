#include "qvxsdk/Device/Controller/StandardEdidDriver.h"
#include <algorithm>

namespace QVXSDK::Device::Controller {
namespace {

constexpr char logTag[] = "StandardEdidDriver";

QvxResult checkBuffer(const unsigned char* buffer, unsigned long long size)
{
    if (!buffer) return QVX_FAIL(INVALID_PARAMETER, "Buffer is nullptr");
    return size < Edid::standardSize ? QVX_FAIL(INVALID_PARAMETER, "Buffer size is not enough") : SUCCESS;
}

} // namespace

QvxResult StandardEdidDriver::getEDIDSize(unsigned long long& size)
{
    size = Edid::standardSize;
    return SUCCESS;
}

QvxResult StandardEdidDriver::exportEDID(unsigned char* buffer, unsigned long long size)
{
    Bytes edid(Edid::standardSize);
    if (const QvxResult result = checkBuffer(buffer, size)) return result;
    if (const QvxResult result = readEdid(edid)) return result;
    std::ranges::copy(edid, buffer);
    return SUCCESS;
}

QvxResult StandardEdidDriver::importEDID(unsigned char* buffer, unsigned long long size)
{
    const QvxResult result = checkBuffer(buffer, size);
    return result ? result : writeEdid({buffer, std::size_t(size)});
}

QvxResult StandardEdidDriver::getSupportedEDIDDetailedTimings(QvxEDIDTimingList& timings, QvxEDIDTimingList&)
{
    std::vector<Edid::DetailedTimingEntry> table;
    if (const QvxResult result = readSupportedTimings(table)) return result;
    for (const auto& row : table) timings.pushBack(row.timing);
    return SUCCESS;
}

QvxResult StandardEdidDriver::getEDIDDetailedTimings(QvxEDIDTimingList& timings, int& width, int& height,
                                                     bool& vrr, QvxEDIDTimingList&)
{
    Bytes edid(Edid::standardSize);
    const QvxResult result = readEdid(edid);
    if (!result) describeEDID(edid, timings, width, height, vrr);
    return result;
}

} // namespace QVXSDK::Device::Controller
