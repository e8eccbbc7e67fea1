#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/Manager/Plugin/PluginFile.h"
#include "ui/AutoLogger.h"
#include <QDir>

namespace {

const QStringList displayOrder{
    // Audio: scenario, noise suppression, noise gate, de-esser, voice effects, reverb, compressor, equalizer.
    "e7cb284c-0b7d-11ee-be56-0242ac120002",
    PluginId::NoiseSuppression,
    "F165C273-2931-458F-9F4E-FD00871F3F19",
    "52c46a28-8943-45ef-bfd2-e11fb957795f",
    "1C79770B-82F3-45D1-9A7C-153011EB862B",
    "971FE259-C292-49A2-B34D-9EB57D840AFB",
    "9ACA34EE-09C5-45B8-9B0C-1E0399FADC98",
    "4a75dc5a-88c2-478d-902e-15a5d220a7f8",
    // Video: basic and advanced controls, facial effects, focus, auto framing, keystone.
    "8e7c0d53-fe80-11ee-be57-0242ac120003",
    PluginId::AdvancedControls,
    "9C58E2A0-3804-4BF9-A179-0526CBF61A92",
    "8e7c0d55-fe82-11eg-be59-0242ac120005",
    PluginId::RtxBackground,
    PluginId::Crop,
    PluginId::AutoFraming,
    "A45398A5-4D0D-44C1-9910-038074C42B0B",
};

} // namespace

PluginHost& PluginHost::instance()
{
    static PluginHost host;
    return host;
}

void PluginHost::load(const QString& folder, IDllPluginInterface* analytics, const QString& onlyFile)
{
    const AutoLogger trace("PluginHost::load");
    for (const QFileInfo& file : QDir(folder).entryInfoList(QDir::Files, QDir::Name)) {
        if (!onlyFile.isEmpty() && file.fileName() != onlyFile) continue;
        IPluginInterface* const plugin = loadPlugin<IPluginInterface>(file);
        if (!plugin) continue;
        if (const IPluginInterface* const known = find(plugin->getPluginGuid())) {
            if (known != plugin) UI_LOG(Warning) << "Another plugin has the id of" << file.fileName();
            continue;
        }
        plugin->slotDeviceInfoGa(analytics);
        if (plugin->getPluginType() == IPluginInterface::BackgroundRemoval)
            plugin->checkDisplayCardSupport(describe(PlatformInfoCollector::getInstance()->GetAllVgaInfo()));
        m_plugins << plugin;
    }
    // As unsigned, the -1 of an unknown id comes last.
    std::ranges::stable_sort(m_plugins, {}, [](const IPluginInterface* plugin) {
        return std::size_t(displayOrder.indexOf(plugin->getPluginGuid()));
    });
}

QList<IPluginInterface*> pluginsOfKind(QList<IPluginInterface*> plugins, int kind)
{
    plugins.removeIf([kind](const IPluginInterface* plugin) { return plugin->getPluginType() != kind; });
    return plugins;
}

IPluginInterface* findPlugin(const QList<IPluginInterface*>& plugins, const QString& id)
{
    const auto found = std::ranges::find(plugins, id, &IPluginInterface::getPluginGuid);
    return found == plugins.end() ? nullptr : *found;
}

QVariantMap PluginHost::describe(const QList<vgaInfo>& adapters)
{
    // The first vendor that matches wins.
    constexpr struct {
        const char *name, *brand, *presentKey, *memoryKey, *series, *seriesKey;
    } vendors[] = {
        {"NVIDIA", "NVIDIA", "bDisplayCardNvidia", "nvidiaRamSizeGb", "RTX", "bSupportRtx"},
        {"AMD", "Radeon", "bDisplayCardAmd", "amdRamSizeGb", nullptr, nullptr},
        {"Intel", "Intel", "bDisplayCardIntel", "intelRamSizeGb", "ARC", "bSupportArc"},
    };
    const auto mentions = [](const QString& text, const char* word) {
        return text.contains(QLatin1String(word), Qt::CaseInsensitive);
    };

    QVariantMap info;
    for (const auto& vendor : vendors) {
        info[vendor.presentKey] = false;
        info[vendor.memoryKey] = 0.0;
        if (vendor.series) info[vendor.seriesKey] = false;
    }
    QStringList names;
    for (const vgaInfo& adapter : adapters) {
        if (!adapter.Name.isEmpty()) names << adapter.Name;
        const auto* const vendor = std::ranges::find_if(vendors, [&](const auto& row) {
            return mentions(adapter.Name, row.name) || mentions(adapter.Name, row.brand) ||
                   mentions(adapter.Provider, row.name);
        });
        if (vendor == std::end(vendors)) continue;
        info[vendor->presentKey] = true;
        info[vendor->memoryKey] = std::max(info[vendor->memoryKey].toDouble(), adapter.RamSize);
        if (vendor->series && mentions(adapter.Name, vendor->series)) info[vendor->seriesKey] = true;
    }
    info["listDisplayCardName"] = names;
    return info;
}
