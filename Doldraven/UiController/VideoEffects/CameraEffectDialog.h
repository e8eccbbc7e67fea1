// The common part of the dialogs for the effects of a camera: the list of plug-ins, the page of the chosen
// one, and the camera by itself. Every change is seen and stored at once.
//
// The dialog shows the selected source of the edited scene, and follows when another camera is selected. It
// waits while its camera is missing, and closes when the source is removed.
#pragma once
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/UiController/VideoEffects/EffectTarget.h"
#include "Doldraven/UiController/VideoEffects/SourcePreview.h"
#include "ui/FramelessDialog.h"
#include <QTimer>

class EffectPages;
class IPluginInterface;
class QLabel;
class WidgetEffectFunctionItem;

class CameraEffectDialog : public FramelessDialog {
    Q_OBJECT
public:
    void done(int result) override;

protected:
    // One at a time; see EffectPages. A list with a single row stays hidden.
    CameraEffectDialog(const QList<WidgetEffectFunctionItem*>& rows, QSize size, QWidget* parent);

    // The source that the dialog shows.
    const SceneEditor& scene() const { return m_scene; }
    const QString& deviceId() const { return m_deviceId; }

    // Whether the list offers the plug-in, which is bound to the shown camera.
    virtual bool isOffered(const IPluginInterface& plugin) const;
    // Binds the plug-ins that belong to this dialog alone.
    virtual void bindOwnPlugins(const EffectTarget& target) {}
    bool isCameraMissing() const { return !m_target || m_target->failed; }

    void retranslate() override;
    void showEvent(QShowEvent* event) override;

private:
    void followSelection();
    void showTarget(const EffectTarget& target);
    void showPreview(const EffectTarget& target);

    QList<IPluginInterface*> m_plugins;
    EffectPages* m_pages;
    VideoSurface* m_surface;
    QLabel* m_state; // replaces the surface while there is no video
    std::unique_ptr<SourcePreview> m_preview;
    QTimer m_changeDelay;

    SceneEditor m_scene;
    QString m_deviceId;
    std::optional<EffectTarget> m_target; // as it was shown last
    bool m_pagesOutdated = true;
};
