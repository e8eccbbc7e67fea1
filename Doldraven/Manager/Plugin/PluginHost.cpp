#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Plugin/PluginFile.h"
#include "ui/AutoLogger.h"
#include <QDir>

namespace {

const QStringList displayOrder{
    // Audio: scenario, noise suppression, noise gate, de-esser, voice effects, reverb, compressor, equalizer.
    PluginId::Scenario,
    PluginId::NoiseSuppression,
    PluginId::NoiseGate,
    PluginId::DeEsser,
    PluginId::VoiceEffects,
    PluginId::Reverb,
    PluginId::Compressor,
    PluginId::Equalizer,
    // Video: basic and advanced controls, facial effects, focus, auto framing, keystone.
    PluginId::BasicControls,
    PluginId::AdvancedControls,
    PluginId::FacialEffects,
    PluginId::Focus,
    PluginId::RtxBackground,
    PluginId::Crop,
    PluginId::AutoFraming,
    PluginId::Keystone,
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
