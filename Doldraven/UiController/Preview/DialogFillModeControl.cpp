#include "Doldraven/UiController/Preview/DialogFillModeControl.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QSlider>

namespace {

// In the order of FillMode.
constexpr const char* modeNameIds[] = {"LAB_FILL_MODE_NONE", "LAB_FILL_MODE_CROP", "LAB_FILL_MODE_BLUR",
                                       "LAB_FILL_MODE_COPY"};

bool start(CGraphManager& graph, const QString& deviceId, int mode)
{
    constexpr int middle = 50;
    switch (mode) {
    case FILL_MODE_FILL:
        return graph.setDeviceCropAndFill(deviceId, middle, {{0, 0}, graph.canvasSize()});
    case FILL_MODE_BLUR:
        return graph.setDeviceBlurFill(deviceId);
    case FILL_MODE_TRIPLE:
        return graph.setDeviceCopyFill(deviceId);
    default:
        return graph.leaveFillMode(deviceId);
    }
}

} // namespace

DialogFillModeControl::DialogFillModeControl(QWidget* parent)
    : ToolPopup("DialogFillModeControl", "LAB_VERTICAL_FIT", 284, parent),
      m_mode(Build::add<BYCombobox>(body(), "cbbFillMode")),
      m_ratio(addSlider("sliderRatio", "LAB_FILL_POSITION")),
      m_level(addSlider("sliderLevel", "LAB_FILL_BLUR_LEVEL"))
{
    m_mode->setFixedHeight(Build::controlHeight);
    setFocusProxy(m_mode);
    for (const char* id : modeNameIds) m_mode->addItem(id);
    Texts::onLanguageChange(this, [this] {
        for (int mode = 0; mode < m_mode->count(); ++mode)
            m_mode->setItemText(mode, uiText(modeNameIds[mode]));
    });
    connect(m_mode, &QComboBox::currentIndexChanged, this, &DialogFillModeControl::startMode);
}

QSlider* DialogFillModeControl::addSlider(const char* objectName, const char* nameId)
{
    QHBoxLayout* row = Build::row(Build::add<QWidget>(body(), "sliderRow"), {0, 4, 0, 4}, 12);
    auto* name = Build::add<QLabel>(row, "sliderName", "fieldName");
    name->setMinimumWidth(64);
    Texts::bind(name, nameId);
    auto* slider = Build::add<QSlider>(row, objectName);
    slider->setOrientation(Qt::Horizontal);
    slider->setRange(0, 100);
    name->setBuddy(slider);
    connect(slider, &QSlider::valueChanged, this, &DialogFillModeControl::applySliders);
    return slider;
}

void DialogFillModeControl::dialogUpdateUi()
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    if (!source) return;
    const DeviceSettingController& stored = scene.settings(source->strDeviceId);
    const int mode = stored.getFillMode();

    const QSignalBlocker modeBlocker(m_mode), ratioBlocker(m_ratio), levelBlocker(m_level);
    m_mode->setCurrentIndex(mode);
    m_ratio->setValue(mode == FILL_MODE_BLUR ? stored.getBlurModePercentValue()
                                             : stored.getFillModePercentValue());
    m_level->setValue(stored.getBlurModeLevelValue());
    m_ratio->parentWidget()->setVisible(mode == FILL_MODE_FILL || mode == FILL_MODE_BLUR);
    m_level->parentWidget()->setVisible(mode == FILL_MODE_BLUR);
}

void DialogFillModeControl::restoreDefaults()
{
    startMode(m_mode->currentIndex());
}

void DialogFillModeControl::startMode(int mode)
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    if (!source) return;
    if (!start(*scene.graph(), source->strDeviceId, mode)) {
        UI_LOG(Error) << "Cannot start the fill mode" << mode << "of" << source->strDeviceId;
        scene.graph()->leaveFillMode(source->strDeviceId);
    }
    scene.select(source->strDeviceId);
    dialogUpdateUi();
    emit signalFillModeChanged();
    emit CSceneManager::singleton()->sourcePreviewRectChange();
}

void DialogFillModeControl::applySliders()
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    if (!source) return;
    const bool blur = m_mode->currentIndex() == FILL_MODE_BLUR;
    const auto cut = blur ? scene.find(FillId::first(source->strDeviceId)) : source;
    if (!cut) return;
    const QRect rect = SceneEditor::rectOf(*cut);
    const bool applied = blur ? scene.graph()->setDeviceBlurMode(cut->strDeviceId, m_ratio->value(),
                                                                 m_level->value(), rect, false)
                              : scene.graph()->setDeviceCropAndFill(cut->strDeviceId, m_ratio->value(), rect);
    if (!applied) dialogUpdateUi();
}
