// The common base of the drivers whose devices hold an EDID of the standard size.
#pragma once
#include "qvxsdk/Device/Controller/Edid.h"
#include "qvxsdk/Device/Controller/QVXDeviceControllerBase.h"

namespace QVXSDK::Device::Controller {

class StandardEdidDriver : public QVXDeviceControllerBase {
public:
    QvxResult getEDIDSize(unsigned long long& size) override;
    QvxResult exportEDID(unsigned char* buffer, unsigned long long size) override;
    QvxResult importEDID(unsigned char* buffer, unsigned long long size) override;
    QvxResult getSupportedEDIDDetailedTimings(QvxEDIDTimingList& timings, QvxEDIDTimingList&) override;
    QvxResult getEDIDDetailedTimings(QvxEDIDTimingList& timings, int& width, int& height, bool& vrr,
                                     QvxEDIDTimingList&) override;

protected:
    virtual QvxResult readEdid(Buffer edid) = 0; // Edid::standardSize bytes
    // What exceeds this size is not stored, but may say that the whole is damaged.
    virtual QvxResult writeEdid(View edid) = 0;
    virtual QvxResult readSupportedTimings(std::vector<Edid::DetailedTimingEntry>& table) = 0;
};

} // namespace QVXSDK::Device::Controller
