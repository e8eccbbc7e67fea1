// An effect or camera page, loaded from the folder "dll" or built into the application. One object serves all
// sources: the host points it at one source at a time. Everything runs on the GUI thread.
//
//     plugin->slotDeviceChanged(graph, path, deviceId, sourceId);
//     plugin->initSettingControllerPath(root, sub);      see DeviceSettingController::pluginPath()
//     if (plugin->isFunctionEnabled()) {
//         plugin->slotUpdateUi();                        shows the stored values
//         plugin->slotForceUpdateDeviceValue();          applies them; for a source that was just added
//     }
//
// `dllId` is always a plug-in's getPluginGuid().
#pragma once
#include "Doldraven/Interface/DownloadDetail.h"
#include "Doldraven/Interface/IPluginGraph.h"
#include "platform/api.h"
#include <QObject>
#include <QVariant>

struct DeviceInfoController;
class IDllPluginInterface;
class QJsonObject;
class QWidget;

namespace QVXSDK::Device::Controller {
struct QvxDeviceStateInfo;
}

class VC_API IPluginInterface : public QObject {
    Q_OBJECT

public:
    // Kinds 2 and 3 are reserved.
    enum Kind { Video = 0, Audio = 1, BackgroundRemoval = 4, FunctionButton = 5 };

    using QObject::QObject;

    // ---- Identity

    // Compared as exact text; not every id is a valid GUID.
    virtual QString getPluginGuid() const = 0;
    // Translated.
    virtual QString getName() const = 0;
    virtual QString getPluginVersion() const = 0;
    virtual int getPluginType() const = 0;
    // The page. It is created on the first call, and the caller gives it a parent.
    virtual QWidget* getMainUiWidget() = 0;
    virtual void slotDeviceInfoGa(IDllPluginInterface* analytics) {}
    // `adapters` describes the graphics cards; see PluginHost.
    virtual bool checkDisplayCardSupport(const QVariantMap& adapters) { return false; }

    // ---- The current source

    // Neither shows nor applies anything.
    virtual void slotDeviceChanged(const PluginGraph& graph, const QString& devicePath,
                                   const QString& deviceId, int sourceId) = 0;
    // The values of a source lie below <root>/<sub>. Both are settings paths whose levels are already
    // escaped.
    virtual void initSettingControllerPath(const QString& root, const QString& sub) = 0;
    // Forgets the source.
    virtual void slotDeviceDelete() {}
    virtual QString getCurrentDeviceId() const = 0;
    // Whether the function is available for the current source. The host hides it otherwise.
    virtual bool isFunctionEnabled() const = 0;
    virtual void slotUpdateUi() = 0;
    virtual void slotForceUpdateDeviceValue() = 0;

    virtual void setOnOff(bool on) {}
    virtual bool getOnOff() const { return true; }
    // Switches the effect on or off on the application's behalf; applied by slotForceUpdateDeviceValue().
    virtual bool setForeceOpenModeOnOff(bool on) { return false; }
    // Sets `disabled` if the user has switched the effect off. Returns false if that is not known.
    virtual bool getManualDisableFunction(bool& disabled) const { return false; }
    // Remembers the current values, and returns to them.
    virtual void slotUpdateTempValue() {}
    virtual void slotRestoreLastValue() {}
    // The arguments are values of `sub`.
    virtual void slotProfileChanged(const QString& from, const QString& to) {}
    virtual void slotProfileRename(const QString& oldName, const QString& newName) {}
    virtual void slotProfileCopy(const QString& original, const QString& copy) {}

    // ---- Audio. A source has numbered configurations: "0000" is the user's, "0001" and "0002" are presets.

    virtual void setIsDefaultMic(bool isDefault) {}
    virtual void setCurrentAudioConfig(int number) {}
    // Creates a configuration from values by property name. An existing one is left alone.
    virtual bool slotUpdateAudioConfigAllParamters(const QString& configId, const QVariantMap& values)
    {
        return false;
    }
    virtual void slotDeleteaAudioConfig(const QString& configId) {}

