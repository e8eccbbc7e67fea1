// Makes a green screen transparent by comparing the camera's video with a picture of the empty scene.
#include "Doldraven/Interface/PluginIds.h"
#include "platform/paths/paths.h"
#include "platform/sysinfo/engines.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/Background.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/BackgroundCapture.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/CardSupport.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/MattingPanel.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/ModelFiles.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogBackgroundColorSelect.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogColorSelect.h"
#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/VideoEffectPlugin.h"
#include "ui/Endpoints.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QJsonObject>
#include <QScopeGuard>
#include <QScopedValueRollback>
#include <qvxsdk/qvxsdk.h>

using namespace QVXSDK;
using Matting::Changes;

namespace {

const EffectDescription effect{PluginId::BackgroundRemoval,
                               "LAB_AI_REMOVE_BG",
                               "LAB_AI_REMOVE_BG_I",
                               "AiBackGroundRemove",
                               nullptr,
                               Matting::table()};

} // namespace

class Plugin : public VideoEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin()
        : VideoEffectPlugin(effect), m_capture([this](const SourceBinding& target, const Changes& background,
                                                      const EffectRequestDone& done) {
              update(target, keepChosenMode(target, background), done);
              reportDenoise(target);
          })
    {
        connect(&m_capture, &BackgroundCapture::changed, this, [this] { showValues(); });
    }

    int getPluginType() const override { return BackgroundRemoval; }

    bool isFunctionEnabled() const override
    {
        return vc::sysinfo::hasBuiltIn(vc::sysinfo::Engine::BackgroundRemoval) ||
               canCardRemoveBackground(m_adapters) ||
               QFileInfo::exists(ModelFiles::targetPath() + "/testEnable.txt");
    }

    bool checkDisplayCardSupport(const QVariantMap& adapters) override
    {
        m_adapters = adapters;
        return canCardRemoveBackground(adapters);
    }

    // ---- The source

    void slotDeviceChanged(const PluginGraph& graph, const QString& devicePath, const QString& deviceId,
                           int sourceId) override
    {
        m_sourceSize = {};
        VideoEffectPlugin::slotDeviceChanged(graph, devicePath, deviceId, sourceId);
    }

    bool setSourceResolution(int width, int height) override
    {
        if (width < 1 || height < 1) return false;
        m_sourceSize = {width, height};
        return true;
    }

    // The camera was opened, and nobody has seen its background yet.
    void slotForceUpdateDeviceValue() override
    {
        const QScopedValueRollback opening(m_isOpening, true);
        VideoEffectPlugin::slotForceUpdateDeviceValue();
    }

    void slotUpdateEditPreviewWidget(QWidget*, QWidget* preview) override
    {
        m_preview = preview;
        m_previewed = source();
    }

    void slotEditedSceneChanged(const PluginGraph& scene) override { m_editedScene = scene; }

    void slotValueChanged(const QString& dllId, const QString& propertyName, const QVariant& value) override
    {
        if (dllId != PluginId::VideoDetails || !propertyName.contains("Denoise", Qt::CaseInsensitive)) return;
        if (!value.isValid()) return;
        store(values().row(Matting::Denoise), value.toBool());
        slotUpdateUi();
    }

    bool setEffectOnOff(const QString& dllId, const PluginSource& source, bool on,
                        const EffectRequestDone& done) override
    {
        if (dllId != getPluginGuid()) return false;
        update({source}, {{Matting::OnOff, on}}, done);
        return true;
    }

    bool updateEffectSetting(const QString& dllId, const PluginSource& source, const QJsonObject& settings,
                             const EffectRequestDone& done) override
    {
        if (dllId != getPluginGuid()) return false;
        if (settings["captureImage"].toBool())
            capture({source}, done);
        else if (done)
            done(true); // there is nothing else to set
        return true;
    }

    // ---- The model of an outside engine

    bool isDownloaded() const override { return true; } // the built-in engine needs none
    QMap<QString, DownloadDetail> getDownloadInfoMap() const override
    {
        const auto file = vc::paths::program() / "config/AiBackgroundRemove.json";
        return ModelFiles::read(QString::fromStdString(file), getModelTargetPath(), Texts::language());
    }
    QString getModelTargetPath() const override { return ModelFiles::targetPath(); }
    QString getDescription() const override { return uiText("LAB_AUTO_REMOVE_BG_WITHOUT_GREEN_SCREEN"); }
    QString getIntroImageStyle() const override
    {
        return "image: url(" + Look::iconPath("img_background_removal") + ");";
    }
    QString getAccountIconStyle() const override
    {
        return "image: url(" + Look::iconPath("ic_account_n") + ");";
    }
    QString getHelpLink() const override { return Endpoints::value("Support/BackgroundRemoval"); }
    bool cancelRemoveModel() override { return true; }

