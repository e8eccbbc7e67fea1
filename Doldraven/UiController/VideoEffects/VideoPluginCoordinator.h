// Points the video plug-ins at the cameras, and keeps those that depend on each other in step. Whenever a
// camera is opened, whether it was added, restored, plugged in again or rebuilt, it puts the stored effects
// on it before a scene shows it; no dialog is needed for that. One per process, on the GUI thread.
//
//     coordinator->updatePlugin(host.plugins(…));       before the scenes load
#pragma once
#include "Doldraven/UiController/Effects/PluginCoordinator.h"
#include "Doldraven/UiController/VideoEffects/EffectTarget.h"

class VideoPluginCoordinator : public PluginCoordinator<EffectTarget> {
    Q_OBJECT
public:
    using RequestDone = IPluginInterface::EffectRequestDone;

    static VideoPluginCoordinator* singleton();

    // Of the kinds Video and BackgroundRemoval.
    void updatePlugin(const QList<IPluginInterface*>& plugins);
    QList<IPluginInterface*> plugins(int kind) const;

    // For a page that belongs to a dialog; the others are bound by showPages().
    static void bind(IPluginInterface& plugin, const EffectTarget& target);
    // HDR recording leaves backgrounds as they are.
    static bool isBackgroundRemovalAllowed();
    // Whether the plug-in has something to offer for the camera that it is bound to.
    static bool isAvailable(const IPluginInterface& plugin);
    // Puts the stored effects on the camera.
    void applyStoredEffects(const EffectTarget& target);

    // Switches noise reduction on for a source that was just added. A copy of a camera that other scenes
    // show leaves that camera's effects alone.
    void forceDefaultDeNoise(const QString& graphId, const QString& deviceId);
    // Whether the camera frames people by itself, which excludes zooming by hand.
    bool isAutoFramingOn(const QString& graphId, const QString& deviceId);

    // Remote control of the effects on any source; `effectId` is the id of a plug-in. `done` is called once,
    // maybe at once, with whether the plug-in has carried out the request.
    void onEffectOnOff(const QString& effectId, const QString& graphId, const QString& deviceId, bool on,
                       const RequestDone& done);
    void onEffectUpdateSetting(const QString& effectId, const QString& graphId, const QString& deviceId,
                               const QJsonObject& settings, const RequestDone& done);

    // Whether an effect is on for a source; nothing if no plug-in offers it there.
    std::optional<bool> isEffectOn(const QString& effectId, const QString& graphId, const QString& deviceId);

private:
    VideoPluginCoordinator();
    void onCameraOpened(int sourceId, const QString& graphId, const QString& deviceId, QSize size);
    void onFunctionEnabledChanged(const QString& dllId, bool enabled);
    void onPlugInStateChanged(const QString& dllId, bool on);
    void onPlugInPropertyValueChanged(const QString& dllId, const QString& property, const QVariant& value);
    void onOtherSourceChanged(const PluginSource& source, const QString& dllId, const QString& property,
                              const QVariant& value);
    IPluginInterface* find(const QString& id) const; // null if it is not loaded

    using Request = std::function<bool(IPluginInterface&, const PluginSource&)>;
    void request(const QString& graphId, const QString& deviceId, const Request& send,
                 const RequestDone& done);
};
