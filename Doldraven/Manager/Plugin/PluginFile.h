#pragma once
#include "ui/AutoLogger.h"
#include <QFileInfo>
#include <QPluginLoader>

// Loads a plug-in for good. Returns null, and logs why, if the file is none of this kind.
template <class Interface>
Interface* loadPlugin(const QFileInfo& file)
{
    QPluginLoader loader(file.absoluteFilePath());
    QObject* const root = loader.instance();
    if (!root) {
        UI_LOG(Warning) << "Failed to load plugin:" << file.fileName() << "Error:" << loader.errorString();
        return nullptr;
    }
    auto* const plugin = qobject_cast<Interface*>(root);
    if (!plugin)
        UI_LOG(Warning) << "Failed to cast plugin object to" << qobject_interface_iid<Interface*>() << ':'
                        << file.fileName();
    return plugin;
}
