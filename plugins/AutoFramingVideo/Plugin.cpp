// Switches the framing that one camera does by itself. The camera also obeys a gesture, so the page shows
// what the camera says, and the settings only remember whether it was on.
#include "Doldraven/Interface/PluginIds.h"
#include "platform/products/special.h"
#include "plugins/AutoFramingVideo/FramingCamera.h"
#include "plugins/AutoFramingVideo/WidgetToolTip.h"
#include "plugins/camera/CameraLink.h"
#include "plugins/camera/CameraPlugin.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTimer>

using namespace QVXSDK::Device;

namespace {

constexpr char onOff[] = "OnOff", reminder[] = "hintIcon", sensitivity[] = "sensitivity",
               detection[] = "startDetect";

const EffectValue table[] = {
    {onOff, onOff, false},
    {reminder, reminder, false},
    {sensitivity, sensitivity, 1, 0, 2},
    {detection, detection, false},
};

const EffectDescription page{PluginId::AutoFraming,    "LAB_AI_COMPOSITION", nullptr,
                             "PluginAutoFramingVideo", "EnableAutoFraming",  table};

constexpr int pollIntervalMs = 500;

} // namespace

class Plugin : public CameraPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : CameraPlugin(page)
    {
        m_timer.setInterval(pollIntervalMs);
        connect(&m_timer, &QTimer::timeout, this, &Plugin::poll);
    }

    bool isFunctionEnabled() const override { return m_camera != nullptr; }
    bool getOnOff() const override { return isFunctionEnabled() && values().isOn(); }

    void slotUpdateUi() override { refresh(); }

    // The camera keeps its own state, which may have changed while it was away.
    void slotForceUpdateDeviceValue() override { refresh(); }

    // The page and its information icon.
    bool eventFilter(QObject* watched, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::Show:
            if (watched == m_page) m_timer.start();
            break;
        case QEvent::Hide:
            if (watched == m_page) m_timer.stop();
            break;
        case QEvent::Enter:
            if (watched == m_info) m_toolTip->showAt(QCursor::pos() + QPoint(5, 0));
            break;
        case QEvent::Leave:
            if (watched == m_info) m_toolTip->hide();
            break;
        default:
            break;
        }
        return CameraPlugin::eventFilter(watched, event);
    }

protected:
    void connectTo(const QvxVideoSourceDevice* device) override
    {
        m_camera.reset();
        m_isPolling = false;
        if (device && device->mTransport == TRANSPORT_TYPE_USB &&
            is(vc::products::Special::framesItself, device->mPath.getString()))
            m_camera = std::make_unique<Link>(source().deviceId, *device);
    }

    void fillPanel(EffectPanel& panel) override
    {
        m_page = &panel;
        panel.installEventFilter(this);
        panel.hideRestoreButton();
        addInfo(*panel.addSwitch(table[0]));
        QWidget* const sensitivities =
            panel.addList(table[2], "LAB_SENSITIVITY", {"LAB_LOW", "LAB_MEDIUM", "LAB_HIGH"});
        QWidget* const reminders = panel.addSwitch(table[1], "LAB_GESTURE_REMINDER");

        auto* const button = new QPushButton;
        button->setObjectName("btnDetection");
        Look::setClass(button, "normalBtn");
        button->setFixedHeight(32);
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, &panel,
                [this, &panel] { emit panel.valueEdited(detection, !values()[detection].toBool()); });
        panel.addControl(button, [=](const EffectValues& values) {
            for (QWidget* control : {sensitivities, reminders, static_cast<QWidget*>(button)})
                control->setVisible(values.isOn());
            Texts::bind(button, values[detection].toBool() ? "LAB_PAUSE" : "LAB_START");
        });
    }

    void onValueEdited(const char* key, const QVariant& value) override
    {
        ++m_edits;
        if (qstrcmp(key, reminder) == 0)
            sendAnalytics(value.toBool(), value.toBool(), "EnableTipImg", value.toBool());
        if (qstrcmp(key, sensitivity) == 0) sendAnalytics(true, 1, "SensitivityCurrentIndex", value.toInt());
        CameraPlugin::onValueEdited(key, value);
        if (qstrcmp(key, onOff) == 0) refresh();
    }

    void send(const EffectValues& next, const EffectValues* current) override
    {
        if (!m_camera || m_isAdopting || !current) return;
        const auto changed = [&](const char* key) { return next[key] != (*current)[key]; };
        if (changed(onOff)) m_camera->post([on = next.isOn()](FramingCamera& camera) { camera.setOn(on); });
        if (changed(reminder))
            m_camera->post(
                [show = next[reminder].toBool()](FramingCamera& camera) { camera.setShowsReminder(show); });
        if (changed(sensitivity))
            m_camera->post(
                [level = next.integer(sensitivity)](FramingCamera& camera) { camera.setSensitivity(level); });
        if (changed(detection))
            m_camera->post(
                [detect = next[detection].toBool()](FramingCamera& camera) { camera.setDetecting(detect); });
    }

    void store(const EffectValue& row, const QVariant& value) override
    {
        if (!m_isAdopting || row.key == onOff) CameraPlugin::store(row, value);
    }

private:
    using Link = CameraLink<FramingCamera>;

    void refresh() { ask(&FramingCamera::read); }

    void poll()
    {
        if (values().isOn() && !std::exchange(m_isPolling, true)) ask(&FramingCamera::readDetection);
    }

    void ask(FramingCamera::State (FramingCamera::*read)())
    {
        if (!m_camera) return;
        m_camera->ask([read](FramingCamera& camera) { return (camera.*read)(); },
                      [this, edits = m_edits](const FramingCamera::State& state) {
                          m_isPolling = false;
                          const bool outdated = edits != m_edits; // read before the user's last change
                          if (!outdated) adopt(state);
                          if (state.isOn && outdated)
                              refresh();
                          else if (state.isOn)
                              emit onStateChanged(getPluginGuid(), *state.isOn);
                      });
    }

    // Shows the camera's state without sending it back.
    void adopt(const FramingCamera::State& state)
    {
        EffectValues next = values();
        if (state.isOn) next.set(onOff, *state.isOn);
        if (state.showsReminder) next.set(reminder, *state.showsReminder);
        if (state.isDetecting) next.set(detection, *state.isDetecting);
        if (state.sensitivity) next.set(sensitivity, *state.sensitivity);
        const QScopedValueRollback guard(m_isAdopting, true);
        change(next);
    }

    void addInfo(QWidget& row)
    {
        m_info = new QLabel;
        m_info->setObjectName("tooltipIcon");
        m_info->setPixmap(Look::icon("ic_info").pixmap(20));
        Texts::onLanguageChange(m_info,
                                [this] { m_info->setAccessibleName(uiText("LAB_GESTIRE_CONTENT_2")); });
        m_info->installEventFilter(this);
        static_cast<QBoxLayout*>(row.layout())->insertWidget(1, m_info);
        m_toolTip = new WidgetToolTip(m_info);
    }

    std::unique_ptr<Link> m_camera;
    QTimer m_timer;
    QWidget* m_page = nullptr;
    QLabel* m_info = nullptr;
    WidgetToolTip* m_toolTip = nullptr;
    int m_edits = 0;
    bool m_isAdopting = false;
    bool m_isPolling = false;
};

#include "Plugin.moc"
