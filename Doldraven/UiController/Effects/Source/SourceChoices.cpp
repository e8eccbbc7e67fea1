#include "Doldraven/UiController/Effects/Source/SourceChoices.h"
#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"

namespace SourceChoices {

QList<DeviceChoice> devices(const QList<VideoDeviceInfo>& attached, const QStringList& inScene,
                            const DeviceChoice& current)
{
    QList<DeviceChoice> makers, others;
    for (const VideoDeviceInfo& device : attached) {
        const bool isTaken = inScene.contains(device.strId) && device.strId != current.deviceId;
        if (isTaken || VirtualDevices::isOwnCamera(device.strName)) continue;
        const QString productName = device.pInfo ? device.pInfo->strApDeviceName : QString();
        const bool isMakers = device.pInfo && device.pInfo->bSupportRegion;
        (isMakers ? makers : others)
            .append({device.strId, productName.isEmpty() ? device.strName : productName});
    }
    std::ranges::stable_sort(others, {}, &DeviceChoice::label);
    makers += others;
    if (!std::ranges::count(makers, current.deviceId, &DeviceChoice::deviceId)) makers.prepend(current);
    return makers;
}

QString formatLabel(int format)
{
    static const QStringList labels{"",     "YUY2", "UYVY",  "I420",  "YV12", "NV12",
                                    "NV21", "P010", "RGB24", "RGB24", "MJPG", "H264",
                                    "H265", "",     "RGB32", "RGB32", "RGB32"};
    return labels.value(format);
}

QString resolutionLabel(QSize resolution)
{
    return QString("%1*%2").arg(resolution.width()).arg(resolution.height());
}

QString rateLabel(QSize rate)
{
    constexpr struct {
        double above, upTo, shown;
    } broadcastRates[] = {{23, 23.97, 23.97},
                          {23.97, 23.98, 23.98},
                          {29, 29.98, 29.97},
                          {59, 59.97, 59.94},
                          {119, 119.94, 119.88}};
    const double value = PanelWidgets::framesPerSecond(rate);
    double shown = qRound(value);
    for (const auto& row : broadcastRates)
        if (value > row.above && value <= row.upTo) shown = row.shown;
    return QString::number(shown) + " FPS";
}

} // namespace SourceChoices
