#include "Doldraven/UiController/Preview/DialogVideoControl.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Camera/FramingRules.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/OverlayRules.h"
#include "Doldraven/Manager/Graph/SourceLayout.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include <QBoxLayout>
#include <QPushButton>

using namespace QVXSDK::Graph;

namespace {

constexpr struct {
    Orientation::Step step;
    const char* name;
    const char* toolTipId;
} buttons[] = {
    {Orientation::RotateLeft, "pushButtonRotateLeft", "LAB_TAB_ROTATE_LEFT"},
    {Orientation::RotateRight, "pushButtonRotateRight", "LAB_TAB_ROTATE_RIGHT"},
    {Orientation::MirrorHorizontally, "pushButtonFlipHorizontal", "LAB_TAB_HORIZONTAL"},
    {Orientation::MirrorVertically, "pushButtonFlipVertical", "LAB_TAB_VERTICAL"},
};

} // namespace

DialogVideoControl::DialogVideoControl(QWidget* parent)
    : ToolPopup("DialogVideoControl", "LAB_TAB_TRANSFORM", 244, parent)
{
    auto* row = new QHBoxLayout;
    body()->addLayout(row);
    for (const auto& [step, name, toolTipId] : buttons) {
        QPushButton* button = Build::iconButton(name, "popupTool", toolTipId);
        button->setFixedSize(48, 36);
        connect(button, &QPushButton::clicked, this, [this, step = step] { apply(step); });
        row->addWidget(button);
    }
}

void DialogVideoControl::apply(Orientation::Step step)
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    if (!source) return;
    const Orientation::Flip flip = Orientation::after(source->overlayInfo.mFlip, step);
    if (!orient(*source, flip) || !OverlayRules::isQuarterTurn(flip)) return;

    // The stored layouts of the fill modes must show the source the same way up.
    const SettingsGroup layouts = scene.settings(source->strDeviceId).getSetting().group("FileMode");
    for (const QString& name : layouts.children()) layouts.child(name).set("RotateFlipMode", int(flip));
}

void DialogVideoControl::restoreDefaults()
{
    const auto source = SceneEditor::current().selectedSource();
    if (!source) return;
    const auto* settings = GlobalSettingController::getInstance();
    const bool upright = source->type == GRAPH_SOURCE_VIDEO_DEVICE &&
                         settings->getIsPortraitMode(settings->getCurrentProfile());
    std::ignore = orient(*source, upright ? FLIP_METHOD_CLOCKWISE : FLIP_METHOD_NONE);
}

bool DialogVideoControl::orient(OrderedSourceInfo source, Orientation::Flip flip)
{
    auto& overlay = source.overlayInfo;
    if (OverlayRules::isQuarterTurn(flip) != OverlayRules::isQuarterTurn(overlay.mFlip))
        SourceLayout::setRect(overlay, FramingRules::turned(SceneEditor::rectOf(source)));
    overlay.mFlip = flip;
    if (!SceneEditor::current().graph()->setVideoOverlayInfo(source.nSourceId, overlay, source.strDeviceId,
                                                             true)) {
        UI_LOG(Error) << "Cannot change the orientation of" << source.strDeviceId;
        return false;
    }
    emit videoStateChanged();
    emit CSceneManager::singleton()->sourcePreviewRectChange();
    return true;
}
