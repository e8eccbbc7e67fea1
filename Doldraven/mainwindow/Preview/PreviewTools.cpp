#include "Doldraven/mainwindow/Preview/PreviewTools.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/OverlayRules.h"
#include "Doldraven/UiController/Preview/DialogFillModeControl.h"
#include "Doldraven/UiController/Preview/DialogMoveTypeSelectWidget.h"
#include "Doldraven/UiController/Preview/DialogVideoControl.h"
#include "Doldraven/UiController/Preview/DialogZoomSlider.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "platform/products/products.h"
#include "ui/Texts.h"
#include <QCheckBox>

namespace {

struct FillModeState {
    bool offered = false;
    bool canFit = false;
    bool active = false; // a fill mode owns the source's orientation and crop
};

bool supportsFillModes(const QString& deviceId, const DeviceSettingController& stored)
{
    const auto* const product = vc::products::ofPath(stored.getDevicePath().toStdString());
    const DeviceInfoPtr info = DeviceManager::singleton()->getDeviceInfoController(deviceId, true);
    return (info && info->flag("SupportFillMode")) || (product && product->model == vc::products::TK690);
}

FillModeState getFillModeState()
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    if (!source || source->type != GRAPH_SOURCE_VIDEO_DEVICE) return {};
    if (FillId::isCopy(source->strDeviceId)) return {.active = true};

    // A fill mode that is on can always be turned off, also while its camera is unplugged.
    const DeviceSettingController& stored = scene.settings(source->strDeviceId);
    if (stored.getFillMode() != FILL_MODE_OFF) return {true, true, true};
    const QSize canvas = scene.canvasSize(), shown = SceneEditor::rectOf(*source).size();
    return {.offered = canvas.width() > canvas.height() && supportsFillModes(source->strDeviceId, stored),
            .canFit =
                OverlayRules::isQuarterTurn(source->overlayInfo.mFlip) || shown.height() >= shown.width()};
}

bool isSelectionFramedByItself()
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    return source &&
           VideoPluginCoordinator::singleton()->isAutoFramingOn(scene.graphId(), source->strDeviceId);
}

template <class Popup>
Popup* attachPopup(QCheckBox* tool)
{
    auto* popup = new Popup(tool->window());
    QObject::connect(tool, &QCheckBox::clicked, popup, [popup, tool] { popup->popUpBelow(tool); });
    return popup;
}

} // namespace

PreviewTools::PreviewTools(const ToolRow::Tools& tools, PreviewArea& preview)
    : m_tools(tools), m_preview(preview), m_fillPopup(attachPopup<DialogFillModeControl>(tools.fillMode))
{
    auto* moveType = attachPopup<DialogMoveTypeSelectWidget>(tools.dragMode);
    connect(moveType, &DialogMoveTypeSelectWidget::moveModeStateChanged, tools.dragMode,
            &QCheckBox::setChecked);
    connect(tools.dragMode, &QCheckBox::toggled, moveType, &DialogMoveTypeSelectWidget::setCheckState);
    connect(tools.dragMode, &QCheckBox::toggled, this, &PreviewTools::fillModeStateChanged);

    auto* zoom = new DialogZoomSlider(tools.zoom->window());
    connect(tools.zoom, &QCheckBox::clicked, this, [this, zoom] {
        if (!isSelectionFramedByItself()) return zoom->popUpBelow(m_tools.zoom);
        m_tools.zoom->setChecked(false);
        emit zoomRefused();
    });
    connect(zoom, &ToolPopup::visibleChanged, tools.zoom, &QCheckBox::setChecked);
    auto* transform = attachPopup<DialogVideoControl>(tools.transform);
    connect(transform, &ToolPopup::visibleChanged, tools.transform, &QCheckBox::setChecked);
    connect(transform, &DialogVideoControl::videoStateChanged, this, &PreviewTools::fillModeStateChanged);
    connect(m_fillPopup, &DialogFillModeControl::signalFillModeChanged, this,
            &PreviewTools::fillModeStateChanged);

    // Queued, because the manager signals in the middle of a change.
    for (const auto signal :
         {&CSceneManager::currentSelectVideoSourceChange, &CSceneManager::sourcePreviewRectChange})
        connect(CSceneManager::singleton(), signal, this, &PreviewTools::fillModeStateChanged,
                Qt::QueuedConnection);

    auto* settings = GlobalSettingController::getInstance();
    connect(tools.grid, &QCheckBox::toggled, this, [this, settings](bool on) {
        settings->setGridLineOnOff(on);
        m_preview.setGridVisible(on);
    });
    tools.grid->setChecked(settings->getGridLineOnOff());
}

void PreviewTools::fillModeStateChanged()
{
    const FillModeState state = getFillModeState();
    m_tools.fillMode->setVisible(state.offered);
    m_tools.fillMode->setEnabled(state.canFit);
    m_tools.fillMode->setChecked(state.active);
    Texts::bindToolTip(m_tools.fillMode, state.canFit ? "LAB_VERTICAL_FIT" : "LAB_VERTICAL_FIT_ERROR");
    if (!state.offered) m_fillPopup->hide();

    for (QCheckBox* tool : {m_tools.dragMode, m_tools.zoom, m_tools.transform})
        tool->setEnabled(!state.active);
    m_preview.setPanMode(m_tools.dragMode->isChecked() && !state.active);
}
