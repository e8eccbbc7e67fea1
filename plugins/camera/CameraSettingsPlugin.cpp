#include "plugins/camera/CameraSettingsPlugin.h"
#include "platform/link/link.h"
#include "platform/products/products.h"
#include "plugins/frame/EffectPanel.h"

namespace {

// By camera. Shared by the pages, so that each camera is asked once; only the GUI thread uses it.
CameraRanges& rangesOf(const QString& deviceId)
{
    static QHash<QString, CameraRanges> ranges;
    return ranges[deviceId];
}

constexpr int findRangesTopic = -1; // the others are settings
constexpr int pauseMs = 10;         // after a set of values, before the next page sends its own

} // namespace

QList<EffectValue> CameraSettingsPlugin::tableOf(const QList<CameraControl>& controls)
{
    QList<EffectValue> table;
    for (const CameraControl& control : controls) {
        table << control.levelRow();
        if (control.automaticKey) table << control.automaticRow();
    }
    return table;
}

CameraSettingsPlugin::CameraSettingsPlugin(const EffectDescription& description,
                                           const QList<CameraControl>& controls)
    : CameraPlugin(description), m_controls(controls)
{
}

void CameraSettingsPlugin::connectTo(const QVXSDK::Device::QvxVideoSourceDevice* device)
{
    m_camera.reset();
    m_answered = false;
    // The SDK has no controls for other products.
    if (device && vc::products::ofPath(device->mPath.getString()))
        m_camera = std::make_unique<Link>(source().deviceId, *device, rangesOf(source().deviceId));
    findRanges();
}

void CameraSettingsPlugin::findRanges()
{
    if (!m_camera) return;
    QList<QvxDeviceSetting> unknown;
    for (const CameraControl& control : m_controls)
        if (!rangeOf(control.setting)) unknown << control.setting;
    if (unknown.isEmpty()) return;
    m_camera->ask([unknown](CameraSettings& camera) { return camera.findRanges(unknown); },
                  [this](const CameraRanges& found) {
                      const bool wasEnabled = isFunctionEnabled();
                      rangesOf(source().deviceId).insert(found);
                      m_answered = true;
                      if (hasEnablingControl())
                          m_unsupported.remove(source().deviceId);
                      else
                          m_unsupported << source().deviceId;
                      const bool changed = isFunctionEnabled() != wasEnabled;
                      if (changed) forgetValues();
                      showValues();
                      if (changed) emit onFunctionEnabledChanged(getPluginGuid(), !wasEnabled);
                  },
                  findRangesTopic);
}

// Until the camera has answered for the first time, it is taken to support the page: the host would otherwise
// not send it the stored values.
bool CameraSettingsPlugin::isFunctionEnabled() const
{
    return m_camera && (hasEnablingControl() || (!m_answered && !m_unsupported.contains(source().deviceId)));
}

bool CameraSettingsPlugin::hasEnablingControl() const
{
    return std::ranges::any_of(m_controls, [this](const CameraControl& control) {
        return control.enablesPage && rangeOf(control.setting);
    });
}

const QvxDeviceControlRange* CameraSettingsPlugin::rangeOf(QvxDeviceSetting setting) const
{
    const CameraRanges& ranges = rangesOf(source().deviceId);
    const auto range = ranges.constFind(setting);
    return range == ranges.cend() ? nullptr : &*range;
}

void CameraSettingsPlugin::slotUpdateUi()
{
    if (m_answered) findRanges(); // what it did not answer for
    CameraPlugin::slotUpdateUi();
}

void CameraSettingsPlugin::fillPanel(EffectPanel& panel)
{
    for (const CameraControl& control : m_controls) {
        auto* view = new CameraControlView(control);
        connect(view, &CameraControlView::valueEdited, &panel, &EffectPanel::valueEdited);
        panel.addControl(view, [this, view, &control](const EffectValues& values) {
            view->showValue(control.valueIn(values), rangeOf(control.setting), isLocked(control));
        });
    }
}

void CameraSettingsPlugin::onValueEdited(const char* key, const QVariant& value)
{
    CameraPlugin::onValueEdited(key, value);
    for (const CameraControl& control : m_controls) {
        if (!control.property) continue;
        if (qstrcmp(key, control.automaticKey) == 0)
            sendAnalytics(value.toBool(), value.toBool(), control.property, value.toBool());
        else if (!control.entryIds.isEmpty() && qstrcmp(key, control.levelKey) == 0)
            sendAnalytics(true, 1, control.property, value.toInt());
    }
}

void CameraSettingsPlugin::send(const EffectValues& next, const EffectValues* current)
{
    if (!m_camera) return;
    for (const CameraControl& control : m_controls) {
        const CameraValue value = control.valueIn(next);
        if (current && value == control.valueIn(*current)) continue;
        m_camera->post([setting = control.setting, value,
                        initial = !current](CameraSettings& camera) { camera.set(setting, value, initial); },
                       control.setting);
    }
    if (!current) m_camera->post([](CameraSettings&) { vc::link::wait(pauseMs); });
}

void CameraSettingsPlugin::restoreDefaults()
{
    EffectValues next = values();
    for (const CameraControl& control : m_controls) {
        const QvxDeviceControlRange* const range = rangeOf(control.setting);
        if (!range) continue;
        // A level that is not stored is the default already.
        if (control.valueIn(next).level) next.set(control.levelKey, range->defaultValue);
        if (control.automaticKey && canBeAutomatic(*range)) next.set(control.automaticKey, true);
    }
    changeFromCurrent(next);
}
