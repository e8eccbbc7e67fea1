// Straightens a flat subject, such as a screen or a sheet of paper, that the camera films at an angle. The
// user drags four marks onto its corners in the preview; meanwhile the video stays as it is filmed.
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "plugins/KeystoneCorrectionVideoPlugin/DialogKeystonePainter.h"
#include "plugins/KeystoneCorrectionVideoPlugin/KeystonePanel.h"
#include "plugins/KeystoneCorrectionVideoPlugin/KeystoneValues.h"
#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/VideoEffectPlugin.h"

using QVXSDK::Source::Processor::Video::QvxVideoPerspectiveTransformProcessor;

namespace {

const EffectDescription effect{PluginId::Keystone,   "LAB_TAB_KEYSTONE",         "LAB_KEYSTONE_I",
                               "KeystoneCorrection", "EnableKeystoneCorrection", Keystone::table};

QvxVideoPerspectiveTransformProcessor processorFor(const Keystone::Area& area, QSize frame)
{
    QvxVideoPerspectiveTransformProcessor processor;
    processor.topLeft = {area[0].x(), area[0].y()};
    processor.topRight = {area[1].x(), area[1].y()};
    processor.bottomRight = {area[2].x(), area[2].y()};
    processor.bottomLeft = {area[3].x(), area[3].y()};
    processor.sourceRect = {0, 0, frame.width(), frame.height()};
    return processor;
}

} // namespace

class Plugin : public VideoEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : VideoEffectPlugin(effect) {}

    bool isFunctionEnabled() const override { return m_device && m_device->strDirection == "Right"; }

    void slotDeviceInfoChanged(std::shared_ptr<const DeviceInfoController> info) override
    {
        m_device = std::move(info);
    }

    bool setSourceResolution(int width, int height) override
    {
        if (width <= 0 || height <= 0) return false;
        m_frame = {width, height};
        return true;
    }

    void slotUpdateEditPreviewWidget(QWidget*, QWidget* preview) override
    {
        if (!m_painter || m_painter->parent() != preview) {
            delete m_painter;
            m_painter = preview ? new DialogKeystonePainter(preview) : nullptr;
            if (m_painter)
                connect(m_painter, &DialogKeystonePainter::cornersEdited, this, &Plugin::storeCorners);
        }
        updatePainter();
    }

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() == QEvent::Show || event->type() == QEvent::Hide) updatePainter();
        return false;
    }

protected:
    void fillPanel(EffectPanel& panel) override
    {
        m_page = &panel;
        panel.installEventFilter(this);
        fillKeystonePanel(panel);
    }

    void onValueEdited(const char* key, const QVariant& value) override
    {
        VideoEffectPlugin::onValueEdited(key, value);
        // What was confirmed stays on, also in a language where the switch is off at first.
        if (key == QLatin1String(Keystone::Confirmed)) store(values().table().front(), values().isOn());
        if (key == QLatin1String(Keystone::Mode))
            sendAnalytics(true, 1, "AdjustModeSettingCurrentIndex", value.toInt());
    }

    // The size stays.
    void restoreDefaults() override
    {
        EffectValues next = values();
        Keystone::setMarks(next, Keystone::marksOf(EffectValues(Keystone::table)));
        next.set(Keystone::Confirmed, false);
        change(next);
    }
    bool canRestoreDefaults() const override { return values().isOn(); }

    void apply(const EffectValues& values) override
    {
        updatePainter();
        const bool isCorrected = values.isOn() && values[Keystone::Confirmed].toBool();
        const auto area =
            Keystone::correctedArea(Keystone::marksOf(values), m_frame, Keystone::sizeOf(values));
        const auto processor = processorFor(area.value_or(Keystone::Area()), m_frame);
        source().editVideo([=](VideoParam& param) { put(param, processor, isCorrected && area); });
    }

private:
    void storeCorners(const Keystone::Marks& inPreview)
    {
        EffectValues next = values();
        Keystone::setMarks(next, Keystone::toCamera(inPreview, previewFlip()));
        change(next);
    }

    // How the dialog turns the camera's video.
    int previewFlip() const { return m_painter->parent()->property("flip").toInt(); }

    void updatePainter()
    {
        if (!m_painter) return;
        if (m_page && m_page->isVisible() && Keystone::isEditing(values()))
            m_painter->showCorners(Keystone::toPreview(Keystone::marksOf(values()), previewFlip()),
                                   Keystone::toPreview(m_frame, previewFlip()));
        else
            m_painter->hideCorners();
    }

    std::shared_ptr<const DeviceInfoController> m_device;
    QSize m_frame{1920, 1080};
    QPointer<EffectPanel> m_page;
    QPointer<DialogKeystonePainter> m_painter;
};

#include "Plugin.moc"
