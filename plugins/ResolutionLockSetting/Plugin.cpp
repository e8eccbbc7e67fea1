// Switches the 4K 144 Hz MJPEG mode of the TK364G2 and the TK456.
//
// The device leaves the bus for about two seconds to change its mode. The application is told first, so that
// it waits for the device. It also reads the stored value whenever such a device arrives, and aligns the
// mode.
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "plugins/frame/DeviceSettingPlugin.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/AutoLogger.h"
#include "ui/Endpoints.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QVersionNumber>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using QVXSDK::Device::Controller::QvxQVXDeviceController;

namespace {

const EffectValue table[] = {{.key = "OnOff", .property = "", .initial = true}};

constexpr DeviceSettingDescription page{
    .id = PluginId::ResolutionLock,
    .nameId = "LAB_MJPG_4K144",
    .descriptionId = "LAB_MJPG_4K144_INFO",
    .type = 800,
    .group = "DeviceSetting_Mjpg4K144",
    .capability = "DeviceSetting_4K_144p",
    .table = table,
};

// The last firmware of each product that lacks the mode.
const QMap<QString, QVersionNumber> lastUnsupported{
    {"TK364G2", {1, 0, 7, 6}},
    {"TK456", {1, 1, 6, 10}},
};

bool isNewer(const QVersionNumber& version, const QVersionNumber& last)
{
    return version.segmentCount() >= 4 && QVersionNumber(version.segments().first(4)) > last;
}

// Empty when the device cannot be switched.
std::optional<bool> readMode(QvxQVXDeviceController& device, const QVersionNumber& last)
{
    QVXSDK::QvxString version;
    bool on = true;
    const bool readable = device.getAPVersion(version) == QVXSDK::SUCCESS &&
                          isNewer(QVersionNumber::fromString(version.getString()), last) &&
                          device.get4K144(on) == QVXSDK::SUCCESS;
    return readable ? std::optional(on) : std::nullopt;
}

QString firmwareNote()
{
    const QString address = Endpoints::value("Support/Page").toHtmlEscaped();
    const QString maker = address.isEmpty() ? "Quorvane" : "<a href=\"" + address + "\">Quorvane</a>";
    return uiText("LAB_MJPG_4K144_FW").toHtmlEscaped().replace("{0}", maker);
}

} // namespace

class Plugin : public DeviceSettingPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IDeviceSetting_iid)

public:
    Plugin() : DeviceSettingPlugin(page) {}

    void slotDeviceChanged(const DeviceWorker& worker, std::shared_ptr<const DeviceInfoController> info,
                           const PluginGraph& graph, const QString& id, int sourceId) override
    {
        forgetMode();
        // While the device is away, the page goes on saying why.
        if (worker || id != deviceId()) m_notice = nullptr;
        DeviceSettingPlugin::slotDeviceChanged(worker, std::move(info), graph, id, sourceId);
        ask();
    }

    void slotUpdateUi() override
    {
        if (device()) m_notice = nullptr;
        ask();
    }

protected:
    void fillPanel(EffectPanel& panel) override
    {
        QWidget* const mode = panel.addSwitch(table[0], "LAB_MJPG_4K144_ENABLE");
        auto* note = new QLabel;
        note->setObjectName("label_mjpg144");
        note->setWordWrap(true);
        note->setOpenExternalLinks(true);
        Look::setClass(note, "effectDescription");
        const auto show = [=, this] {
            mode->setEnabled(m_mode.has_value());
            note->setText(m_notice ? uiText(m_notice).toHtmlEscaped() : firmwareNote());
        };
        panel.addControl(note, [show](const EffectValues&) { show(); });
        Texts::onLanguageChange(note, show);
    }

    EffectValues shownValues() const override
    {
        EffectValues values(table);
        values.set("OnOff", m_mode.value_or(true));
        return values;
    }

    void onValueEdited(const char*, const QVariant& value) override
    {
        // The window's child, because the page is locked when a recording begins meanwhile.
        const MessageDialog* question =
            MessageDialog::ask(panel()->window(), getName(), uiText("LAB_MJPG_4K144_DESC"));
        connect(question, &QDialog::finished, this, [this, on = value.toBool(), id = deviceId()](int result) {
            if (result == QDialog::Accepted && id == deviceId() && panel()->isEnabled()) apply(on);
            showValues(); // the device's own mode if it stays
        });
    }

private:
    // An answer that is still on its way does not count any more.
    void forgetMode()
    {
        ++m_lastQuery;
        m_mode.reset();
    }

    void ask()
    {
        if (!device() || !isFunctionEnabled()) return;
        const QVersionNumber last = lastUnsupported.value(info()->strProductName, {INT_MAX});
        device()([this, last, query = ++m_lastQuery](QvxQVXDeviceController& device) {
            const std::optional<bool> mode = readMode(device, last);
            QMetaObject::invokeMethod(this, [=, this] {
                if (query != m_lastQuery) return;
                m_mode = mode;
                showValues();
            });
        });
    }

    void apply(bool on)
    {
        store("OnOff", on);
        if (!device()) return; // it is switched when it arrives
        forgetMode();
        m_notice = "LAB_MJPG_4K144_APPLYING";
        emit onStateChanged(deviceId(), getPluginGuid(), true);
        device()([this, on](QvxQVXDeviceController& device) {
            const QVXSDK::QvxResult result = device.set4K144(on);
            if (result == QVXSDK::SUCCESS) return;
            UI_LOG(Warning) << "set4K144 res =" << result;
            QMetaObject::invokeMethod(this, [this] {
                m_notice = "LAB_MJPG_4K144_FAILED";
                ask();
            });
        });
    }

    std::optional<bool> m_mode; // of the device, once it has answered; only then the switch is usable
    int m_lastQuery = 0;
    const char* m_notice = nullptr;
};

#include "Plugin.moc"
