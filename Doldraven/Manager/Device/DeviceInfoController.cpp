#include "Doldraven/Manager/Device/DeviceInfoController.h"

DeviceInfoController::DeviceInfoController(const QString& groupName, const QVariantMap& values,
                                           const QString& deviceName, const QString& devicePath)
    : mapValue(values), strGroupName(groupName), strDevicePath(devicePath)
{
    for (const QString& id : text("Ui_SupportFunction", "0").split('|'))
        listSupportFunction.append(id.toInt());
    std::ranges::sort(listSupportFunction, std::greater());

    if (!deviceName.contains(strPort1)) {
        bPcmMultiOnOtherPort = std::exchange(bSupportPcmMulti, false);
        bSupportHdrRecord = false;
    }
}
