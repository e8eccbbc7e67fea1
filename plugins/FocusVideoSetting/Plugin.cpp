// The focus of a camera: automatic, manual or, on one model, fixed where its autofocus last came to rest.
#include "Doldraven/Interface/PluginIds.h"
#include "platform/products/special.h"
#include "plugins/FocusVideoSetting/FixAutoFocusController.h"
#include "plugins/FocusVideoSetting/FocusView.h"
#include "plugins/camera/CameraSettingsPlugin.h"
#include "plugins/frame/EffectPanel.h"

using namespace QVXSDK::Device;
using namespace QVXSDK::Device::Controller;

namespace {

constexpr char modeKey[] = "FocusType", levelKey[] = "FocusLevel";

const CameraControl focus{.setting = DEVICE_SETTING_FOCUS, .labelId = "LAB_TAB_FOCUS", .levelKey = levelKey};

const EffectValue table[] = {
    {modeKey,
     modeKey,
     FocusView::Automatic,
     FocusView::Automatic,
     FocusView::Fixed,
     {},
     {},
     FocusView::Automatic},
    focus.levelRow(),
};

const EffectDescription page{PluginId::Focus,           "LAB_TAB_FOCUS", nullptr,
                             "PluginFocusVideoSetting", nullptr,         table};

} // namespace

class Plugin : public CameraSettingsPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : CameraSettingsPlugin(page, {focus}) {}

protected:
    void connectTo(const QvxVideoSourceDevice* device) override
    {
        m_hasFixedMode = device && is(vc::products::Special::hasFixedFocusMode, device->mPath.getString());
        CameraSettingsPlugin::connectTo(device);
    }

    void fillPanel(EffectPanel& panel) override
    {
        auto* view = new FocusView;
        connect(view, &FocusView::modeChosen, &panel,
                [&panel](int mode) { emit panel.valueEdited(modeKey, mode); });
        connect(view, &FocusView::levelChosen, &panel,
                [&panel](int level) { emit panel.valueEdited(levelKey, level); });
        connect(view, &FocusView::refocusRequested, this, &Plugin::refocus);
        panel.addControl(view, [this, view](const EffectValues& values) {
            const QvxDeviceControlRange* const range = rangeOf(DEVICE_SETTING_FOCUS);
            view->setVisible(range);
            if (range)
                view->showState({modeIn(values), modes(),
                                 CameraControl::levelOf(focus.valueIn(values), *range), range->min,
                                 range->max, range->step});
        });
    }

    void onValueEdited(const char* key, const QVariant& value) override
    {
        CameraSettingsPlugin::onValueEdited(key, value);
        if (qstrcmp(key, modeKey) == 0) sendAnalytics(true, 1, "FocusCurrentIndex", value.toInt());
    }

    void restoreDefaults() override
    {
        const QvxDeviceControlRange* const range = rangeOf(DEVICE_SETTING_FOCUS);
        if (!range) return;
        EffectValues next = values();
        next.set(modeKey, FocusView::Automatic);
        next.set(levelKey, range->defaultValue);
        changeFromCurrent(next);
    }

    void send(const EffectValues& next, const EffectValues* current) override
    {
        const FocusView::Mode mode = modeIn(next);
        const bool sameMode = current && modeIn(*current) == mode;
        const CameraValue value{.automatic = mode != FocusView::Manual, .level = focus.valueIn(next).level};
        if (!camera() || (sameMode && (value.automatic || value.level == focus.valueIn(*current).level)))
            return;
        const bool switchChip = m_hasFixedMode && !sameMode;
        camera()->post(
            [=](CameraSettings& settings) {
                if (!settings.findRanges({DEVICE_SETTING_FOCUS}).contains(DEVICE_SETTING_FOCUS)) return;
                if (switchChip && mode == FocusView::Automatic)
                    FixAutoFocusController::singleton().setContinueAutoFocusMode();
                if (switchChip && mode == FocusView::Fixed)
                    FixAutoFocusController::singleton().setOnceAutoFocusMode();
                settings.set(DEVICE_SETTING_FOCUS, value);
            },
            DEVICE_SETTING_FOCUS);
    }

private:
    QList<FocusView::Mode> modes() const
    {
        const QvxDeviceControlRange* const range = rangeOf(DEVICE_SETTING_FOCUS);
        if (range && !canBeAutomatic(*range)) return {FocusView::Manual};
        QList<FocusView::Mode> modes{FocusView::Automatic, FocusView::Manual};
        if (m_hasFixedMode) modes << FocusView::Fixed;
        return modes;
    }

    // A mode that this camera lacks counts as its first one.
    FocusView::Mode modeIn(const EffectValues& values) const
    {
        const auto stored = FocusView::Mode(values.integer(modeKey));
        return modes().contains(stored) ? stored : modes().first();
    }

    void refocus()
    {
        if (camera())
            camera()->post(
                [](CameraSettings&) { FixAutoFocusController::singleton().setOnceAutoFocusMode(); });
    }

    bool m_hasFixedMode = false;
};

#include "Plugin.moc"