protected:
    void fillPanel(EffectPanel& panel) override
    {
        m_controls = new MattingPanel(panel, [this](const EffectValues& values) {
            return MattingPanel::State{.background = Background::fitOf(values, sizeOf(source())),
                                       .isCapturing = m_capture.isRunning(source()),
                                       .captureResult = m_capture.resultOf(source()),
                                       .failedPick = hasFailedPick() ? m_failedPick : nullptr};
        });
        connect(m_controls, &MattingPanel::captureRequested, this, [this] { capture(source(), {}); });
        connect(m_controls, &MattingPanel::colorRangeRequested, this, &Plugin::chooseColorRange);
        connect(m_controls, &MattingPanel::colorPickRequested, this, &Plugin::pickColor);
        connect(m_controls, &MattingPanel::colorEdited, this, [this](const auto& keys, const QColor& color) {
            update(source(), Matting::toChanges(keys, color));
        });
        connect(m_controls, &MattingPanel::restoreRequested, this,
                [this](Matting::Group group) { update(source(), Matting::defaultsOf(group)); });
        panel.installEventFilter(this);
        m_page = &panel;
    }

    // Without its page, the user cannot see that a count-down is running.
    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() == QEvent::Hide) m_capture.cancelCountDown();
        return false;
    }

    void apply(const EffectValues& values) override { send(source(), values, {}); }

    void onValueEdited(const char* key, const QVariant& value) override
    {
        EffectValues next = values();
        next.set(key, value);
        if (key == std::string_view(Matting::Mode)) next.set(Matting::ModeIsChosen, true);
        edit(next);
        if (key == std::string_view(Matting::OnOff)) emit onStateChanged(getPluginGuid(), value.toBool());
        if (key == std::string_view(Matting::Denoise)) reportDenoise(source());
    }

    bool canRestoreDefaults() const override
    {
        return Background::fitOf(values(), sizeOf(source())) == Background::Usable;
    }

    void restoreDefaults() override
    {
        using enum Matting::Group;
        update(source(),
               Matting::defaultsOf(Main) + Matting::defaultsOf(Shadow) + Matting::defaultsOf(Protection));
    }

