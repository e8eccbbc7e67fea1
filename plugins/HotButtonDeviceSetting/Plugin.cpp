// Lets the user choose what the button on a recorder does. The application reads the values at every press.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/frame/DeviceSettingPlugin.h"
#include "plugins/frame/EffectPanel.h"

namespace {

const EffectValue table[] = {
    {.key = "ShortClickOnOff",
     .property = "",
     .initial = true,
     .slider = {.hintId = "LAB_TOOLTIP_DEV_HOTKEY"}},
    {.key = "ShortClickType", .property = "", .initial = 0, .max = 1}, // in the order of the list
    {.key = "LongClickOnOff", .property = "", .initial = true},
};

constexpr DeviceSettingDescription page{
    .id = PluginId::HotButton,
    .nameId = "LAB_DEV_HOTKEY",
    .descriptionId = "LAB_AP_OPENED",
    .type = 600,
    .group = "HotButton",
    .capability = "SupportHotButton",
    .table = table,
};

} // namespace

class Plugin : public DeviceSettingPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IDeviceSetting_iid)

public:
    Plugin() : DeviceSettingPlugin(page) {}

protected:
    void fillPanel(EffectPanel& panel) override
    {
        auto* const press = panel.addSwitch(table[0], "LAB_PRESS_ONCE")->findChild<QCheckBox*>();
        QWidget* const action = panel.addList(table[1], "LAB_PRESS_ONCE_ACTION",
                                              {"LAB_START_OR_STOP_RECORD", "LAB_START_OR_STOP_STREAM"});
        action->setEnabled(press->isChecked());
        connect(press, &QCheckBox::toggled, action, &QWidget::setEnabled);
        panel.addLine();
        panel.addSwitch(table[2], "LAB_PRESS_TO_QUIT_AP");
    }
};

#include "Plugin.moc"
