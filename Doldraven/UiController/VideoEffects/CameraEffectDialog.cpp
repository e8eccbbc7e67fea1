#include "Doldraven/UiController/VideoEffects/CameraEffectDialog.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/UiController/Effects/EffectPages.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/VideoSurface.h"
#include <QLabel>

using Build::add;

namespace {

VideoPluginCoordinator& coordinator()
{
    return *VideoPluginCoordinator::singleton();
}

} // namespace

CameraEffectDialog::CameraEffectDialog(const QList<WidgetEffectFunctionItem*>& rows, QSize size,
                                       QWidget* parent)
    : FramelessDialog(parent), m_pages(new EffectPages(this))
{
    setFixedSize(size);
    QHBoxLayout* columns = Build::row(body());
    auto* list = add<QWidget>(columns, "effectList", "Hex1F1F1F");
    list->setFixedWidth(220);
    list->setVisible(rows.size() > 1);
    QVBoxLayout* listColumn = Build::column(list, {4, 8, 4, 8});
    for (WidgetEffectFunctionItem* row : rows) {
        m_pages->addRow(listColumn, row);
        m_plugins << &row->plugin();
    }
    listColumn->addStretch();
    m_pages->setFixedWidth(260);
    columns->addWidget(m_pages);
    add<QLabel>(columns, "line", "line")->setFixedWidth(1);

    QVBoxLayout* right = Build::column(add<QWidget>(columns, "previewArea"));
    m_surface = add<VideoSurface>(right, "previewWidget");
    m_preview = std::make_unique<SourcePreview>(*m_surface);
    m_state = add<QLabel>(right, "previewState");
    m_state->setAlignment(Qt::AlignCenter);
    m_state->hide(); // or the preview could start before the surface has the whole height
    right->setStretch(0, 1);
    right->setStretch(1, 1);
    m_pages->addFooter(right);

    // The managers signal in the middle of a change, and often more than once.
    m_changeDelay.setSingleShot(true);
    m_changeDelay.callOnTimeout(this, &CameraEffectDialog::followSelection);
    const CSceneManager* const scenes = CSceneManager::singleton();
    const auto followLater = [this] { m_changeDelay.start(0); };
    connect(scenes, &CSceneManager::currentSelectVideoSourceChange, this, followLater);
    connect(scenes, &CSceneManager::currentGraphChange, this, followLater);
    connect(scenes, &CSceneManager::updateVideoDeviceList, this, followLater);
    // At once, so that no click follows what another camera's values have shown.
    connect(&coordinator(), &VideoPluginCoordinator::pagesOutdated, this, [this] {
        m_pagesOutdated = true;
        followSelection();
    });
    // A frame around the first row would look like a second mark.
    setFocus();
}

// The SDK draws into the window until the preview has ended.
void CameraEffectDialog::done(int result)
{
    const bool deleteOnClose = testAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_DeleteOnClose, false);
    FramelessDialog::done(result);
    m_preview->stop([this, deleteOnClose] {
        if (deleteOnClose) deleteLater();
    });
}

void CameraEffectDialog::retranslate()
{
    if (const auto source = m_scene.find(m_deviceId))
        setTitle(effectTitle(*this, "LAB_EDIT_SOURCE", m_scene.nameOf(*source)));
}

void CameraEffectDialog::showEvent(QShowEvent* event)
{
    followSelection();
    FramelessDialog::showEvent(event);
}

void CameraEffectDialog::followSelection()
{
    // A closed dialog that waits for its deletion must not take the plug-ins from the next one.
    if (isHidden()) return;
    const SceneEditor edited = SceneEditor::current();
    const auto selected = edited.selectedSource();
    if (selected && EffectTarget::find(edited.graphId(), selected->strDeviceId)) {
        m_scene = edited;
        m_deviceId = selected->strDeviceId;
    }
    if (const auto target = EffectTarget::find(m_scene.graphId(), m_deviceId)) {
        // Nothing else announces the deletion of a scene that is no longer the edited one.
        connect(CSceneManager::singleton()->getGraph(m_scene.graphId()), &QObject::destroyed, this,
                &CameraEffectDialog::followSelection,
                Qt::ConnectionType(Qt::QueuedConnection | Qt::UniqueConnection));
        return showTarget(*target);
    }

    // The source is missing for a moment while the scenes load.
    m_target.reset();
    m_preview->stop();
    m_pages->setEnabled(false);
    if (!CSceneManager::singleton()->isLoadingScene()) reject();
}

void CameraEffectDialog::showTarget(const EffectTarget& target)
{
    const bool isOther = m_target != target;
    if (!std::exchange(m_pagesOutdated, false) && !isOther) return;
    const bool hasOpened = m_target && m_target->deviceId == target.deviceId && m_target->sourceId < 0;
    m_target = target;
    retranslate();
    showPreview(target);
    if (isOther) coordinator().showPages(this, target);
    // What was changed while the camera was opening is stored, but not on it yet. This calls us again.
    if (hasOpened && target.sourceId >= 0) return coordinator().applyStoredEffects(target);

    bindOwnPlugins(target);
    const CGraphManager* const edited = CSceneManager::singleton()->getGraph(m_scene.graphId());
    for (IPluginInterface* plugin : std::as_const(m_plugins)) {
        plugin->slotUpdateEditPreviewWidget(this, m_surface);
        plugin->slotEditedSceneChanged(edited ? edited->sdkGraph() : nullptr);
    }
    m_pages->refresh([this](const IPluginInterface& plugin) { return isOffered(plugin); });
}

bool CameraEffectDialog::isOffered(const IPluginInterface& plugin) const
{
    return !isCameraMissing() && VideoPluginCoordinator::isAvailable(plugin);
}

void CameraEffectDialog::showPreview(const EffectTarget& target)
{
    const CGraphManager* const graph = CSceneManager::singleton()->getGraph(target.graphId);
    const auto source = m_scene.find(m_deviceId);
    const bool open = target.sourceId >= 0 && graph && graph->hasGraph() && source;
    Texts::bind(m_state, target.failed ? "LAB_SOURCE_UNAVAILABLE" : "LAB_CAMERA_OPENING");
    m_state->setHidden(open);
    m_surface->setVisible(open);
    if (open)
        m_preview->show(graph->sdkGraph(), target.sourceId, source->overlayInfo.mFlip);
    else
        m_preview->stop();
}
