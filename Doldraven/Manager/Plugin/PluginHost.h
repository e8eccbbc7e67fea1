// Loads the effect and camera plug-ins and lists them by kind, in the order in which the dialogs show them.
// One per process, on the GUI thread. Plug-ins are never unloaded, so the pointers stay valid.
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include <QList>

namespace PluginId {
inline const QString NoiseSuppression = QStringLiteral("3f53768b-1bbb-45e0-81ff-a50116dd1f9b");
inline const QString AdvancedControls = QStringLiteral("8e7c0d54-fe81-11ef-be58-0242ac120004");
inline const QString AutoFraming = QStringLiteral("D4D355CE-E40F-4FF0-BC76-524C7D07D670");
inline const QString BackgroundRemoval = QStringLiteral("F91C7BC4-495C-4F2D-88AF-0B5318E6833F");
inline const QString VideoDetails = QStringLiteral("88d9163f-af1f-4ef1-a496-ed3d05891bd8"); // noise reduction
// These two are delivered separately.
inline const QString Crop = QStringLiteral("6D934262-AE5F-40C5-9293-C7EDBEB7153F");
inline const QString RtxBackground = QStringLiteral("B8D59EBC-0C8C-46F9-92B8-3A162DFFD6D9");
} // namespace PluginId

// Of a list of plug-ins, those of a kind, and the one with an id, or null.
QList<IPluginInterface*> pluginsOfKind(QList<IPluginInterface*> plugins, int kind);
IPluginInterface* findPlugin(const QList<IPluginInterface*>& plugins, const QString& id);

class PluginHost {
public:
    static PluginHost& instance();

    // Tries every file of the folder, or only the one with this name. A file that is no such plug-in is
    // logged and skipped, and so is a second plug-in with the same id.
    void load(const QString& folder, IDllPluginInterface* analytics, const QString& onlyFile = {});

    // Known ids in their fixed order, then the others in the order of loading.
    QList<IPluginInterface*> plugins(int kind) const { return pluginsOfKind(m_plugins, kind); }
    // Null if it is not loaded.
    IPluginInterface* find(const QString& id) const { return findPlugin(m_plugins, id); }

    // What IPluginInterface::checkDisplayCardSupport() receives.
    static QVariantMap describe(const QList<vgaInfo>& adapters);

private:
    QList<IPluginInterface*> m_plugins;
};
