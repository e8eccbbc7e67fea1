#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include "ui/SettingsGroup.h"

namespace {
const SettingsGroup& cache()
{
    static const SettingsGroup group("PcInfo");
    return group;
}
} // namespace

PlatformInfoCollector* PlatformInfoCollector::getInstance()
{
    static auto* instance = new PlatformInfoCollector;
    return instance;
}

QString PlatformInfoCollector::GetCpuName()
{
    return cache().get("ProcessorNameString", QString());
}

double PlatformInfoCollector::GetMemorySize()
{
    return cache().get("PhysicalMemorySize", -1.0);
}

QString PlatformInfoCollector::GetMotherBoard()
{
    return cache().get("BaseBoardManufacturer", QString());
}

QString PlatformInfoCollector::GetVgaName()
{
    return cache().get("HardwareInformation.AdapterString", QString());
}

QList<vgaInfo> PlatformInfoCollector::GetAllVgaInfo()
{
    return {};
}

bool PlatformInfoCollector::isInitFinished() const
{
    return false;
}
