#include "helpers/RtxCapabilityChecker/Steps.h"
#include "platform/sysinfo/graphics.h"
#include <QRegularExpression>

namespace vc::rtx {
namespace {

using Series = Checker::RtxSeries;
using Tier = Checker::GpuTier;
using Type = Checker::GpuType;

// The first that a name contains wins. Every card with RTX has tensor cores, and no other.
constexpr struct {
    const char* pattern;
    Type type;
    bool hasRtx, isTuringOrNewer;
} gpuNamePatterns[] = {
    {"RTX A", Type::RtxProfessional, true, true},    {"Quadro RTX", Type::RtxProfessional, true, true},
    {"Tesla T", Type::RtxProfessional, true, true},  {"GeForce RTX", Type::GeForceRtx, true, true},
    {"TITAN RTX", Type::Titan, true, true},          {"GTX 16", Type::GeForceGtx, false, true},
    {"GeForce GTX", Type::GeForceGtx, false, false},
};

constexpr struct {
    int firstModel, lastModel;
    Series series;
    const char *name, *architecture;
} seriesTable[] = {
    {1600, 1699, Series::Gtx16Series, "GTX 16 Series", "Turing"},
    {2000, 2999, Series::Rtx20Series, "RTX 20 Series", "Turing"},
    {3000, 3999, Series::Rtx30Series, "RTX 30 Series", "Ampere"},
    {4000, 4999, Series::Rtx40Series, "RTX 40 Series", "Ada Lovelace"},
    {5000, 5999, Series::Rtx50Series, "RTX 50 Series", "Blackwell"},
    {6000, 9999, Series::FutureSeries, "Future Series", "Unknown"},
};

Tier tierOf(const Checker::GpuInfo& gpu)
{
    if (gpu.type == Type::RtxProfessional) return Tier::Professional;
    constexpr std::pair<int, Tier> lowest[] = {
        {90, Tier::Enthusiast}, {70, Tier::HighEnd}, {60, Tier::Mainstream}, {50, Tier::Entry}};
    for (const auto& [digits, tier] : lowest)
        if (gpu.modelNumber % 100 >= digits) return tier;
    return Tier::Unknown;
}

void parseGpuDescription(Checker::GpuInfo& gpu, const Reporter& log)
{
    const auto mentions = [&](const char* word) { return gpu.name.contains(word, Qt::CaseInsensitive); };
    gpu.isLaptop = mentions("Laptop") || mentions("Mobile");
    if (gpu.isLaptop) gpu.variant = "Mobile";
    for (const auto& row : gpuNamePatterns) {
        if (!mentions(row.pattern)) continue;
        gpu.type = row.type;
        gpu.hasRtx = gpu.hasTensorCores = row.hasRtx;
        gpu.isTuringOrNewer = row.isTuringOrNewer;
        log.debug(QString("Matched pattern: %1, Type: %2").arg(row.pattern).arg(int(row.type)));
        break;
    }

    const QRegularExpression modelPattern(R"((RTX|GTX)\s+(?:A)?(\d{4})(?:\s*(Ti|SUPER|Mobile|Laptop))?)");
    const QRegularExpressionMatch match = modelPattern.match(gpu.name);
    if (!match.hasMatch()) return log.warning("Failed to extract model number from GPU description");
    gpu.model = match.captured(2);
    gpu.modelNumber = gpu.model.toInt();
    if (gpu.variant.isEmpty()) gpu.variant = match.captured(3);
    log.debug(QString("Extracted model: %1 %2 %3").arg(match.captured(1), gpu.model, gpu.variant));

    gpu.tier = tierOf(gpu);
    gpu.architecture = "Unknown";
    for (const auto& row : seriesTable) {
        if (gpu.modelNumber < row.firstModel || gpu.modelNumber > row.lastModel) continue;
        gpu.series = row.series;
        gpu.architecture = row.architecture;
    }
    if (gpu.series == Series::Gtx16Series) gpu.hasTensorCores = false;
}

} // namespace

Checker::GpuInfo detectGpu(const Reporter& log)
{
    // Only NVIDIA's cards are listed.
    const std::vector<std::string> cards = sysinfo::graphicsCards();
    if (cards.empty()) {
        log.debug("No NVIDIA GPU found");
        return {};
    }
    Checker::GpuInfo gpu{.name = QString::fromStdString(cards.front()),
                         .valid = true,
                         .driverVersion = QString::fromStdString(sysinfo::graphicsDriverVersion())};
    parseGpuDescription(gpu, log);
    log.debug("Driver version: " + gpu.driverVersion);
    log.info("NVIDIA GPU detected: " + gpu.name);
    return gpu;
}

} // namespace vc::rtx

QString RtxCapabilityChecker::GpuInfo::seriesString() const
{
    for (const auto& row : vc::rtx::seriesTable)
        if (row.series == series) return row.name;
    return "Unknown";
}

QString RtxCapabilityChecker::GpuInfo::tierString() const
{
    const QStringList names{"Unknown", "Entry Level", "Mainstream", "High-End", "Enthusiast", "Professional"};
    return names.value(int(tier), names.first());
}

QString RtxCapabilityChecker::GpuInfo::typeString() const
{
    const QStringList names{"Unknown", "GeForce GTX", "GeForce RTX", "RTX Professional", "TITAN", "Laptop"};
    return names.value(int(type), names.first());
}
