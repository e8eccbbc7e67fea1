#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include "platform/sysinfo/hardware.h"
#include "ui/SettingsGroup.h"
#include <QRegularExpression>
#include <QThreadPool>
#include <cmath>

using vc::sysinfo::GraphicsAdapter;

namespace {

constexpr double gibibyte = 1 << 30;

// Holds the facts of the previous run until those of this one replace them.
const SettingsGroup& cache()
{
    static const SettingsGroup group("PcInfo");
    return group;
}

// The first adapter of a maker of graphics cards, or else the first one.
QString preferredName(const std::vector<GraphicsAdapter>& adapters)
{
    static const QRegularExpression makers("NVIDIA|AMD|Radeon", QRegularExpression::CaseInsensitiveOption);
    QStringList names;
    for (const GraphicsAdapter& adapter : adapters) names << QString::fromStdString(adapter.name);
    return names.filter(makers).value(0, names.value(0));
}

// Those that work.
QList<vgaInfo> describe(const std::vector<GraphicsAdapter>& adapters)
{
    QList<vgaInfo> infos;
    for (const GraphicsAdapter& adapter : adapters)
        if (!adapter.driver.empty())
            infos.append({.Name = QString::fromStdString(adapter.name),
                          .DriverVersion = QString::fromStdString(adapter.driverVersion),
                          .StatusOk = true,
                          .RamSize = double(adapter.memory) / gibibyte,
                          .Provider = QString::fromStdString(adapter.driver)});
    return infos;
}

} // namespace

PlatformInfoCollector* PlatformInfoCollector::getInstance()
{
    static auto* instance = new PlatformInfoCollector;
    return instance;
}

PlatformInfoCollector::PlatformInfoCollector()
{
    QThreadPool::globalInstance()->start([this] { collect(); });
}

void PlatformInfoCollector::collect()
{
    const vc::sysinfo::Hardware computer = vc::sysinfo::readHardware();
    const QList<vgaInfo> adapters = describe(computer.adapters);
    const SettingsGroup& facts = cache();
    facts.set("ProcessorNameString", QString::fromStdString(computer.processor));
    facts.set("Identifier", QSysInfo::currentCpuArchitecture());
    facts.set("PhysicalMemorySize", computer.memory ? std::round(double(computer.memory) / gibibyte) : -1.0);
    facts.set("BaseBoardManufacturer", QString("[%1][%2]")
                                           .arg(QString::fromStdString(computer.boardMaker),
                                                QString::fromStdString(computer.boardName)));
    facts.set("HardwareInformation.AdapterString", preferredName(computer.adapters));
    facts.set("NumberOfCores", computer.cores);
    facts.set("MaxClockSpeed", computer.clock / 1000);
    facts.set("bBatteryAvaliable", computer.battery);
    if (!adapters.isEmpty()) {
        facts.set("VgaInfo.Name", adapters[0].Name);
        facts.set("VgaInfo.DriverVersion", adapters[0].DriverVersion);
        facts.set("VgaInfo.Provider", adapters[0].Provider);
        facts.set("VgaInfo.RamSize", adapters[0].RamSize);
    }

    QMutexLocker lock(&m_mutex);
    m_adapters = adapters;
    lock.unlock();
    QMetaObject::invokeMethod(this, [this] {
        m_isInitFinished = true;
        emit initFinished();
    });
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
    const QMutexLocker lock(&m_mutex);
    if (m_adapters.isEmpty()) m_adapters = describe(vc::sysinfo::readHardware().adapters);
    return m_adapters;
}

bool PlatformInfoCollector::isInitFinished() const
{
    return m_isInitFinished;
}
