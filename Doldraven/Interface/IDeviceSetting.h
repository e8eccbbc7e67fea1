// A page of the settings dialog for one of the maker's devices, loaded from the folder "deviceSetting".
// Everything runs on the GUI thread. Operations that IPluginInterface has too mean the same here.
#pragma once
#include "Doldraven/Interface/IPluginGraph.h"
#include "platform/api.h"
#include <QObject>
#include <QVariant>
#include <functional>
#include <memory>

struct DeviceInfoController;
class IDllPluginInterface;
class QWidget;

namespace QVXSDK::Device::Controller {
class QvxQVXDeviceController;
}

// Runs a job on the device's worker, after the jobs that were passed earlier. Every request to a device
// blocks, so a page never makes one on the GUI thread.
using DeviceWorker =
    std::function<void(std::function<void(QVXSDK::Device::Controller::QvxQVXDeviceController&)> job)>;

class VC_API IDeviceSetting : public QObject {
    Q_OBJECT

public:
    using QObject::QObject;

    virtual QString getPluginGuid() const = 0;
    virtual QString getName() const = 0;
    virtual QString getPluginVersion() const = 0;
    virtual int getPluginType() const = 0;
    virtual QWidget* getMainUiWidget() = 0;
    virtual void slotDeviceInfoGa(IDllPluginInterface* analytics) {}
    virtual void initSettingControllerPath(const QString& root, const QString& sub) = 0;

    // `device` is null while the device is away, for example while it re-enumerates.
    virtual void slotDeviceChanged(const DeviceWorker& device,
                                   std::shared_ptr<const DeviceInfoController> info, const PluginGraph& graph,
                                   const QString& deviceId, int sourceId) = 0;
    virtual bool isFunctionEnabled() const = 0;
    virtual void slotUpdateUi() = 0;
    virtual void slotForceUpdateDeviceValue() = 0;
    virtual void slotForceTurnOnOffDevicePreview(bool on) {}

signals:
    void onStateChanged(const QString& deviceId, const QString& dllId, bool on);
    void onValueChanged(const QString& dllId, const QString& propertyName, const QVariant& value);
    void onNeedDeviceRebuild(const QString& deviceId, const QString& dllId, int format);
};

#define IDeviceSetting_iid "Quorvane.Interface.DeviceSetting"
Q_DECLARE_INTERFACE(IDeviceSetting, IDeviceSetting_iid)
