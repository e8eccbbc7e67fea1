// Hosts the plug-ins of the folder "deviceSetting", whose pages belong to certain models of the maker's
// devices. It gives each plug-in the device that its page shows, and no device while that one is away.
//
// A plug-in can serve several models with one page, which shows the model that was selected last. Nothing is
// loaded before the first page is needed, and nothing is unloaded.
#pragma once
#include "Doldraven/Interface/IDeviceSetting.h"
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include <QTimer>

class DeviceController;

class DeviceSettingHost : public QObject {
    Q_OBJECT
public:
    explicit DeviceSettingHost(QObject* parent);

    // Whether a device of this model is attached, or about to return from a change of its mode.
    bool isPresent(const QString& model) const;
    // The page for a model, which belongs to the caller's window; null if no plug-in serves it.
    QWidget* page(const QString& model);
    // The page is about to show a device of this model.
    void select(const QString& model);

signals:
    // isPresent() may have changed.
    void devicesChanged();

private:
    struct Plugin {
        IDeviceSetting* object;
        QString model = {};
        // What the plug-in was given last. The device is null while it is away.
        QString deviceId = {};
        DeviceInfoPtr info = {};
        std::weak_ptr<DeviceController> device = {};
    };

    void load();
    Plugin* pluginFor(const QString& model);
    // Returns false if the plug-in has that device already.
    static bool updateDevice(Plugin& plugin);
    void updateAll();
    void expectBack(const QString& deviceId);
    // While something records or streams, no device may leave for a change of its mode.
    void updateLock();

    QList<Plugin> m_plugins;
    QTimer m_returnTime; // runs while a device is expected back
    bool m_loaded = false;
};