    // ---- Video

    // The product's capability record; null for an unknown device.
    virtual void slotDeviceInfoChanged(std::shared_ptr<const DeviceInfoController> info) {}
    virtual void slotSourceInfoChange(const QString& dllId,
                                      const QVXSDK::Device::Controller::QvxDeviceStateInfo& state)
    {
    }
    virtual bool setSourceResolution(int width, int height) { return false; }
    // The preview shows the current source by itself, turned by the QvxFlipMethod in its property "flip".
    virtual void slotUpdateEditPreviewWidget(QWidget* dialog, QWidget* preview) {}
    // The scene in which the user edits. It may show only a copy of the current source.
    virtual void slotEditedSceneChanged(const PluginGraph& scene) {}
    // True to get the source when its effects are next opened instead of at every scene switch.
    virtual bool isDeferredOnSceneSwitch() const { return false; }
    // The host relays the signals of one plug-in to others that depend on it.
    virtual void slotStateChange(const QString& dllId, bool on) {}
    virtual void slotValueChanged(const QString& dllId, const QString& propertyName, const QVariant& value) {}
    virtual void slotConflictProperty(const QString& property, bool on) {}
    virtual void setLockRtxRmvBg(bool locked) {}
    // Remote control of any source; the current one stays. They return false, and drop `done`, if the request
    // is not for this plug-in. Otherwise `done` is called once, with whether the request was carried out.
    using EffectRequestDone = std::function<void(bool success)>;
    virtual bool setEffectOnOff(const QString& dllId, const PluginSource& source, bool on,
                                const EffectRequestDone& done)
    {
        return false;
    }
    virtual bool updateEffectSetting(const QString& dllId, const PluginSource& source,
                                     const QJsonObject& settings, const EffectRequestDone& done)
    {
        return false;
    }

    // ---- Files that the effect needs and that the host downloads on the user's request

    virtual bool isNeedDownload() const { return false; }
    virtual bool isDownloaded() const { return false; }
    virtual QMap<QString, DownloadDetail> getDownloadInfoMap() const { return {}; }
    virtual QString getModelTargetPath() const { return {}; }
    virtual QString getDescription() const { return {}; }
    virtual QString getIntroImageStyle() const { return {}; }
    virtual QString getAccountIconStyle() const { return {}; }
    virtual QString getHelpLink() const { return {}; }
    // Makes the plug-in remove the files when the application closes. Returns false if it keeps them.
    virtual bool removeModel() { return false; }
    // Withdraws that request. Returns false if the files will be removed nevertheless.
    virtual bool cancelRemoveModel() { return false; }

    // ---- A button in the feature strip, which opens getMainUiWidget() as a dialog

    virtual int getFunctionButtonType() const { return -1; }
    virtual QString getFunctionButtonIconName() const { return {}; }
    virtual QString getFunctionButtonStyleSheet() const { return {}; }
    virtual bool isFunctionButtonCheckable() const { return true; }
    virtual bool isFunctionButtonAutoExclusive() const { return true; }
    virtual void slotToolBarFuncBtnClicked() {}

signals:
    // The device has reported whether it supports the function; isFunctionEnabled() returns `enabled` now.
    void onFunctionEnabledChanged(const QString& dllId, bool enabled);
    void onStateChanged(const QString& dllId, bool on);
    void onValueChanged(const QString& dllId, const QString& propertyName, const QVariant& value);
    // The same for another source than the current one, such as at the end of a request by remote control.
    void onOtherSourceChanged(const PluginSource& source, const QString& dllId, const QString& propertyName,
                              const QVariant& value);
    // The user has changed a preset. The change is applied but not stored; the host derives a configuration.
    void onAudioValueChanged(const QString& propertyName, const QVariant& value, const QString& baseConfig);
    void onEqValueChanged(const QVariantMap& properties, const QString& baseConfig);
};

#define IPluginInterface_iid "Quorvane.Interface.Plugin"
Q_DECLARE_INTERFACE(IPluginInterface, IPluginInterface_iid)