private:
    static bool isSame(const SourceBinding& one, const SourceBinding& other)
    {
        return one.deviceId == other.deviceId && one.root == other.root && one.sub == other.sub;
    }

    QSize sizeOf(const SourceBinding& target) const
    {
        if (!m_sourceSize.isEmpty() && isSame(target, source())) return m_sourceSize;
        const auto record = target.settings("Video");
        return record ? QSize(record->get("LastResolutionW", 0), record->get("LastResolutionH", 0)) : QSize();
    }

    // Older settings do not tell who has chosen the mode. A new capture then chooses, because a mode that is
    // too slow for the computer is seen on air, and the user can correct it in the panel.
    static Changes keepChosenMode(const SourceBinding& target, Changes background)
    {
        const auto record = target.settings("Video");
        if (record && record->group(effect.group).get(Matting::ModeIsChosen, false))
            background.removeIf([](const auto& change) { return change.first == Matting::Mode; });
        return background;
    }

    // For the noise reduction of the same source.
    void reportDenoise(const SourceBinding& target)
    {
        if (isSame(target, source()))
            emit onValueChanged(getPluginGuid(), "Denoise", values()[Matting::Denoise].toBool());
        else if (const auto record = target.settings("Video"))
            emit onOtherSourceChanged(
                target, getPluginGuid(), "Denoise",
                values().row(Matting::Denoise).read(record->group(effect.group)).toBool());
    }

    bool hasFailedPick() const
    {
        return isSame(m_pickedFrom, source()) && m_pickedFrom.sourceId == source().sourceId;
    }

    // Gives the values to any source.
    void send(const SourceBinding& target, const EffectValues& values, const EffectRequestDone& done)
    {
        const bool on = values.isOn() && Background::fitOf(values, sizeOf(target)) == Background::Usable;
        Matting::Processor key = Matting::processorOf(values);
        key.hideUnkeyed = m_isOpening;
        const bool isSent = target.editVideo([key, on](VideoParam& param) { put(param, key, on); }, this,
                                             [done](QvxResult result) {
                                                 if (done) done(result == SUCCESS);
                                             });
        if (!isSent && done) done(false);
    }

    // Stores and applies new values of any source, which need not be the current one.
    void update(const SourceBinding& target, const Changes& changes, const EffectRequestDone& done = {})
    {
        const auto record = target.settings("Video");
        if (!record) {
            if (done) done(false);
            return;
        }
        const SettingsGroup group = record->group(effect.group);
        for (const auto& [key, value] : changes) values().row(key).write(group, value);
        slotUpdateUi();
        send(target, EffectValues(effect.table, group), done);
    }

    // The old background stays in use until the new one is complete.
    void capture(const SourceBinding& target, const EffectRequestDone& done)
    {
        const bool isPreviewed = m_controls && isSame(target, m_previewed);
        m_capture.start(target, isPreviewed ? m_preview : nullptr,
                        isPreviewed ? m_controls->countDownSeconds() : 0, done);
    }

    // ---- Colours that the user chooses on a picture

    void chooseColorRange()
    {
        auto* dialog = new DialogBackgroundColorSelect(values()[Matting::Picture].toString(), m_page);
        dialog->setMaxHue(values().number("MaxH"));
        dialog->setMinHsv(values().number("MinH"), values().number("MinS"), values().number("MinV"));
        connect(dialog, &QDialog::accepted, this, [this, dialog, target = source()] {
            float maxHue, minHue, minSaturation, minValue;
            dialog->getMaxHue(maxHue);
            dialog->getMinHsv(minHue, minSaturation, minValue);
            update(target, {{"MinH", minHue}, {"MinS", minSaturation}, {"MinV", minValue}, {"MaxH", maxHue}});
        });
        dialog->setAttribute(Qt::WA_DeleteOnClose);
        dialog->open();
    }

    // The shadow falls on what replaces the background, so its colour is picked on the whole edited scene.
    void pickColor(const Matting::ColorKeys& keys)
    {
        if (std::exchange(m_isPicking, true)) return;
        const bool isShadow = &keys == &Matting::ShadowColor;
        const QString file = Background::folder() + (isShadow ? "/shadow.png" : "/protect.bmp");
        const std::wstring path = file.toStdWString();
        const auto open = [this, &keys, file, target = source()](QvxResult result) {
            m_isPicking = false;
            m_failedPick = result == SUCCESS ? nullptr : &keys;
            m_pickedFrom = target;
            showValues();
            const auto cleanUp = qScopeGuard([&file] { QFile::remove(file); });
            // A stalled camera delivers its picture late, when the page may be closed.
            if (result != SUCCESS || !m_page || !m_page->isVisible()) return;
            auto* dialog = new DialogColorSelect(file, m_page);
            connect(dialog, &QDialog::accepted, this, [this, dialog, &keys, target] {
                update(target, Matting::toChanges(keys, dialog->m_imageWidget->m_selectColor));
            });
            dialog->setAttribute(Qt::WA_DeleteOnClose);
            dialog->open();
        };
        SourceBinding scene = source();
        if (!m_editedScene.expired()) scene.graph = m_editedScene;
        const bool isSent = isShadow ? scene.callGraph(
                                           [path](Graph::QvxGraph& graph) {
                                               return graph.takeSnapshot(IMAGE_FORMAT_PNG, path.c_str());
                                           },
                                           this, open)
                                     : source().callVideo(
                                           [path](const SourceBinding::VideoController& camera) {
                                               return camera.saveVideoMattingBackground(path.c_str());
                                           },
                                           this, open);
        if (!isSent) open(FAILED);
    }

    QVariantMap m_adapters;
    QSize m_sourceSize; // of the current source; empty if the host has not told it
    QPointer<QWidget> m_preview;
    SourceBinding m_previewed; // remote control may make another source the current one for a moment
    PluginGraph m_editedScene;
    QPointer<EffectPanel> m_page;
    QPointer<MattingPanel> m_controls; // of the page
    BackgroundCapture m_capture;
    bool m_isPicking = false;
    const Matting::ColorKeys* m_failedPick = nullptr; // the colour for which no picture could be taken
    SourceBinding m_pickedFrom;
    bool m_isOpening = false;
};

#include "Plugin.moc"
