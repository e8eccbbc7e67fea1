// Loads the effect and camera plug-ins and lists them by kind, in the order in which the dialogs show them.
// One per process, on the GUI thread. Plug-ins are never unloaded, so the pointers stay valid.
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include <QList>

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
