// The base class of the pages for a camera's standard settings. A page is a table of controls; copy
// plugins/NormalVideoSetting.
//
// What the camera supports is known only once it has answered. The page then shows the controls that it has,
// and onFunctionEnabledChanged() corrects isFunctionEnabled(). Until something is stored, a setting has the
// camera's own default. Showing a page changes nothing; an edit sends the one setting that it changes.
#pragma once
#include "plugins/camera/CameraControl.h"
#include "plugins/camera/CameraLink.h"
#include "plugins/camera/CameraPlugin.h"
#include "plugins/camera/CameraSettings.h"
#include <QSet>

class VC_API CameraSettingsPlugin : public CameraPlugin {
    Q_OBJECT

public:
    // The rows with which the controls are stored, for EffectDescription.
    static QList<EffectValue> tableOf(const QList<CameraControl>& controls);

    bool isFunctionEnabled() const override;
    void slotUpdateUi() override;

protected:
    using Link = CameraLink<CameraSettings>;

    CameraSettingsPlugin(const EffectDescription& description, const QList<CameraControl>& controls);

    // Whether the control is of no use at the moment.
    virtual bool isLocked(const CameraControl& control) const { return false; }

    void connectTo(const QVXSDK::Device::QvxVideoSourceDevice* device) override;
    void send(const EffectValues& next, const EffectValues* current) override;
    void fillPanel(EffectPanel& panel) override;
    void onValueEdited(const char* key, const QVariant& value) override;
    void restoreDefaults() override;

    // Null if the camera lacks the setting or has not answered yet.
    const QvxDeviceControlRange* rangeOf(QvxDeviceSetting setting) const;
    // Null without a camera.
    Link* camera() const { return m_camera.get(); }

private:
    void findRanges();
    bool hasEnablingControl() const;

    const QList<CameraControl> m_controls;
    std::unique_ptr<Link> m_camera;
    bool m_answered = false;
    QSet<QString> m_unsupported; // cameras that turned out to have nothing for this page
};
