// One control of a camera page: a label, a switch for the automatic mode, and a slider or list.
#pragma once
#include "plugins/camera/CameraSettings.h"
#include "plugins/frame/EffectValues.h"
#include <QWidget>

class BYCombobox;
class QCheckBox;
class QLabel;
class QSlider;

struct CameraControl {
    enum Scale { Percent, Raw, FieldOfView }; // what stands beside the slider

    // A level that is not stored.
    static constexpr int CameraDefault = -1000000;

    QvxDeviceSetting setting;
    const char* labelId;
    const char* levelKey;
    const char* automaticKey = nullptr; // if it can have an automatic mode
    const char* property = nullptr;     // of the analytics events for that mode, or for the list
    Scale scale = Percent;
    QList<const char*> entryIds = {};   // a list takes the place of the slider
    const char* lockedTextId = nullptr; // says why the control is locked
    bool enablesPage = true;            // the page is of use with this control alone

    // How the control is stored.
    VC_API EffectValue levelRow() const;
    VC_API EffectValue automaticRow() const;
    VC_API CameraValue valueIn(const EffectValues& values) const;
    // The level that the camera has with that value, within its range.
    VC_API static int levelOf(const CameraValue& value, const QvxDeviceControlRange& range);
};

class VC_API CameraControlView : public QWidget {
    Q_OBJECT

public:
    explicit CameraControlView(const CameraControl& control);

    // `range` is null while the camera is not known to have the setting; the control is then hidden.
    void showValue(const CameraValue& value, const QvxDeviceControlRange* range, bool locked);

signals:
    void valueEdited(const char* key, const QVariant& value);

private:
    void addAutomaticMode();
    void addSlider();
    void addList();
    QString textOf(int level, const QvxDeviceControlRange& range) const;

    const CameraControl m_control;
    QLabel* m_level;
    QWidget* m_automaticRow = nullptr;
    QCheckBox* m_automatic = nullptr;
    QWidget* m_sliderRow = nullptr;
    QSlider* m_slider = nullptr;
    BYCombobox* m_list = nullptr;
    QLabel* m_lockedText = nullptr;
};
